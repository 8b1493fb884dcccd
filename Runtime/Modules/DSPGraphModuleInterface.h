#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class DSPGraph;
struct DSPHandle;

/// The functions for the rest of the engine of the graphs in which scripts make and change sound.
class DSPGraphModuleInterface
{
public:
    // Memory for the jobs of the graphs. Scripts allocate and free it like any other, but only within such a job:
    // elsewhere, both calls fail.
    virtual void* AllocateKernelMemory(uint64_t size) = 0; ///< null where that is not allowed
    virtual bool FreeKernelMemory(void* memory) = 0;       ///< false where that is not allowed

    // Graphs of other modules: scripts may add nodes to one that is driven, but not mix it. See DSPGraph. Scripts may
    // also dispose of the graph: GetGraph returns null then, and the caller still has to dispose of the handle.
    virtual DSPHandle* CreateGraph(uint32_t format, uint32_t channels, uint32_t bufferLength, uint32_t sampleRate,
                                   bool isDriven) = 0;
    virtual void DisposeGraph(DSPHandle* graph) = 0; ///< nothing happens for null
    virtual DSPGraph* GetGraph(const DSPHandle* graph) = 0;

    // Hooks: jobs of scripts that add to the mix. The sound system calls these.
    virtual void SetOutputFormat(uint32_t channels, uint32_t speakerMode, uint64_t dspBufferSize,
                                 uint32_t sampleRate) = 0; ///< called before it mixes
    virtual void DisposeOutputHooks() = 0;                 ///< called once a frame, for hooks that are no longer used
    // Called on the mixer thread, for each block. Counts are of all channels.
    virtual void BeginOutputHookMix(uint32_t sampleCount) = 0;
    virtual void ReadOutputHookMix(float* mix, uint32_t sampleCount) = 0; ///< adds to what is there

protected:
    ~DSPGraphModuleInterface() = default;
};
