#include "Host/SystemProxy.h"
#include "Host/UnescapeURL.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <strings.h>

namespace
{
constexpr int kDefaultProxyPort = 1080;

/// "scheme://user:password@host:port/path", where all but the host may be missing.
struct Address
{
    std::string_view scheme;
    std::string_view user;
    std::string_view password;
    std::string_view host;
    std::string_view port;
};

/// Splits at the mark: the text before it moves to the result. Without a mark nothing moves.
std::string_view TakeUntil(std::string_view& text, size_t mark, size_t markLength)
{
    if (mark == std::string_view::npos)
        return {};
    const std::string_view before = text.substr(0, mark);
    text.remove_prefix(mark + markLength);
    return before;
}

Address ParseAddress(std::string_view text)
{
    Address address;
    address.scheme = TakeUntil(text, text.find("://"), 3);
    text = text.substr(0, text.find_first_of("/?#"));
    address.password = TakeUntil(text, text.rfind('@'), 1);
    address.user = address.password;
    if (const size_t colon = address.password.find(':'); colon != std::string_view::npos)
        address.user = TakeUntil(address.password, colon, 1);
    else
        address.password = {};

    const size_t colon = text.find(':', text.starts_with('[') ? text.find(']') : 0); // an IPv6 address has its own
    address.host = text.substr(0, colon);
    if (colon != std::string_view::npos)
        address.port = text.substr(colon + 1);
    return address;
}

const char* GetSetting(std::string name)
{
    if (const char* value = getenv(name.c_str()))
        return value;
    // HTTP_PROXY can't be trusted: web servers store a request's header "Proxy" there for the programs that they start.
    if (name == "http_proxy")
        return nullptr;
    std::transform(name.begin(), name.end(), name.begin(), [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; });
    return getenv(name.c_str());
}

bool IsSameText(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

/// The list holds hosts and domains, with or without a dot in front; "*" stands for all.
bool IsReachedDirectly(std::string_view host, std::string_view list)
{
    while (!list.empty())
    {
        const size_t end = std::min(list.find_first_of(", "), list.size());
        std::string_view entry = list.substr(0, end);
        list.remove_prefix(std::min(end + 1, list.size()));
        if (entry.starts_with('.'))
            entry.remove_prefix(1);
        if (entry.empty() || entry.size() > host.size())
            continue;
        const size_t rest = host.size() - entry.size();
        if (entry == "*" || (IsSameText(host.substr(rest), entry) && (rest == 0 || host[rest - 1] == '.')))
            return true;
    }
    return false;
}
} // namespace

std::optional<Host::Proxy> Host::FindProxyForURL(std::string_view url)
{
    const Address target = ParseAddress(url);
    std::string scheme(target.scheme);
    std::transform(scheme.begin(), scheme.end(), scheme.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
    const char* setting = scheme.empty() ? nullptr : GetSetting(scheme + "_proxy");
    if (!setting)
        setting = GetSetting("all_proxy");
    const char* direct = GetSetting("no_proxy");
    if (!setting || target.host.empty() || IsReachedDirectly(target.host, direct ? direct : ""))
        return std::nullopt;

    const Address proxy = ParseAddress(setting);
    if (proxy.host.empty())
        return std::nullopt;
    int port = kDefaultProxyPort;
    std::from_chars(proxy.port.data(), proxy.port.data() + proxy.port.size(), port);
    return Proxy{std::string(proxy.host), port, UnescapeURL(proxy.user), UnescapeURL(proxy.password)};
}
