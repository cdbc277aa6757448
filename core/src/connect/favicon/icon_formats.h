#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// How a web site names its icon, and what counts as one. Nothing here uses the network.
namespace tavro {

inline constexpr std::size_t kLargestIcon = 100'000;

// A domain name of at most 100 ASCII letters, digits, "-" and inner dots that is no dotted number.
bool valid_dns_name(std::string_view text);

// The host, then its parent domains down to two labels.
std::vector<std::string> domain_candidates(std::string_view host);

// The addresses of up to three icons as the page writes them, those that promise the largest image first.
std::vector<std::string> icon_links(std::string_view page);

// "data:<type>;base64,..." for an image whose bytes tell a known kind.
std::optional<std::string> icon_data_url(std::string_view bytes);

}  // namespace tavro
