#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Matrix4x4f.h"

/// A mesh's geometry, which the render thread and jobs may still read after the mesh has changed or gone.
// Provisional: holds nothing yet.
class SharedMeshData : public SharedObject
{
public:
    using SharedObject::SharedObject;
};

class SharedByteArray : public SharedObject
{
public:
    explicit SharedByteArray(MemLabelId label) : SharedObject(label), bytes(label) {}

    dynamic_array<uint8_t> bytes;
};

/// Where the bones of a skinned mesh are, as a job works it out.
class SharedBoneData : public SharedObject
{
public:
    explicit SharedBoneData(MemLabelId label) : SharedObject(label), matrices(label) {}

    JobFence fence; ///< of that job
    dynamic_array<Matrix4x4f> matrices;
};
