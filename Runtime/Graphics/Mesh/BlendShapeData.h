#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/RefCountedString.h"
#include "Runtime/Math/Vector3f.h"

/// How a frame moves a vertex. In files the index comes last.
struct BlendShapeVertex
{
    uint32_t index = 0;
    Vector3f vertex = Vector3f::kZero;
    Vector3f normal = Vector3f::kZero;
    Vector3f tangent = Vector3f::kZero;

    static const char* GetTypeString() { return "BlendShapeVertex"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(vertex, "vertex");
        transfer.Transfer(normal, "normal");
        transfer.Transfer(tangent, "tangent");
        transfer.Transfer(index, "index");
    }
};
static_assert(sizeof(BlendShapeVertex) == 40); // the graphics device reads them

/// A frame: one form that a shape takes.
struct MeshBlendShape
{
    uint32_t firstVertex = 0; ///< in BlendShapeData::vertices
    uint32_t vertexCount = 0;
    bool hasNormals = false;
    bool hasTangents = false;

    static const char* GetTypeString() { return "MeshBlendShape"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(firstVertex, "firstVertex");
        transfer.Transfer(vertexCount, "vertexCount");
        transfer.Transfer(hasNormals, "hasNormals");
        transfer.Transfer(hasTangents, "hasTangents");
        transfer.Align();
    }
};

/// A shape: frames that it goes through as its weight grows.
struct MeshBlendShapeChannel
{
    RefCountedString name;
    uint32_t nameHash = 0;  ///< CRC-32
    int32_t frameIndex = 0; ///< of its first frame
    int32_t frameCount = 0;

    static const char* GetTypeString() { return "MeshBlendShapeChannel"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

/// The blend shapes of a mesh. The frames of a shape follow each other, and those of the next shape come next.
struct BlendShapeData
{
    explicit BlendShapeData(MemLabelId label)
        : vertices(label), shapes(label), channels(label), fullWeights(label), packedWords(label)
    {
    }
    BlendShapeData(const BlendShapeData& other, MemLabelId label)
        : vertices(other.vertices, label)
        , shapes(other.shapes, label)
        , channels(other.channels, label)
        , fullWeights(other.fullWeights, label)
        , packedWords(other.packedWords, label)
    {
    }

    bool IsEmpty() const { return channels.empty(); }
    void Clear();
    /// Whether all indices from one part into another are valid.
    bool IsSound(uint32_t vertexCount) const;
    /// Removes the records of vertices from this number on, which are gone.
    void DropVertices(uint32_t vertexCount);
    /// Call it when vertices have got other numbers: vertex i is now newPlaces[i]. There are `vertexCount` left.
    void RemapVertices(const dynamic_array<uint32_t>& newPlaces, uint32_t vertexCount);

    // Returns -1 when there is none.
    int32_t FindChannelByName(core::string_ref name) const;
    int32_t FindChannelByNameHash(uint32_t hash) const;
    /// Returns an empty text for numbers that no shape has.
    const char* GetChannelName(int32_t channel) const;

    /// Makes the words for compute shaders that ask what moves a vertex: see packedWords.
    void BuildPackedWords(uint32_t vertexCount);

    static const char* GetTypeString() { return "BlendShapeData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<BlendShapeVertex> vertices;
    dynamic_array<MeshBlendShape> shapes;
    dynamic_array<MeshBlendShapeChannel> channels;
    dynamic_array<float> fullWeights; ///< of each frame; they grow within a shape
    /// For each vertex, and then for the end, where its records start; then the records, with the frame's number in
    /// place of the vertex. Empty until somebody asks.
    dynamic_array<uint32_t> packedWords;
};
