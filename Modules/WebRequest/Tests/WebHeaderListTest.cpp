#include "Modules/WebRequest/WebHeaderList.h"
#include "Modules/WebRequest/Transport/CookieCache.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gmock/gmock.h>

TEST(WebHeaderListTest, TakesWhatServersUnderstand)
{
    constexpr struct
    {
        const char* name;
        const char* value;
        WebError expected;
    } kCases[] = {
        {"X-Mood", "quite good", kWebErrorNone},
        {"X Mood", "good", kWebErrorInvalidHeaderName},
        {"X-Mood:", "good", kWebErrorInvalidHeaderName},
        {"", "good", kWebErrorInvalidHeaderName},
        {"User-Agent", "Quarn (a (small) one)", kWebErrorNone},
        {"from", "me (here)", kWebErrorInvalidHeaderValue},
        {"X-Mood", "one) (two", kWebErrorInvalidHeaderValue},
        {"X-Mood", "(open", kWebErrorInvalidHeaderValue},
        {"X-Mood", R"("say \"yes\"")", kWebErrorNone},
        {"X-Mood", R"("open)", kWebErrorInvalidHeaderValue},
        {"X-Mood", R"("end\)", kWebErrorInvalidHeaderValue},
        {"X-Mood", R"(a\b)", kWebErrorInvalidHeaderValue},
        {"X-Mood", "first\r\n second", kWebErrorNone},
        {"X-Mood", "first\r\nSecond: header", kWebErrorInvalidHeaderValue},
        {"X-Mood", "end\r\n", kWebErrorInvalidHeaderValue},
        {"X-Mood", "a\tb", kWebErrorInvalidHeaderValue},
        {"SEC-Thing", "1", kWebErrorSystemHeader},
        {"proxy-Thing", "1", kWebErrorSystemHeader},
    };
    for (const auto& [name, value, expected] : kCases)
    {
        WebHeaderList headers;
        EXPECT_EQ(SetRequestHeader(headers, name, value, true), expected) << name << ": " << value;
        EXPECT_EQ(headers.Find(name) != nullptr, expected == kWebErrorNone) << name << ": " << value;
    }

    CapturedLog log;
    WebHeaderList headers;
    EXPECT_EQ(SetRequestHeader(headers, "host", "a", true), kWebErrorNone);
    EXPECT_EQ(log.GetText(), "");
    EXPECT_EQ(SetRequestHeader(headers, "Host", "b", true), kWebErrorNone);
    EXPECT_THAT(log.GetText(), testing::StartsWith("The header Host is managed automatically"));
    EXPECT_EQ(*headers.Find("HOST"), "b");
}

TEST(WebHeaderListTest, ReadsAnswers)
{
    WebHeaderList headers;
    for (const char* const line : {"HTTP/1.1 200 OK\r\n", "Via: a \r\n", "VIA:b\r\n", "Empty:\r\n", "\r\n",
                                   "One: 1\r\nTwo: 2\r\nno header\r\nThree: 3\r\n"})
        ParseHeaderLines(headers, line);
    std::string text;
    for (const WebHeaderList::Header& header : headers)
        text += std::string(header.name.c_str()) + "=" + header.value.c_str() + ";";
    EXPECT_EQ(text, "Via=a ,b;Empty=;One=1;Two=2;");
}

TEST(WebHeaderListTest, RequestsWithoutTLSAskTheProject)
{
    const ObjectSystem system;
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    for (const char* const url :
         {"HTTPS://example.org/", "file:///etc/hosts", "http://localhost/a", "http://me:secret@127.0.0.1:80/"})
        EXPECT_TRUE(IsInsecureConnectionAllowed(url)) << url;
    for (const char* const url : {"http://localhost", "http://example.org/", "http://localhost.example.org/",
                                  "http://example.org?@localhost/", "HTTP://example.org/localhost/"})
        EXPECT_FALSE(IsInsecureConnectionAllowed(url)) << url;
    GetPlayerSettings().insecureHttpOption = 2;
    EXPECT_TRUE(IsInsecureConnectionAllowed("http://example.org/"));
}

static core::string MakeCookie(const char* domain, const char* path, const char* name, const char* value)
{
    return core::string((std::string(domain) + "\tTRUE\t" + path + "\tFALSE\t0\t" + name + "\t" + value).c_str());
}

TEST(CookieCacheTest, TakesOnlyWhatARequestHasChanged)
{
    CookieCache cache;
    const core::string old = MakeCookie("a.org", "/", "login", "old"), fresh = MakeCookie("a.org", "/", "login", "new"),
                       other = MakeCookie("a.org", "/", "seen", "1");
    cache.Merge(cache.TakeSnapshot(), {old});
    const CookieCache::Snapshot slow = cache.TakeSnapshot();
    cache.Merge(cache.TakeSnapshot(), {fresh});
    cache.Merge(slow, {old, other});
    EXPECT_THAT(cache.TakeSnapshot().lines, testing::ElementsAre(fresh, other));

    cache.Clear(nullptr, nullptr);
    cache.Merge(slow, {old, other});
    EXPECT_TRUE(cache.TakeSnapshot().lines.empty()) << "cleared meanwhile";
}

TEST(CookieCacheTest, ForgetsByDomainAndPath)
{
    const core::string domain = "a.org", path = "/shop/cart";
    const dynamic_array<core::string> cookies = {
        MakeCookie("www.A.org", "/", "1", ""),      MakeCookie("a.org", "/shop", "2", ""),
        MakeCookie("a.org", "/shop/cart", "3", ""), MakeCookie("a.org", "/shop/car", "4", ""),
        MakeCookie("b.org", "/", "5", ""),          "no cookie of a.org"};
    CookieCache cache;
    cache.Merge(cache.TakeSnapshot(), cookies);
    cache.Clear(&domain, &path);
    EXPECT_THAT(cache.TakeSnapshot().lines, testing::ElementsAre(cookies[3], cookies[4], cookies[5]));
    cache.Clear(&domain, nullptr);
    EXPECT_THAT(cache.TakeSnapshot().lines, testing::ElementsAre(cookies[4], cookies[5]));
}
