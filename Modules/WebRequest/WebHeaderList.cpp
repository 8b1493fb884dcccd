/*
 * Stores web headers as pairs of name and value, and decides which headers and addresses a request
 * may use. Both directions meet in WebHeaderList::Set: SetRequestHeader checks a name and a value
 * before it stores them, while ParseHeaderLines splits received text and stores the pieces without
 * those checks. Lookups go through FindValue, which ignores case. IsInsecureConnectionAllowed
 * stands apart from the list and judges an address by its text and the player settings.
 */
#include "Modules/WebRequest/WebHeaderList.h"

#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>

static constexpr core::string_ref kWhiteSpace = " \t\r\n\v\f";

const core::string* WebHeaderList::Find(core::string_ref name) const
{
    // The cast lets both lookups share one search. FindValue changes nothing itself, so a const
    // list stays as it was.
    return const_cast<WebHeaderList*>(this)->FindValue(name);
}

core::string* WebHeaderList::FindValue(core::string_ref name)
{
    const auto found = std::find_if(m_Headers.begin(), m_Headers.end(),
                                    [&](const Header& header) { return core::EqualsIgnoringCase(header.name, name); });
    return found == m_Headers.end() ? nullptr : &found->value;
}

void WebHeaderList::Set(core::string_ref name, core::string_ref value, bool replace)
{
    core::string* const present = FindValue(name);
    // With "a" present, setting "b" gives "a,b" when replace is false and "b" when it is true. The
    // name keeps the spelling it was first stored with.
    if (!present)
        m_Headers.push_back({core::string(name, kMemWebRequest), core::string(value, kMemWebRequest)});
    else if (replace)
        *present = value;
    else
        (*present += ',') += value;
}

// --- What may be sent ---

static bool IsValidName(core::string_ref name)
{
    return !name.empty() &&
           std::ranges::all_of(name,
                               [](char c) {
                                   // Leaves visible ASCII without the separators, so a space, a
                                   // colon or a line break can't end the name early. "X-Id"
                                   // passes, "X Id" and "X:Id" don't.
                                   return c > 32 && c < 127 &&
                                          core::string_ref("()<>@,;:\\\"/[]?={}").find(c) == core::string_ref::npos;
                               });
}

/// Values may have quoted texts, nested comments in parentheses, and lines that continue after white space.
static bool IsValidValue(core::string_ref value, bool allowsComments)
{
    bool isInQuotes = false;
    size_t commentDepth = 0;
    for (size_t i = 0; i < value.size(); ++i)
    {
        const char c = value[i];
        if (c == '\r')
        {
            // A carriage return is accepted only as the start of a folded line. "a", CR, LF,
            // space, "b" passes; without the space it is refused, since "b" would then begin a
            // header line of its own.
            const core::string_ref fold = value.substr(i + 1, 2);
            if (fold != "\n " && fold != "\n\t")
                return false;
            i += 2;
        }
        else if (c < 32 || c > 126)
        {
            return false;
        }
        else if (c == '"')
        {
            isInQuotes = !isInQuotes;
        }
        else if (c == '\\')
        {
            // Inside quotes a backslash takes the next character with it, so an escaped quote
            // doesn't end the quoted text. Outside quotes, or as the last character, it makes the
            // value invalid.
            if (!isInQuotes || ++i >= value.size() || value[i] < 32 || value[i] > 126)
                return false;
        }
        else if (!isInQuotes && c == '(')
        {
            if (!allowsComments)
                return false;
            ++commentDepth;
        }
        else if (!isInQuotes && c == ')')
        {
            if (commentDepth-- == 0)
                return false;
        }
    }
    return !isInQuotes && commentDepth == 0;
}

WebError SetRequestHeader(WebHeaderList& headers, core::string_ref name, core::string_ref value, bool replace)
{
    static constexpr core::string_ref kManaged[] = {"Accept-Charset",
                                                    "Access-Control-Request-Headers",
                                                    "Access-Control-Request-Method",
                                                    "Connection",
                                                    "Content-Length",
                                                    "Date",
                                                    "DNT",
                                                    "Expect",
                                                    "Host",
                                                    "Keep-Alive",
                                                    "Origin",
                                                    "Referer",
                                                    "TE",
                                                    "Trailer",
                                                    "Transfer-Encoding",
                                                    "Upgrade",
                                                    "Via",
                                                    "X-Quarn-Version"};
    const auto is = [&](core::string_ref other) { return core::EqualsIgnoringCase(name, other); };

    if (!IsValidName(name))
        return kWebErrorInvalidHeaderName;
    // Outside quotes, these three headers may have no parentheses at all. In others they enclose
    // comments and have to balance.
    if (!IsValidValue(value, !is("Accept-Encoding") && !is("Accept-Language") && !is("From")))
        return kWebErrorInvalidHeaderValue;
    if (core::BeginsWithCaseInsensitive(name, "sec-") || core::BeginsWithCaseInsensitive(name, "proxy-"))
        return kWebErrorSystemHeader;
    // A match here only warns; the header is stored all the same.
    if (std::ranges::count(kManaged, name))
        LogWarning("The header %s is managed automatically, setting it may have no effect or result in unexpected "
                   "behavior.",
                   core::string(name).c_str());
    headers.Set(name, value, replace);
    return kWebErrorNone;
}

// --- What has come ---

void ParseHeaderLines(WebHeaderList& headers, core::string_ref text)
{
    while (text.find_first_not_of(kWhiteSpace) != core::string_ref::npos)
    {
        text.remove_prefix(text.find_first_not_of("\r\n"));
        const core::string_ref line = text.substr(0, text.find_first_of("\r\n"));
        const size_t colon = line.find(':');
        if (colon == core::string_ref::npos)
            return;
        const core::string_ref value = line.substr(colon + 1);
        const size_t start = value.find_first_not_of(kWhiteSpace);
        // Values with text join an earlier one of the same name: two lines with "a" and "b" become
        // "a,b".
        headers.Set(line.substr(0, colon), value.substr(start), start == core::string_ref::npos);
        text.remove_prefix(line.size());
    }
}

// --- Where requests may go ---

static bool IsThisMachine(core::string_ref url)
{
    const size_t scheme = url.find("://");
    if (scheme == core::string_ref::npos)
        return false;
    core::string_ref host = url.substr(scheme + 3);
    const size_t end = host.find_first_of("/?#");
    if (end == core::string_ref::npos || host[end] != '/')
        return false;
    host = host.substr(0, end);
    if (const size_t user = host.rfind('@'); user != core::string_ref::npos)
        host.remove_prefix(user + 1);
    host = host.substr(0, host.find(':'));
    return host == "localhost" || host == "127.0.0.1";
}

bool IsInsecureConnectionAllowed(core::string_ref url)
{
    enum InsecureHttpOption
    {
        kNotAllowed = 0,
        kDevelopmentOnly = 1
    };
    // The settings matter only for plain HTTP to other machines. Other schemes, and addresses that
    // IsThisMachine accepts, are let through before the settings are read.
    if (!core::BeginsWithCaseInsensitive(url, "http:") || IsThisMachine(url))
        return true;
    switch (GetPlayerSettings().insecureHttpOption)
    {
    case kNotAllowed:
        break;
    case kDevelopmentOnly:
        // Refused here just as kNotAllowed is, with one more line in the log. Values other than
        // these two allow the request.
        LogError("Non-secure HTTP connections disabled in release builds");
        break;
    default:
        return true;
    }
    LogWarning("Non-secure network connections disabled in Player Settings");
    return false;
}
