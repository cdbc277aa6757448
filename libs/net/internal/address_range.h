#pragma once

#include <algorithm>
#include <array>

namespace tavro::net {

// The IPv4 or IPv6 addresses that begin with the same bits.
struct AddressRange {
    std::array<unsigned char, 16> prefix;
    int bits;

    bool holds(const unsigned char* address) const {
        const int whole = bits / 8, rest = bits % 8;
        return std::equal(address, address + whole, prefix.begin()) &&
               (rest == 0 || (address[whole] ^ prefix[whole]) >> (8 - rest) == 0);
    }
};

}  // namespace tavro::net
