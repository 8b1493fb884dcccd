/*
 * Times the drawing of 10,000 objects with 100 materials through the SRP batcher, and beside it a
 * loop that fills the same kind of draw list directly. BatchScene supplies the meshes, materials
 * and render nodes to all benchmarks here. Both drawing benchmarks end in DrawBuffers of a device
 * that only counts the draws and passes them to the null device, so no GPU is involved. Two more
 * take out one part of the work, inverting the objects' matrices, once with the engine's function
 * and once with Eigen.
 */
#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/ScriptableRendering/Batches/SRPBatcher.h"
#include "Runtime/Shaders/Batching/BatcherActivity.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"

#include <Eigen/Dense>
#include <Eigen/LU>
#include <benchmark/benchmark.h>
#include <cstring>

// What it costs to hand many objects with materials of their own to the device, and what shaders know of each.

namespace
{
// So 100 objects in a row share a material.
constexpr uint32_t kObjectCount = 10'000, kMaterialCount = 100;

// The first block holds what is particular to an object, the second what belongs to its material.
// RowOfObject has to follow the first one member by member.
constexpr char kShader[] = R"(#pragma shader Batched
#pragma property _Color color 1 1 1 1
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
    vec4 quarn_SHAr, quarn_SHAg, quarn_SHAb, quarn_SHBr, quarn_SHBg, quarn_SHBb, quarn_SHC;
};
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
};
#pragma pass
#pragma vertex
in vec3 in_POSITION0;
void main() { gl_Position = quarn_ObjectToWorld * vec4(in_POSITION0, 1); }
#pragma fragment
out vec4 color;
void main() { color = _Color + quarn_SHAr; }
)";

// Two matrices, two vectors and seven more for the probe: 128 + 32 + 112 = 272 bytes. With only
// such members, std140 adds no padding, so the struct can be handed over as it is.
struct RowOfObject
{
    Matrix4x4f objectToWorld, worldToObject;
    Vector4f lodFade, transformParams;
    Vector4f probe[7];
};

/// Frees what it is told to draw.
struct DrawCounter final : NullGfxDevice
{
    DrawCounter() : NullGfxDevice(kMemGfxDevice) {}
    void DrawBuffers(const BatchedDraws& draws) override
    {
        // Read before the call below, which frees the draws.
        count += draws.batchCount;
        NullGfxDevice::DrawBuffers(draws);
    }

    uint64_t count = 0;
};

struct BatchScene : RenderingSystem
{
    BatchScene()
    {
        // The setting takes effect through the update after it; the destructor turns it off in the
        // same two steps.
        GraphicsSettings::SetUseSRPBatching(true);
        UpdateSRPBatcherActivity();
        DrawMeshData mesh;
        MakeMesh(GameData::CubeMesh()).GetDrawData(mesh);
        // The vector gets its final size here, as the nodes keep pointers into it.
        meshes.assign(kObjectCount, mesh);
        Shader& shader = AddShader(GameData::ReadShaderSource(kShader));
        // Takes a reference to each material's data, which the destructor releases.
        for (const SharedMaterialData*& data : materials)
            data = Material::CreateMaterial(shader, 0)->AcquireSharedMaterialData();
        for (uint32_t i = 0; i < kObjectCount; ++i)
        {
            // Objects stand in rows of 100: number 250 is at (50, 2). The uneven scale means that
            // a matrix can't be inverted like a mere rotation.
            RenderNode& node = scene->renderNodes.AddNode();
            node.worldMatrix.SetScale({1, 2, 3});
            node.worldMatrix.SetPosition({float(i % 100), float(i / 100), 0});
            node.drawData = &meshes[i]; // each has its own, also of equal meshes
            node.draw = &DrawMeshNode;
        }
        // A pattern for all objects: DrawBatches copies it and puts in the node and material of
        // each.
        pass = {materials[0], &shader, &shader.GetRuntimeShader()->GetActiveSubShader().GetPass(0), 0, 0, {0, 0}};
        scene->lightProbes.Init();
    }
    ~BatchScene()
    {
        for (const SharedMaterialData* data : materials)
            data->Release();
        scene->Release();
        GraphicsSettings::SetUseSRPBatching(false);
        UpdateSRPBatcherActivity();
    }

    std::vector<DrawMeshData> meshes;
    const SharedMaterialData* materials[kMaterialCount];
    // Initialized before the constructor's body runs, which already adds nodes to it.
    SharedRendererScene* const scene = NewWithLabel<SharedRendererScene>(kMemRenderer, kMemRenderer);
    MaterialPass pass = {};
    // Asks for the light probe of each object, the last seven vectors of its row.
    RendererDrawingSettings settings = {.perObjectData = kPerObjectLightProbe};
};

void DrawBatches(benchmark::State& state)
{
    BatchScene scene;
    DrawCounter device;
    SetGfxDevice(&device);
    for (auto _ : state)
    {
        // A new batcher in every round, so its setup is part of the time.
        SRPBatcher batcher(device, scene.scene->renderNodes, GetGlobalShaderProperties(),
                           {scene.scene, &scene.settings, 0});
        MaterialPass pass = scene.pass;
        for (uint32_t i = 0; i < kObjectCount; ++i)
        {
            pass.item.node = i;
            // Object 250 gets material 2. Equal materials are neighbours, so the material changes
            // only at every hundredth object.
            pass.material = scene.materials[i / (kObjectCount / kMaterialCount)];
            batcher.Add(pass);
        }
        // Hands over what is still collected; the count checked below would otherwise fall short.
        batcher.Flush();
    }
    // Has to come before the end of the function, where the counting device is destroyed ahead of
    // the scene.
    SetGfxDevice(&scene.window.device);
    if (device.count != uint64_t(state.iterations()) * kObjectCount)
        state.SkipWithError("not everything was drawn");
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(DrawBatches)->Unit(benchmark::kMicrosecond);

/// The same list, by somebody who knows that nothing else can occur.
void DrawBatchesByHand(benchmark::State& state)
{
    BatchScene scene;
    DrawCounter device;
    // Fetched once for all, which is right only because the meshes are copies of one.
    const VertexStreamSetup streams = DrawVertexBuffers(scene.window.device, scene.meshes[0], 1).GetStreams();
    const RenderNodeQueue& nodes = scene.scene->renderNodes;
    for (auto _ : state)
    {
        // One allocation for the whole list. The batches come first, so their address is also that
        // of the block.
        struct Memory
        {
            DrawBatch batches[kObjectCount];
            DrawBuffersRange ranges[kObjectCount];
            VertexStreamSetup streams;
            RowOfObject rows[kObjectCount];
        };
        // Needed anew in each round, since the device frees the block. No constructors run, so
        // every field that is read later must be assigned below.
        auto* const memory = static_cast<Memory*>(AllocateWithLabel(sizeof(Memory), alignof(Memory), kMemTempJobAlloc));
        memory->streams = streams;
        for (uint32_t i = 0; i < kObjectCount; ++i)
        {
            const RenderNode& node = nodes.GetNode(i);
            const SharedMaterialData* const material = scene.materials[i / (kObjectCount / kMaterialCount)];
            const bool isNewMaterial = i % (kObjectCount / kMaterialCount) == 0;
            // Object 0 carries both flags, object 100 only that of a new material, object 101
            // none.
            memory->batches[i] = {
                material->constantBuffer, 1,
                uint8_t((isNewMaterial ? DrawBatch::kNewMaterial : 0) | (i == 0 ? DrawBatch::kNewStreams : 0))};
            memory->ranges[i] =
                GetDrawRange(static_cast<const DrawMeshData*>(node.drawData)->geometry->subMeshes[0], false);
            RowOfObject& row = memory->rows[i];
            row.objectToWorld = node.worldMatrix;
            InvertObjectMatrix(node.worldMatrix, row.worldToObject);
            row.lodFade = GetLODFadeVector(node.lodFade, node.lodFadeMode);
            row.transformParams = Vector4f(0, 0, 0, 1);
            // Asked for again for every object, although the ambient probe is the same for all.
            scene.scene->lightProbes.GetAmbientProbe().GetShaderConstants(row.probe);
        }
        BatchedDraws draws = {kObjectCount,
                              memory->batches,
                              nullptr,
                              memory->ranges,
                              nullptr,
                              &memory->streams,
                              reinterpret_cast<const uint8_t*>(memory->rows)};
        // Rows lie back to back, so the step between them equals their size.
        draws.rowStride = draws.rowSize = sizeof(RowOfObject);
        device.DrawBuffers(draws);
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(DrawBatchesByHand)->Unit(benchmark::kMicrosecond);

// Only the matrix part of a row: copy and inverse. The rows are allocated once, ahead of the loop.
void InvertObjects(benchmark::State& state)
{
    BatchScene scene;
    std::vector<RowOfObject> rows(kObjectCount);
    for (auto _ : state)
    {
        for (uint32_t i = 0; i < kObjectCount; ++i)
        {
            const RenderNode& node = scene.scene->renderNodes.GetNode(i);
            rows[i].objectToWorld = node.worldMatrix;
            InvertObjectMatrix(node.worldMatrix, rows[i].worldToObject);
        }
        // Makes the compiler treat the rows as read, so that it can't leave out the stores.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(InvertObjects)->Unit(benchmark::kMicrosecond);

void InvertObjectsEigen(benchmark::State& state)
{
    BatchScene scene;
    std::vector<RowOfObject> rows(kObjectCount);
    for (auto _ : state)
    {
        for (uint32_t i = 0; i < kObjectCount; ++i)
        {
            const RenderNode& node = scene.scene->renderNodes.GetNode(i);
            // A view of the node's own floats, without a copy. A plain Map asks for no special
            // alignment.
            const Eigen::Map<const Eigen::Matrix4f> matrix(node.worldMatrix.m_Data);
            Eigen::Map<Eigen::Matrix4f>(rows[i].objectToWorld.m_Data) = matrix;
            // The affine mode takes the last row as 0, 0, 0, 1 and inverts only the 3x3 part and
            // the translation. The isometry mode would be wrong here because of the scale.
            Eigen::Map<Eigen::Matrix4f>(rows[i].worldToObject.m_Data) =
                Eigen::Affine3f(matrix).inverse(Eigen::Affine).matrix();
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(InvertObjectsEigen)->Unit(benchmark::kMicrosecond);
} // namespace
