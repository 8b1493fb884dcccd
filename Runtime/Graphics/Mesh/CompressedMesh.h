#pragma once

#include "Runtime/Math/PackedBitVector.h"

class Mesh;
class SharedMeshData;
struct VertexAttributeFormats;
class VertexData;

/// A mesh's vertices, indices and bones in few bits, as files hold them. What comes out is a little off.
///
///     CompressedMesh compressed;
///     compressed.Compress(mesh, 2);
class CompressedMesh
{
public:
    static constexpr uint32_t kMaxLevel = 3;

    /// `level` goes from 1 to 3: the higher, the smaller the result, and the farther off. Only for meshes that pass
    /// CanCompress.
    void Compress(const Mesh& mesh, uint32_t level);
    static bool CanCompress(const Mesh& mesh);
    /// Replaces the mesh's indices, vertices and bones. Data that can't be right leave it as it is, with an error.
    void Decompress(Mesh& mesh) const;

    static const char* GetTypeString() { return "CompressedMesh"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Vertices, "m_Vertices");
        transfer.Transfer(m_UV, "m_UV");
        transfer.Transfer(m_Normals, "m_Normals");
        transfer.Transfer(m_Tangents, "m_Tangents");
        transfer.Transfer(m_Weights, "m_Weights");
        transfer.Transfer(m_NormalSigns, "m_NormalSigns");
        transfer.Transfer(m_TangentSigns, "m_TangentSigns");
        transfer.Transfer(m_FloatColors, "m_FloatColors");
        transfer.Transfer(m_BoneIndices, "m_BoneIndices");
        transfer.Transfer(m_Triangles, "m_Triangles");
        transfer.Transfer(m_UVInfo, "m_UVInfo");
    }

private:
    bool IsSound() const;
    void CompressBones(const Mesh& mesh);

    void DecompressIndices(SharedMeshData& data) const;
    /// The channels that it brings, a bit for each.
    uint32_t GetChannels(VertexAttributeFormats& formats) const;
    void DecompressDirections(VertexData& vertices) const; ///< normals and tangents
    void DecompressColors(VertexData& vertices) const;
    void DecompressBones(Mesh& mesh) const;

    PackedFloatVector m_Vertices;
    PackedFloatVector m_UV;      // channel after channel
    PackedFloatVector m_Normals; // x and y; the third follows from the sign
    PackedIntVector m_NormalSigns;
    PackedFloatVector m_Tangents;
    PackedIntVector m_TangentSigns; // of z and of w
    PackedFloatVector m_FloatColors;
    // 31 stands for a weight of 1. A vertex ends when its weights add up to that, or with the fourth, which is not
    // stored.
    PackedIntVector m_Weights;
    PackedIntVector m_BoneIndices;
    PackedIntVector m_Triangles;
    // For each set of texture coordinates four bits: the dimension less 1, then whether it is there.
    uint32_t m_UVInfo = 0;
};
