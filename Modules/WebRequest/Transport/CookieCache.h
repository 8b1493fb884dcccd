#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Threads/Mutex.h"

/// The cookies that all web requests share, each a line of seven fields with tabs between them, as curl has it:
/// domain, whether it holds for what lies under it, path, whether it needs TLS, end, name, value. Any thread.
class CookieCache
{
public:
    /// The cookies that a request began with.
    struct Snapshot
    {
        dynamic_array<core::string> lines{kMemWebRequest};
        uint32_t generation = 0;
    };

    static CookieCache& Get();

    Snapshot TakeSnapshot() const;
    /// Takes over what a request has changed, and leaves alone what others have changed meanwhile. Does nothing if the
    /// cache has been cleared since.
    void Merge(const Snapshot& before, const dynamic_array<core::string>& after);

    /// Removes the cookies that would be sent to a domain, and to the path if there is one. Without a domain, it
    /// removes everything.
    void Clear(const core::string* domain, const core::string* path);

private:
    mutable Mutex m_Mutex;
    Snapshot m_Cookies;
};
