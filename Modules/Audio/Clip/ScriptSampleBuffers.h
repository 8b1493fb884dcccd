#pragma once

#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/Mutex.h"

#include <cstddef>

/// Two arrays in which samples go between the sound kit's threads and scripts, so that no call allocates. A call gets
/// one that has exactly as many elements as it needs:
///
///     Mutex::AutoLock lock(buffers.pcmLock);
///     ScriptingArrayPtr array = buffers.PreparePCMArray(count);
///
/// Take the filters' lock first if you need both.
class ScriptSampleBuffers
{
public:
    static constexpr size_t kPCMCapacity = 4096;

    ScriptSampleBuffers();
    ScriptSampleBuffers(const ScriptSampleBuffers&) = delete;
    ~ScriptSampleBuffers();

    /// Makes new arrays, for another set of scripts or another format of the mix.
    void Allocate();

    /// The array for clips whose samples scripts make. It has at most kPCMCapacity elements.
    ScriptingArrayPtr PreparePCMArray(size_t count) { return Prepare(m_PCMArray, count); }
    /// The array for scripts that filter what is mixed: up to a block of all channels. Null for more.
    ScriptingArrayPtr PrepareFilterArray(size_t count)
    {
        return count <= m_FilterCapacity ? Prepare(m_FilterArray, count) : nullptr;
    }

    Mutex filterLock;
    Mutex pcmLock;

private:
    static ScriptingArrayPtr Prepare(const ScriptingGCHandle& handle, size_t count);

    ScriptingGCHandle m_PCMArray;
    ScriptingGCHandle m_FilterArray;
    size_t m_FilterCapacity = 0;
};
