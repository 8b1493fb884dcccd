#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class DSPGraph;
struct DSPHandle;

/// The functions for the rest of the engine of the graphs in which scripts make and change sound.
class DSPGraphModuleInterface
{
public:
    // Memory for the jobs of the graphs, which scripts ask for and hand over like any other. Only such a job may:
    // anywhere else there is nothing to give and nothing to take back.
    virtual void* AllocateKernelMemory(uint64_t size) = 0; ///< null where that is not allowed
    virtual bool FreeKernelMemory(void* memory) = 0;       ///< false where that is not allowed

    // Graphs of other modules: scripts may add nodes to one that is driven, but not mix it. See DSPGraph. Scripts may
    // also dispose of it: then there is none, and the handle stays the caller's.
    virtual DSPHandle* CreateGraph(uint32_t format, uint32_t channels, uint32_t bufferLength, uint32_t sampleRate,
                                   bool isDriven) = 0;
    virtual void DisposeGraph(DSPHandle* graph) = 0; ///< nothing happens for null
    virtual DSPGraph* GetGraph(const DSPHandle* graph) = 0;

    // Hooks: jobs of scripts that add to the mix. The sound system calls these.
    virtual void SetOutputFormat(uint32_t channels, uint32_t speakerMode, uint64_t dspBufferSize,
                                 uint32_t sampleRate) = 0; ///< before it mixes
    virtual void DisposeOutputHooks() = 0;                 ///< those that are no longer called, once a frame
    // Called on the mixer thread, for each block. Counts are of all channels.
    virtual void BeginOutputHookMix(uint32_t sampleCount) = 0;
    virtual void ReadOutputHookMix(float* mix, uint32_t sampleCount) = 0; ///< adds to what is there

protected:
    ~DSPGraphModuleInterface() = default;
};
