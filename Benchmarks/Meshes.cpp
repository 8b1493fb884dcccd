#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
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
        mesh.SetIndexFormat(kMeshIndices32);
        const std::vector<uint32_t> indices(kVertexCount * 6, 7);
        mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
        bytes = WriteStored(mesh);
    }
    std::string bytes;
};

void ReadMesh(benchmark::State& state)
{
    StoredMesh stored;
    Mesh& mesh = *MakeObject<Mesh>();
    for (auto _ : state)
    {
        MemoryCacheReader source(stored.bytes.data(), stored.bytes.size());
        StreamedBinaryRead transfer(0);
        transfer.GetReader().InitRead(source, 0, stored.bytes.size());
        mesh.VirtualTransferStreamedRead(transfer);
    }
    state.SetBytesProcessed(int64_t(state.iterations() * stored.bytes.size()));
}
BENCHMARK(ReadMesh);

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
} // namespace
