#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <atomic>
#include <cstdint>

/// Keeps a script object alive, or watches one without doing so. Its owner releases it before acquiring again, and
/// before it goes. Plain data.
class ScriptingGCHandle
{
public:
    constexpr ScriptingGCHandle() = default;
    /// Takes over a handle that scripts made.
    explicit constexpr ScriptingGCHandle(uint32_t rawHandle) : m_Handle(rawHandle) {}

    void AcquireStrong(ScriptingObjectPtr object);
    void AcquireWeak(ScriptingObjectPtr object);
    void Release();
    void ReleaseAndClear();

    /// Scripts keep the number, and bring it back to the constructor above.
    uint64_t GetRawHandle() const { return m_Handle; }
    bool HasHandle() const { return m_Handle != 0; }
    bool HasTarget() const;

    /// The object, or null when there is none or it has been collected.
    ScriptingObjectPtr Resolve() const
    {
        const ScriptingObjectPtr kept = GetKeptAlive();
        return kept ? kept : ResolveWeak();
    }
    /// The object that AcquireStrong keeps alive. May be called while another thread acquires it: the caller then sees
    /// everything that was written to the object before.
    ScriptingObjectPtr GetKeptAlive() const
    {
        return std::atomic_ref(const_cast<ScriptingObjectPtr&>(m_KeptAlive)).load(std::memory_order_acquire);
    }

private:
    ScriptingObjectPtr ResolveWeak() const;

    uint64_t m_Handle = 0;                    // the runtime's 32 bits; 0 means none
    ScriptingObjectPtr m_KeptAlive = nullptr; // pinned, so that it never moves; written last
};
