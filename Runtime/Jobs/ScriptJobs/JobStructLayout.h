#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

/// The fields of a script's job struct that the engine has to treat. All offsets are bytes from the start of the
/// struct.
struct JobStructLayout
{
    /// The buffer of a container that frees its memory when the job is done.
    struct OwnedBuffer
    {
        uint32_t buffer;         ///< where the pointer lies
        uint32_t allocatorLabel; ///< where the number of the script allocator lies
    };

    dynamic_array<uint32_t> deferredLists;     ///< containers that turn from a list into an array before the job runs
    dynamic_array<OwnedBuffer> ownedBuffers;   ///< freed when the job is done
    dynamic_array<uint32_t> clearedReferences; ///< references that a job may not keep
    dynamic_array<uint32_t> threadIndices;     ///< receive the index of the job's thread
    uint32_t structSize = 0;
    core::string error; ///< why jobs of this type cannot be scheduled; empty when they can
};

/// Looks through the fields of the struct, and of all structs inside of it. Errors name the job.
void AnalyseJobStruct(ScriptingClassPtr structClass, const char* jobName, JobStructLayout& layout);
