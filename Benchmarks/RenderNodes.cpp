/*
 * Times two stages that 100,000 mesh renderers pass on their way to a camera: the update after
 * their transforms have moved, and the extraction of render nodes from a list of visible ones.
 * MeshScene builds the objects, which share one mesh and one material, and applies their pending
 * updates before a benchmark begins. A plain copy of as many bytes as the nodes take gives a
 * measure for the extraction.
 */
#include "GameData/Shader.h"
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

// A scene of 100,000 meshes, on their way to a camera.

namespace
{
constexpr int kCount = 100'000;

struct MeshScene : JobThreads, GameObjectSystem
{
    MeshScene()
    {
        std::ranges::fill(GetGraphicsCaps().m_VertexFormatDimensions, 15);
        Shader::LoadDefaultShaders(); // stand in, since this device runs no programs
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, GameData::Shader({.name = "Plain", .passes = {{.name = "Main"}}}));
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        Material& material = *Material::CreateMaterial(shader, 0);
        material.AcquireSharedMaterialData()->Release();

        Mesh& mesh = *Mesh::Create();
        const Vector3f positions[] = {{0, 0, 0}, {1, 1, 0}, {1, 0, 0}};
        const uint16_t indices[] = {0, 1, 2};
        mesh.SetVertices(positions, 3);
        mesh.SetIndices(indices, 3, 0, kPrimitiveTriangles);
        for (int i = 0; i < kCount; ++i)
        {
            GameObject& gameObject =
                *CreateActiveGameObjectWithComponents("", {"Transform", "MeshFilter", "MeshRenderer"});
            gameObject.GetComponent<MeshFilter>()->SetSharedMesh(&mesh);
            auto& renderer = *gameObject.GetComponent<MeshRenderer>();
            renderer.SetMaterialCount(1);
            renderer.SetMaterial(material.GetInstanceID(), 0);
            transforms.push_back(gameObject.GetTransform());
        }
        // Works off what the creation of the renderers has left to do, which would otherwise fall
        // into the first timed update.
        GetRendererUpdateManager().UpdateAll(GetRendererScene());
    }
    ~MeshScene()
    {
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
    }

    // As a member it exists before the constructor's body loads shaders and until the destructor's
    // body has destroyed the objects.
    DrawRecorder device;
    std::vector<Transform*> transforms;
};

/// After each of them has moved.
void UpdateRenderers(benchmark::State& state)
{
    MeshScene scene;
    float x = 0;
    for (auto _ : state)
    {
        state.PauseTiming();
        // Each round needs a new position, or the transforms would be set to where they already
        // are. Moving them is left out of the time.
        ++x;
        for (Transform* transform : scene.transforms)
            transform->SetLocalPosition({x, 0, 0});
        state.ResumeTiming();
        GetRendererUpdateManager().UpdateAll(GetRendererScene());
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}
// With a fixed number of iterations the function runs once. Otherwise the library would look for a
// good number by calling it again and again, and each call would build the whole scene.
BENCHMARK(UpdateRenderers)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(50);

void ExtractRenderNodes(benchmark::State& state)
{
    MeshScene scene;
    SetJobQueueMaximumActiveThreadCount(int(state.range(0)));
    CullResults cull;
    cull.parameters.sceneNodeLists = {GetRendererScene().GetStaticNodes(), GetRendererScene().GetDynamicNodes()};
    cull.AllocateVisibleLists();
    // Stands in for culling by marking everything visible: a list with room for 3 becomes 0, 1, 2.
    // The size is both the counter and the result.
    for (IndexList& list : cull.visibleLists.lists)
        for (; list.size < list.capacity; ++list.size)
            list.indices[list.size] = list.size;
    RenderNodeQueue queue(kMemRenderer);
    ExtractRenderNodesFromCullResults(cull, 0, queue); // the first time, the mesh goes to the device
    queue.Clear(true);
    for (auto _ : state)
    {
        ExtractRenderNodesFromCullResults(cull, 0, queue);
        // A run that yields fewer or more nodes than there are meshes is reported as an error
        // instead of a time.
        if (queue.GetNodeCount() != kCount)
            state.SkipWithError("Some were lost.");
        state.PauseTiming();
        queue.Clear(true);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}
BENCHMARK(ExtractRenderNodes)
    ->Arg(0)
    ->Arg(3)
    ->ArgName("workers")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(50);

void CopyBytesOfRenderNodes(benchmark::State& state)
{
    constexpr size_t kSize = kCount * sizeof(RenderNode);
    // Both buffers are filled first, so their memory is already in place and the loop times
    // nothing but the copy.
    const std::vector<char> source(kSize, 1);
    std::vector<char> destination(kSize, 2);
    for (auto _ : state)
    {
        memcpy(destination.data(), source.data(), kSize);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kCount);
    // The size of one node, not of the whole copy.
    state.counters["bytes"] = sizeof(RenderNode);
}
BENCHMARK(CopyBytesOfRenderNodes)->Unit(benchmark::kMillisecond)->Iterations(50);
} // namespace
