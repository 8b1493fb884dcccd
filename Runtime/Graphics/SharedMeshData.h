#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/VertexChannelLayout.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Matrix4x4f.h"

/// The part of a mesh that is drawn with one material.
struct SubMesh
{
    GfxPrimitiveType topology = kPrimitiveTriangles;
    uint32_t firstIndexByte = 0;
    uint32_t indexCount = 0;
    uint32_t baseVertex = 0; ///< added to each index
    uint32_t firstVertex = 0;
    uint32_t vertexCount = 0;
    // Strips and quads once more, as triangles
    uint32_t triangleFirstIndexByte = 0;
    uint32_t triangleIndexCount = 0;
};

/// A mesh's geometry, which the render thread and jobs may still read after the mesh has changed or gone.
// Provisional: nobody loads any yet, and there are no bones, blend shapes and bounds.
class SharedMeshData : public SharedObject
{
public:
    explicit SharedMeshData(MemLabelId label) : SharedObject(label), vertices(label), indices(label), subMeshes(label)
    {
    }

    VertexChannelLayout format;
    uint32_t vertexCount = 0;
    struct
    {
        uint32_t offset; ///< in the vertices' bytes
        uint32_t stride;
    } streams[4] = {};
    // Empty when only the device has them
    dynamic_array<uint8_t> vertices;
    dynamic_array<uint8_t> indices;
    bool has32BitIndices = false;
    dynamic_array<SubMesh> subMeshes;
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
