#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

/// Memory for the jobs of the audio graph, which scripts ask for and hand over like any other. Only such a job may:
/// anywhere else there is nothing to give and nothing to take back.
class DSPGraphModuleInterface
{
public:
    virtual void* AllocateKernelMemory(uint64_t size) = 0; ///< null where that is not allowed
    virtual bool FreeKernelMemory(void* memory) = 0;       ///< false where that is not allowed

protected:
    ~DSPGraphModuleInterface() = default;
};
