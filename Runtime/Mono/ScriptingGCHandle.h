#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

/// Keeps a script object alive, or watches one without doing so. Its owner releases it before acquiring anew, and
/// before it goes. Plain data.
class ScriptingGCHandle
{
public:
    constexpr ScriptingGCHandle() = default;
    /// Adopts a handle that scripts made.
    explicit constexpr ScriptingGCHandle(uint32_t rawHandle) : m_Handle(rawHandle) {}

    void AcquireStrong(ScriptingObjectPtr object) { Acquire(object, kStrong); }
    void AcquireWeak(ScriptingObjectPtr object) { Acquire(object, kWeak); }
    void Release();
    void ReleaseAndClear();

    /// For scripts to keep, who bring it back to the constructor above.
    uint64_t GetRawHandle() const { return m_Handle; }
    bool HasHandle() const { return m_Handle != 0; }
    bool HasTarget() const;

    /// The object, or null when there is none or it has been collected.
    ScriptingObjectPtr Resolve() const
    {
        return m_Weakness == kStrong && m_Handle != 0 ? m_CachedObject : ResolveWeak();
    }

private:
    enum Weakness : int32_t
    {
        kNone = 0,
        kWeak = 1,
        kStrong = 2 ///< pinned: the cached address stays valid
    };

    void Acquire(ScriptingObjectPtr object, Weakness weakness);
    ScriptingObjectPtr ResolveWeak() const;

    uint64_t m_Handle = 0; // the runtime's 32 bits; 0 means none
    Weakness m_Weakness = kNone;
    ScriptingObjectPtr m_CachedObject = nullptr;
};
