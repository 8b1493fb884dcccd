/*
 * Times three kinds of work on meshes of 100,000 vertices: converting floats to half precision and
 * back, reading a stored mesh, and skinning with four bones per vertex. Conversion and skinning
 * are done once by the engine and once with Eigen on equal input, while reading is set beside a
 * bare copy of the same bytes. Input is built before the timed loops, and rates are reported per
 * vertex or, for reading, per byte.
 */
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinVertices.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <Eigen/Core>
#include <benchmark/benchmark.h>
#include <vector>

namespace
{
constexpr size_t kVertexCount = 100'000;

/// Positions, there and back.
void ConvertToHalfAndBack(benchmark::State& state)
{
    // Four floats take 16 bytes and four halves 8, which are the strides passed below. 0.7 has no
    // exact half, so the first round trip rounds it; later ones reproduce the rounded value, since
    // every half fits a float exactly.
    std::vector<float> floats(kVertexCount * 4, 0.7F);
    std::vector<uint16_t> halves(kVertexCount * 4);
    for (auto _ : state)
    {
        ConvertVertexAttributes(kVertexCount, {reinterpret_cast<const uint8_t*>(floats.data()), 16, kVertexFloat, 4},
                                {reinterpret_cast<uint8_t*>(halves.data()), 8, kVertexFloat16, 4}, 0);
        ConvertVertexAttributes(kVertexCount, {reinterpret_cast<const uint8_t*>(halves.data()), 8, kVertexFloat16, 4},
                                {reinterpret_cast<uint8_t*>(floats.data()), 16, kVertexFloat, 4}, 0);
        benchmark::ClobberMemory();
    }
    // A vertex counts once, although it is converted twice.
    state.SetItemsProcessed(int64_t(state.iterations() * kVertexCount));
}
BENCHMARK(ConvertToHalfAndBack);

void ConvertToHalfAndBackWithEigen(benchmark::State& state)
{
    Eigen::ArrayXf floats = Eigen::ArrayXf::Constant(kVertexCount * 4, 0.7F);
    Eigen::Array<Eigen::half, Eigen::Dynamic, 1> halves(kVertexCount * 4);
    for (auto _ : state)
    {
        halves = floats.cast<Eigen::half>();
        floats = halves.cast<float>();
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(int64_t(state.iterations() * kVertexCount));
}
BENCHMARK(ConvertToHalfAndBackWithEigen);

/// A stored mesh with positions, normals and two triangles for each vertex.
struct StoredMesh : GameObjectSystem
{
    StoredMesh()
    {
        Mesh& mesh = *Mesh::Create();
        const std::vector<Vector3f> vectors(kVertexCount, Vector3f(1, 2, 3));
        mesh.SetVertices(vectors.data(), kVertexCount);
        mesh.SetNormals(vectors.data(), kVertexCount);
        // 100,000 vertices are more than 16-bit indices can address. The format is chosen before
        // the indices are handed over.
        mesh.SetIndexFormat(kMeshIndices32);
        // Six indices per vertex make two triangles. All are 7, so the triangles have no area;
        // only the amount of data matters for reading.
        const std::vector<uint32_t> indices(kVertexCount * 6, 7);
        mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
        bytes = WriteStored(mesh);
    }
    std::string bytes;
};

// Reads into one and the same mesh again and again, so from the second iteration on it replaces
// data that is already there. The reader works on stored.bytes, which has to outlive it.
void ReadMesh(benchmark::State& state)
{
    StoredMesh stored;
    Mesh& mesh = *MakeObject<Mesh>();
    for (auto _ : state)
    {
        // Reader and transfer are made anew, so that each iteration starts at the first byte;
        // their setup is part of the time.
        MemoryCacheReader source(stored.bytes.data(), stored.bytes.size());
        StreamedBinaryRead transfer(0);
        transfer.GetReader().InitRead(source, 0, stored.bytes.size());
        mesh.VirtualTransferStreamedRead(transfer);
    }
    state.SetBytesProcessed(int64_t(state.iterations() * stored.bytes.size()));
}
BENCHMARK(ReadMesh);

// A yardstick for ReadMesh: the same number of bytes moved without interpreting them.
void ReadMeshAsPlainBytes(benchmark::State& state)
{
    StoredMesh stored;
    std::vector<char> copy(stored.bytes.size());
    for (auto _ : state)
    {
        memcpy(copy.data(), stored.bytes.data(), copy.size());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(int64_t(state.iterations() * stored.bytes.size()));
}
BENCHMARK(ReadMeshAsPlainBytes);

// Skinning: vertices with normals and tangents, each moved by four of 60 bones.

struct SkinnedVertex
{
    Vector3f position, normal;
    Vector4f tangent;
};
// Input for both ways of skinning. The members are initialized in the order of their declaration
// and before the constructor's body, so output can copy source, and weights has its full size when
// the loop fills it.
struct SkinnedMesh
{
    SkinnedMesh()
    {
        for (size_t i = 0; i < kVertexCount; ++i)
        {
            // 64 vertices in a row share their bones. The first bone runs from 0 to 56, so that
            // bone + 3 is at most 59, the last of the 60 matrices. Vertex 100 gets bones 1 to 4,
            // and vertex 3648 starts at 0 again.
            const auto bone = int32_t(i / 64 % 57);
            weights[i] = {{0.4F, 0.3F, 0.2F, 0.1F}, {bone, bone + 1, bone + 2, bone + 3}};
        }
    }
    std::vector<SkinnedVertex> source = std::vector<SkinnedVertex>(kVertexCount, {{1, 2, 3}, {0, 1, 0}, {1, 0, 0, -1}});
    std::vector<SkinnedVertex> output = source;
    std::vector<BoneWeights4> weights = std::vector<BoneWeights4>(kVertexCount);
};

void SkinMesh(benchmark::State& state)
{
    SkinnedMesh mesh;
    // The weights of a vertex add up to 1, so identity matrices blend to the identity and the
    // vertices keep their values, up to rounding.
    std::vector<Matrix4x4f> matrices(60, Matrix4x4f::identity);
    // Holds plain pointers into mesh and matrices, which therefore stay alive and unresized for
    // the whole loop.
    SkinMeshInfo info;
    info.sourceVertices = reinterpret_cast<const uint8_t*>(mesh.source.data());
    info.outputVertices = reinterpret_cast<uint8_t*>(mesh.output.data());
    info.stride = sizeof(SkinnedVertex);
    info.vertexCount = kVertexCount;
    info.hasNormals = info.hasTangents = true;
    info.boneInfluences = mesh.weights.data();
    info.bonesPerVertex = 4;
    info.skinMatrices = matrices.data();
    for (auto _ : state)
    {
        SkinVertices(info);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(int64_t(state.iterations() * kVertexCount));
}
BENCHMARK(SkinMesh);

void SkinMeshWithEigen(benchmark::State& state)
{
    SkinnedMesh mesh;
    std::vector<Eigen::Matrix4f> matrices(60, Eigen::Matrix4f::Identity());
    using Vector = Eigen::Map<Eigen::Vector3f>;
    for (auto _ : state)
    {
        for (size_t i = 0; i < kVertexCount; ++i)
        {
            const BoneWeights4& weights = mesh.weights[i];
            // Blends the four matrices first, so that position, normal and tangent share one
            // result.
            const Eigen::Matrix4f blend = matrices[weights.boneIndex[0]] * weights.weight[0] +
                                          matrices[weights.boneIndex[1]] * weights.weight[1] +
                                          matrices[weights.boneIndex[2]] * weights.weight[2] +
                                          matrices[weights.boneIndex[3]] * weights.weight[3];
            SkinnedVertex &in = mesh.source[i], &out = mesh.output[i];
            // The 1 lets the translation act on the position. Normal and tangent go through the
            // upper 3 x 3 part alone, as directions do not move.
            const Eigen::Vector4f position(in.position.x, in.position.y, in.position.z, 1);
            Vector(&out.position.x) = (blend * position).head<3>();
            Vector(&out.normal.x) = blend.topLeftCorner<3, 3>() * Vector(&in.normal.x);
            Vector(&out.tangent.x) = blend.topLeftCorner<3, 3>() * Vector(&in.tangent.x);
            // The fourth component is no part of the direction and is passed on unchanged.
            out.tangent.w = in.tangent.w;
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(int64_t(state.iterations() * kVertexCount));
}
BENCHMARK(SkinMeshWithEigen);
} // namespace
