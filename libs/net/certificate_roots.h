#pragma once

#include <string>

// The certificates by which other servers are judged.
namespace tavro::net {

// The file that SSL_CERT_FILE names; empty for the system's.
std::string certificate_roots();

// False when that file holds no certificate, or cannot be read: then no server is trusted.
bool has_certificate_roots();

}  // namespace tavro::net
