#pragma once

#include "Runtime/Threads/ChainedRingBuffer.h"

class Object;

/// What the loading of a content file tells of the objects it has read, so that the receiving thread can upload their
/// streamed data, or look them up again.
struct LoadedObjectRecords
{
    struct Upload
    {
        uint64_t offset; ///< of the streamed data
        uint32_t size;
        int32_t instanceID;
    };
    using InstanceID = int32_t;

    ChainedRingBuffer uploads;   ///< of Upload
    ChainedRingBuffer instances; ///< of InstanceID
};

/// Notes the object, in one of the rings or in none. When that ring is at its limit the object is left out.
void RecordLoadedObject(const Object& object, LoadedObjectRecords& records);
