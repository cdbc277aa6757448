/*
 * Turns a double into short decimal text with integer arithmetic alone. append_real_text writes
 * the sign, deals with zero and at the end places the point or the exponent. Between these steps
 * shortest_decimal splits the double into fraction and exponent, finds the bounds within which a
 * text still reads back as it, and scales all three numbers by a power of ten from the table.
 * digits_between then takes digits from the upper bound until they fall within the bounds. Each
 * rounding step here shapes the texts, so even a harmless-looking change can alter them.
 */
#include "base/real_text.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>

namespace tavro {

namespace {

// This is Grisu2, from "Printing Floating-Point Numbers Quickly and Accurately with Integers" by Florian Loitsch
// (2010).

// fraction * 2^exponent
struct Binary {
    std::uint64_t fraction;
    int exponent;
};

// Keeps the upper 64 bits of the 128-bit product, hence the 64 added to the exponent. Adding 2^63
// first rounds to the nearest instead of cutting off.
Binary operator*(Binary a, Binary b) {
    __extension__ using Wide = unsigned __int128;
    const Wide rounded = Wide(a.fraction) * b.fraction + (Wide(1) << 63);
    return {static_cast<std::uint64_t>(rounded >> 64), a.exponent + b.exponent + 64};
}

// Moves the top set bit to bit 63 without changing the value. The fraction must not be zero, since
// a shift by 64 is undefined; append_real_text handles zero before it gets here.
Binary normalized(Binary number) {
    const int unused = std::countl_zero(number.fraction);
    return {number.fraction << unused, number.exponent - unused};
}

// The first 64 bits of every eighth power of ten.
constexpr int kFirstPower = -300, kPowerStep = 8;
constexpr std::array<std::uint64_t, 79> kPowers = {
    0xAB70FE17C79AC6CA, 0xFF77B1FCBEBCDC4F, 0xBE5691EF416BD60C, 0x8DD01FAD907FFC3C, 0xD3515C2831559A83,
    0x9D71AC8FADA6C9B5, 0xEA9C227723EE8BCB, 0xAECC49914078536D, 0x823C12795DB6CE57, 0xC21094364DFB5637,
    0x9096EA6F3848984F, 0xD77485CB25823AC7, 0xA086CFCD97BF97F4, 0xEF340A98172AACE5, 0xB23867FB2A35B28E,
    0x84C8D4DFD2C63F3B, 0xC5DD44271AD3CDBA, 0x936B9FCEBB25C996, 0xDBAC6C247D62A584, 0xA3AB66580D5FDAF6,
    0xF3E2F893DEC3F126, 0xB5B5ADA8AAFF80B8, 0x87625F056C7C4A8B, 0xC9BCFF6034C13053, 0x964E858C91BA2655,
    0xDFF9772470297EBD, 0xA6DFBD9FB8E5B88F, 0xF8A95FCF88747D94, 0xB94470938FA89BCF, 0x8A08F0F8BF0F156B,
    0xCDB02555653131B6, 0x993FE2C6D07B7FAC, 0xE45C10C42A2B3B06, 0xAA242499697392D3, 0xFD87B5F28300CA0E,
    0xBCE5086492111AEB, 0x8CBCCC096F5088CC, 0xD1B71758E219652C, 0x9C40000000000000, 0xE8D4A51000000000,
    0xAD78EBC5AC620000, 0x813F3978F8940984, 0xC097CE7BC90715B3, 0x8F7E32CE7BEA5C70, 0xD5D238A4ABE98068,
    0x9F4F2726179A2245, 0xED63A231D4C4FB27, 0xB0DE65388CC8ADA8, 0x83C7088E1AAB65DB, 0xC45D1DF942711D9A,
    0x924D692CA61BE758, 0xDA01EE641A708DEA, 0xA26DA3999AEF774A, 0xF209787BB47D6B85, 0xB454E4A179DD1877,
    0x865B86925B9BC5C2, 0xC83553C5C8965D3D, 0x952AB45CFA97A0B3, 0xDE469FBD99A05FE3, 0xA59BC234DB398C25,
    0xF6C69A72A3989F5C, 0xB7DCBF5354E9BECE, 0x88FCF317F22241E2, 0xCC20CE9BD35C78A5, 0x98165AF37B2153DF,
    0xE2A0B5DC971F303A, 0xA8D9D1535CE3B396, 0xFB9B7CD9A4A7443C, 0xBB764C4CA7A44410, 0x8BAB8EEFB6409C1A,
    0xD01FEF10A657842C, 0x9B10A4E5E9913129, 0xE7109BFBA19C0C9D, 0xAC2820D9623BF429, 0x80444B5E7AA7CF85,
    0xBF21E44003ACDD2D, 0x8E679C2F5E44FF8F, 0xD433179D9C8CB841, 0x9E19DB92B4E31BA9,
};

// The smallest of them that brings a number with this exponent to one from -60 to -32.
int power_for(int exponent) {
    // Multiplies by log10(2), about 78913 / 2^18, and rounds up. Division cuts towards zero, so
    // only positive values need the added one. For 1.0 the exponent is -63: `above` is 2, `least`
    // is 1, and the next power in the table is 4.
    const int above = -61 - exponent;
    const int least = above * 78913 / (1 << 18) + (above > 0);
    return (least - kFirstPower + kPowerStep - 1) / kPowerStep * kPowerStep + kFirstPower;
}

Binary power_of_ten(int power) {
    // The power must be one from the table, -300 to 324 in steps of 8. Its binary exponent is
    // computed from log2(10), about 1741647 / 2^19: for 10^4 the shift gives 13, so the exponent
    // is -50.
    return {kPowers[static_cast<std::size_t>((power - kFirstPower) / kPowerStep)], (power * 1741647 >> 19) - 63};
}

// digits * 10^exponent
struct Decimal {
    std::string digits;
    int exponent;
};

// The digits of `most`, as far as they are needed to stay above `least`; then the last one is brought near `number`.
// All three have the same exponent.
Decimal digits_between(Binary least, Binary number, Binary most, int exponent) {
    // From 32 to 60, thanks to power_for. So `whole` fits into 32 bits, and `part` stays below
    // 2^60 and can be multiplied by ten without overflow.
    const int shift = -most.exponent;
    const std::uint64_t one = std::uint64_t{1} << shift;
    std::uint64_t room = most.fraction - least.fraction, distance = most.fraction - number.fraction;
    std::uint64_t whole = most.fraction >> shift, part = most.fraction & (one - 1);

    Decimal result{{}, exponent};
    const auto finish = [&](std::uint64_t rest, std::uint64_t unit) {
        // `rest` is how far the digits lie below `most`. Lowering the last digit adds one unit to
        // it, which is done only while the result stays above `least` and comes nearer to
        // `number`.
        while (rest < distance && room - rest >= unit &&
               (rest + unit < distance || distance - rest > rest + unit - distance)) {
            --result.digits.back();
            rest += unit;
        }
        return result;
    };

    std::uint64_t unit = 1;
    int places = 1;
    for (; unit * 10 <= whole; unit *= 10) ++places;
    for (; places > 0; unit /= 10) {
        result.digits += static_cast<char>('0' + whole / unit);
        whole %= unit;
        --places;
        // The digits so far are already within the bounds, so the places not yet written go into
        // the exponent. For 1.0, scaled to 10000, the first digit is enough: four places are left,
        // and -4 + 4 gives exponent 0.
        if (const auto rest = (whole << shift) + part; rest <= room) {
            result.exponent += places;
            return finish(rest, unit << shift);
        }
    }
    // Behind the point the remainder and both widths grow tenfold each turn, so the unit of the
    // last digit stays `one`.
    do {
        part *= 10;
        room *= 10;
        distance *= 10;
        result.digits += static_cast<char>('0' + (part >> shift));
        part &= one - 1;
        --result.exponent;
    } while (part > room);
    return finish(part, one);
}

Decimal shortest_decimal(double number) {
    constexpr int kFractionBits = 52, kBias = 1075;
    // The number must be positive and not zero: a sign bit would end up in the stored exponent,
    // which is taken without a mask.
    const auto bits = std::bit_cast<std::uint64_t>(number);
    const int stored_exponent = static_cast<int>(bits >> kFractionBits);
    const std::uint64_t hidden = std::uint64_t{1} << kFractionBits, stored = bits & (hidden - 1);
    // A stored exponent of zero marks a subnormal number, which has no hidden bit and shares the
    // scale of stored exponent 1.
    const Binary exact =
        stored_exponent == 0 ? Binary{stored, 1 - kBias} : Binary{stored + hidden, stored_exponent - kBias};
    // Whatever lies between the middles of the ways to both neighbours reads back as this number. Below a power of two
    // the neighbour is nearer.
    const Binary most = normalized({2 * exact.fraction + 1, exact.exponent - 1});
    // With stored exponent 1 the neighbour below is subnormal and just as far away as the one
    // above, so that case takes the ordinary bound.
    Binary least = stored == 0 && stored_exponent > 1 ? Binary{4 * exact.fraction - 1, exact.exponent - 2}
                                                      : Binary{2 * exact.fraction - 1, exact.exponent - 1};
    least = {least.fraction << (least.exponent - most.exponent), most.exponent};

    const int power = power_for(most.exponent);
    const Binary scale = power_of_ten(power);
    // Each product may be off by one.
    auto low = least * scale, high = most * scale;
    // The bounds move inwards, so that whatever lies between them also lies between the true ones.
    // This can cost a digit, but never gives a text that reads back as another number.
    ++low.fraction;
    --high.fraction;
    return digits_between(low, normalized(exact) * scale, high, -power);
}

}  // namespace

void append_real_text(std::string& text, double number) {
    // The sign bit is asked instead of `number < 0`, so that negative zero becomes "-0.0".
    if (std::signbit(number)) text += '-';
    if (number == 0) {
        text += "0.0";
        return;
    }
    auto [digits, exponent] = shortest_decimal(std::abs(number));
    // `point` counts the digits before the decimal point: "123" with exponent -1 has length 3 and
    // point 2, which gives "12.3".
    const int length = static_cast<int>(digits.size()), point = length + exponent;
    if (point > 0 && point <= 15) {
        if (length <= point)
            digits.append(static_cast<std::size_t>(point - length), '0').append(".0");
        else
            digits.insert(static_cast<std::size_t>(point), ".");
    } else if (point > -4 && point <= 0) {
        // 0.0001 has point -3 and is written out; 0.00001 has point -4 and becomes "1e-05".
        digits.insert(0, "0." + std::string(static_cast<std::size_t>(-point), '0'));
    } else {
        if (length > 1) digits.insert(1, ".");
        // One digit stands before the point, so the power is `point - 1`: "125" with exponent -10
        // has point -7 and becomes "1.25e-08".
        const int power = std::abs(point - 1);
        digits.append(point > 0 ? "e+" : "e-").append(power < 10 ? "0" : "").append(std::to_string(power));
    }
    text += digits;
}

}  // namespace tavro
