#pragma once

#include <cstdint>

/// Lends render textures and buffers for a moment, and keeps them for whoever needs the like again. Main thread only.
// Provisional: there are none to lend.
class RenderBufferManager
{
public:
    static void Initialize() { s_IsInitialized = true; }
    static void Shutdown() { s_IsInitialized = false; }
    /// Null before the engine starts and after it has stopped.
    static RenderBufferManager* Get()
    {
        static RenderBufferManager s_Manager;
        return s_IsInitialized ? &s_Manager : nullptr;
    }

    /// Destroys what nobody has borrowed in that many collections.
    void GarbageCollect(uint32_t maximumAge) {}
    /// Destroys everything, also what is lent.
    void Cleanup() {}

private:
    static inline bool s_IsInitialized = false;
};
