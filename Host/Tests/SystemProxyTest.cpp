#include "Host/SystemProxy.h"

#include <gtest/gtest.h>

#include <cstdlib>

TEST(SystemProxy, FollowsTheEnvironment)
{
    for (const char* other : {"HTTPS_PROXY", "all_proxy", "ALL_PROXY", "NO_PROXY"})
        unsetenv(other);
    setenv("http_proxy", "http://me:se%3Acret%4z@proxy.example:3128/", 1);
    setenv("https_proxy", "[::1]:8080", 1);
    setenv("no_proxy", "localhost, .inner.example,192.168.0.1", 1);

    const Host::Proxy http = {"proxy.example", 3128, "me", "se:cret%4z"};
    const Host::Proxy https = {"[::1]", 8080, "", ""};
    const std::pair<const char*, std::optional<Host::Proxy>> cases[] = {
        {"http://example.com/a@b:1", http},
        {"HTTPS://user:word@example.com:444?q", https},
        {"http://localhost:80/", std::nullopt},
        {"http://a.Inner.example", std::nullopt},
        {"http://inner.example", std::nullopt},
        {"http://dinner.example", http},
        {"http://192.168.0.1", std::nullopt},
        {"ftp://example.com", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& [url, proxy] : cases)
        EXPECT_EQ(Host::FindProxyForURL(url), proxy) << url;

    setenv("ALL_PROXY", "everything.example", 1);
    EXPECT_EQ(Host::FindProxyForURL("ftp://example.com"), (Host::Proxy{"everything.example", 1080, "", ""}));
    setenv("no_proxy", "*", 1);
    EXPECT_EQ(Host::FindProxyForURL("ftp://example.com"), std::nullopt);
    unsetenv("http_proxy");
    unsetenv("https_proxy");
}
