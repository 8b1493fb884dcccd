#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Threads/Mutex.h"

/// The cookies that all web requests share, each a line of seven fields with tabs between them, as curl has it:
/// domain, whether it holds for what lies under it, path, whether it needs TLS, end, name, value. Any thread.
class CookieCache
{
public:
    /// The cookies with which a request began.
    struct Snapshot
    {
        dynamic_array<core::string> lines{kMemWebRequest};
        uint32_t generation = 0;
    };

    static CookieCache& Get();

    Snapshot TakeSnapshot() const;
    /// Takes over what a request has changed, and nothing that others have changed meanwhile. Nothing at all when the
    /// cache has been cleared since.
    void Merge(const Snapshot& before, const dynamic_array<core::string>& after);

    /// Removes the cookies that a domain, and the path if there is one, would be sent. Without a domain, removes
    /// everything.
    void Clear(const core::string* domain, const core::string* path);

private:
    mutable Mutex m_Mutex;
    Snapshot m_Cookies;
};
