#pragma once

#include "Runtime/Core/DynamicArray.h"

/// One bone's share in a vertex.
struct BoneWeight1
{
    float weight;
    int32_t boneIndex;

    bool operator==(const BoneWeight1&) const = default;
};

struct BoneWeights2
{
    float weight[2];
    int32_t boneIndex[2];

    bool operator==(const BoneWeights2&) const = default;
};

/// Unused places hold weight 0 and bone 0.
struct BoneWeights4
{
    float weight[4];
    int32_t boneIndex[4];

    bool operator==(const BoneWeights4&) const = default;

    static const char* GetTypeString() { return "BoneWeights4"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(weight[0], "weight[0]");
        transfer.Transfer(weight[1], "weight[1]");
        transfer.Transfer(weight[2], "weight[2]");
        transfer.Transfer(weight[3], "weight[3]");
        transfer.Transfer(boneIndex[0], "boneIndex[0]");
        transfer.Transfer(boneIndex[1], "boneIndex[1]");
        transfer.Transfer(boneIndex[2], "boneIndex[2]");
        transfer.Transfer(boneIndex[3], "boneIndex[3]");
    }
};

/// Four bones in half the space, as the graphics device reads them. The weights add up to 65535.
struct QuantizedBoneWeights4
{
    uint16_t weight[4];
    uint16_t boneIndex[4];
};

/// The bones of meshes where some vertex has more than four: any number for each vertex, the heaviest first. The words
/// are those that files and the graphics device hold: for each vertex, and then for the end, where its bones start;
/// then a word for each bone, its weight in the high half and its index in the low one. The weights of a vertex add up
/// to 65535.
class VariableBoneCountWeights
{
public:
    explicit VariableBoneCountWeights(MemLabelId label) : m_Data(label) {}
    VariableBoneCountWeights(const VariableBoneCountWeights& other, MemLabelId label) : m_Data(other.m_Data, label) {}

    bool IsEmpty() const { return m_Data.empty(); }
    void Clear() { m_Data.clear_dealloc(); }
    const dynamic_array<uint32_t>& GetWords() const { return m_Data; }
    /// Whether the words hold that many vertices, and lead nowhere else.
    bool IsSound(uint32_t vertexCount) const;

    /// `weights` holds the bones of all vertices, one after the other. Bones that weigh next to nothing are left out.
    /// Returns false, with an error and without a change, when a vertex has none or they don't come heaviest first.
    bool Set(const uint8_t* bonesPerVertex, const BoneWeight1* weights, uint32_t vertexCount, uint32_t weightBits = 16);
    /// New vertices follow bone 0.
    void Resize(uint32_t oldVertexCount, uint32_t newVertexCount);
    /// Vertex i becomes a copy of the old vertex oldPlaces[i].
    void Remap(const dynamic_array<uint32_t>& oldPlaces);

    uint32_t GetMaxBoneIndex() const;
    // These keep the heaviest bones, with weights that add up to 1.
    void ConvertTo(uint32_t* bones, uint32_t vertexCount) const;
    void ConvertTo(BoneWeights2* weights, uint32_t vertexCount) const;
    void ConvertTo(BoneWeights4* weights, uint32_t vertexCount) const;
    void ConvertTo(QuantizedBoneWeights4* weights, uint32_t vertexCount) const;
    void ConvertTo(dynamic_array<uint8_t>& bonesPerVertex, dynamic_array<BoneWeight1>& weights,
                   uint32_t vertexCount) const;

    static const char* GetTypeString() { return "VariableBoneCountWeights"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Data, "m_Data");
    }

private:
    /// A vertex's bones.
    struct Run
    {
        const uint32_t* first;
        uint32_t count;
    };
    Run GetRun(uint32_t vertex) const { return {m_Data.data() + m_Data[vertex], m_Data[vertex + 1] - m_Data[vertex]}; }

    dynamic_array<uint32_t> m_Data;
};
