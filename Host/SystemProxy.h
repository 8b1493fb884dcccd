#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Host
{
struct Proxy
{
    std::string host;
    int port;
    std::string user; ///< empty when the proxy asks for no login
    std::string password;

    bool operator==(const Proxy&) const = default;
};

/// Finds the proxy that the user's settings name for an address. Returns nothing when the address is reached directly.
///
/// The settings are the usual environment variables: "https_proxy" and the like for each scheme, "all_proxy" for the
/// rest, and "no_proxy" with the hosts that need none.
std::optional<Proxy> FindProxyForURL(std::string_view url);
} // namespace Host
