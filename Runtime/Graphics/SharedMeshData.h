#pragma once

#include "Runtime/GfxDevice/GfxPrimitiveType.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Mesh/BlendShapeData.h"
#include "Runtime/Graphics/Mesh/BoneWeights.h"
#include "Runtime/Graphics/Mesh/VertexData.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"

enum MeshIndexFormat : int32_t
{
    kMeshIndices16,
    kMeshIndices32
};

/// The part of a mesh that is drawn with one material.
struct SubMesh
{
    GfxPrimitiveType topology = kPrimitiveTriangles;
    uint32_t firstIndexByte = 0;
    uint32_t indexCount = 0;
    uint32_t baseVertex = 0; ///< added to each index
    // The vertices that the indices reach, not counting the base vertex
    uint32_t firstVertex = 0;
    uint32_t vertexCount = 0;
    // The same strips or quads once more, as triangles. Only the graphics device's buffer has these.
    uint32_t triangleFirstIndexByte = 0;
    uint32_t triangleIndexCount = 0;
    AABB localAABB = AABB::kZero;

    static const char* GetTypeString() { return "SubMesh"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

/// A run of indices, of 16 or of 32 bits:
///
///     indices.Visit([&](auto* first, size_t count) { ... });   // once, with the right type
class MeshIndices
{
public:
    MeshIndices() = default;
    MeshIndices(const uint8_t* first, size_t count, MeshIndexFormat format)
        : m_First(first), m_Count(count), m_Is32Bit(format != kMeshIndices16)
    {
    }

    size_t GetCount() const { return m_Count; }
    uint32_t operator[](size_t index) const
    {
        return m_Is32Bit ? reinterpret_cast<const uint32_t*>(m_First)[index]
                         : reinterpret_cast<const uint16_t*>(m_First)[index];
    }
    template <class Function>
    auto Visit(Function function) const
    {
        return m_Is32Bit ? function(reinterpret_cast<const uint32_t*>(m_First), m_Count)
                         : function(reinterpret_cast<const uint16_t*>(m_First), m_Count);
    }

private:
    const uint8_t* m_First = nullptr;
    size_t m_Count = 0;
    bool m_Is32Bit = false;
};

/// A mesh's geometry. Render nodes, jobs and the render thread hold references, and go on reading it after the mesh has
/// changed or gone: write only while nobody else has it, which Mesh::UnshareMeshData ensures.
///
/// Files and scripts may say of sub-meshes what they like. To follow indices, use GetSubMeshIndices, which ends where
/// the indices do, and test each against the number of vertices.
class SharedMeshData : public SharedObject
{
public:
    explicit SharedMeshData(MemLabelId label);
    /// A copy of everything but the derived bone weights. It may do without the bytes of vertices and indices.
    SharedMeshData(const SharedMeshData& source, MemLabelId label, bool copyVertices = true, bool copyIndices = true);

    uint32_t GetIndexSize() const { return indexFormat == kMeshIndices16 ? 2 : 4; }
    size_t GetIndexCount() const { return indices.size() / GetIndexSize(); }
    MeshIndices GetIndices() const { return {indices.data(), GetIndexCount(), indexFormat}; }
    MeshIndices GetSubMeshIndices(const SubMesh& subMesh) const;
    /// Whether the parts agree with each other, after they were read from a file. Index values may still lead anywhere.
    bool IsSound() const;

    /// Writes into an array with room for all vertices. Zeros when they have no such channel.
    void ExtractChannelToArray(uint32_t channel, VertexAttributeFormat format, uint32_t dimension, void* out) const;

    bool HasBoneWeights() const { return vertices.HasChannel(kChannelBlendIndices) || !variableBoneWeights.IsEmpty(); }
    static constexpr uint32_t kVariableBoneCount = 255;
    /// For each vertex 1, 2 or 4 bones: a uint32_t, BoneWeights2 or BoneWeights4. For kVariableBoneCount the words of
    /// VariableBoneCountWeights. Null without bones. The first call for a number may fill a cache, so the main thread
    /// makes it before jobs do.
    const void* GetBoneWeights(uint32_t bonesPerVertex, size_t& size) const;
    template <class Weights>
    const Weights* GetBoneWeights() const
    {
        size_t size;
        return static_cast<const Weights*>(GetBoneWeights(sizeof(Weights) == 4 ? 1 : sizeof(Weights) / 8, size));
    }
    /// Call it after vertices or bones have changed.
    void ClearBoneWeightCaches();

    /// New sub-meshes are empty. Those that go take their indices along.
    void SetSubMeshCount(uint32_t count);
    /// Finds which vertices the indices reach. Returns how many.
    uint32_t RecalculateSubMeshVertexRange(uint32_t subMesh);
    /// Does the same when only some bytes of the indices are new: sub-meshes that have them reach their vertices, too.
    void IncludeIndices(size_t firstByte, size_t size);
    /// The instance ID is for the warning when positions are no floats.
    void RecalculateSubMeshBounds(uint32_t subMesh, int32_t meshID = 0);

    VertexData vertices;
    dynamic_array<uint8_t> indices;
    MeshIndexFormat indexFormat = kMeshIndices16;
    dynamic_array<SubMesh> subMeshes;
    dynamic_array<Matrix4x4f> bindPoses; ///< from the mesh's space into that of each bone
    VariableBoneCountWeights variableBoneWeights;
    BlendShapeData blendShapes;

private:
    const BoneWeights4* GetFourBoneWeights() const;

    // These are made of the others on demand
    mutable dynamic_array<uint32_t> m_OneBoneWeights;
    mutable dynamic_array<BoneWeights2> m_TwoBoneWeights;
    mutable dynamic_array<BoneWeights4> m_FourBoneWeights;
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
