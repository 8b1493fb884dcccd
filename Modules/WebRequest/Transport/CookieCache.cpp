#include "Modules/WebRequest/Transport/CookieCache.h"

#include "Runtime/Core/StringCompare.h"

#include <array>

static constexpr size_t kFieldCount = 7;
enum CookieField
{
    kDomain = 0,
    kPath = 2,
    kName = 5
};

/// Fields that are missing are empty, without data.
static std::array<core::string_ref, kFieldCount> SplitCookie(core::string_ref line)
{
    std::array<core::string_ref, kFieldCount> fields;
    for (core::string_ref& field : fields)
    {
        const size_t end = line.find('\t');
        field = line.substr(0, end);
        if (end == core::string_ref::npos)
            break;
        line = line.substr(end + 1);
    }
    return fields;
}

static bool IsSameCookie(core::string_ref a, core::string_ref b)
{
    const auto ours = SplitCookie(a);
    const auto theirs = SplitCookie(b);
    return ours[kDomain] == theirs[kDomain] && ours[kPath] == theirs[kPath] && ours[kName] == theirs[kName];
}

CookieCache& CookieCache::Get()
{
    static CookieCache s_Cache;
    return s_Cache;
}

CookieCache::Snapshot CookieCache::TakeSnapshot() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Cookies;
}

void CookieCache::Merge(const Snapshot& before, const dynamic_array<core::string>& after)
{
    Mutex::AutoLock lock(m_Mutex);
    if (before.generation != m_Cookies.generation)
        return;
    erase_if(m_Cookies.lines,
             [&](const core::string& line) { return contains(before.lines, line) && !contains(after, line); });
    for (const core::string& line : after)
        if (!contains(before.lines, line))
        {
            erase_if(m_Cookies.lines, [&](const core::string& other) { return IsSameCookie(other, line); });
            m_Cookies.lines.push_back(line);
        }
}

/// Whether a cookie for `cookiePath` is sent with requests for `path`.
static bool IsPathWithin(core::string_ref cookiePath, core::string_ref path)
{
    return cookiePath == "/" || (core::BeginsWithCaseInsensitive(path, cookiePath) &&
                                 (path.size() == cookiePath.size() || path[cookiePath.size()] == '/'));
}

void CookieCache::Clear(const core::string* domain, const core::string* path)
{
    Mutex::AutoLock lock(m_Mutex);
    ++m_Cookies.generation;
    erase_if(m_Cookies.lines,
             [&](const core::string& line)
             {
                 if (!domain)
                     return true;
                 const auto fields = SplitCookie(line);
                 return fields.back().data() && core::EndsWithCaseInsensitive(fields[kDomain], *domain) &&
                        (!path || IsPathWithin(fields[kPath], *path));
             });
}
