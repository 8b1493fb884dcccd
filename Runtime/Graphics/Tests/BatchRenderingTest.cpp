#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/JobThreads.h"

#include <gtest/gtest.h>

#include <list>

namespace
{
using Draws = std::vector<DrawRecorder::Draw>;

/// With and without a render thread.
struct BatchRenderingTest : testing::TestWithParam<bool>, JobThreads
{
    BatchRenderingTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        InitializeAsyncUploadManager();
        g_GfxThreadingMode = GetParam() ? kGfxThreadingModeThreaded : kGfxThreadingModeDirect;
        SetRealGfxDeviceThread(CurrentThread::GetID());
        if (GetParam())
            SetGfxDevice(NewWithLabel<GfxDeviceClient>(kMemGfxDevice, recorder, true, 65536));
    }
    ~BatchRenderingTest() override
    {
        for (DrawMeshData& mesh : meshes)
        {
            for (GfxBuffer* buffer : {mesh.indexBuffer, mesh.streams[0]})
                GetGfxDevice()->DeleteBuffer(buffer);
            mesh.geometry->Release();
        }
        DestroyGfxDevice();
        g_GfxThreadingMode = kGfxThreadingModeDirect;
        CleanupAsyncUploadManager();
    }

    /// Its vertices lie at x = 0, 1, 2 ...
    DrawMeshData& MakeMesh(GfxPrimitiveType topology, std::vector<uint16_t> indices, uint32_t vertexCount)
    {
        auto* geometry = NewWithLabel<SharedMeshData>(kMemGeometry, kMemGeometry);
        geometry->vertices.Resize(vertexCount, 1 << kChannelPosition, 0, geometry->vertices.GetChannelOrder(),
                                  kDefaultVertexChannelFormats);
        for (uint32_t i = 0; i < vertexCount; ++i)
            geometry->vertices.GetChannelData<Vector3f>(kChannelPosition)[i] = Vector3f(float(i), 0, 0);
        const auto* bytes = reinterpret_cast<const uint8_t*>(indices.data());
        geometry->indices.assign(bytes, bytes + indices.size() * 2);
        geometry->subMeshes.push_back({topology, 0, uint32_t(indices.size()), 0, 0, vertexCount});

        const auto makeBuffer = [this](const uint8_t* data, size_t size, uint32_t stride)
        {
            GfxBufferDesc desc;
            desc.size = size;
            desc.stride = stride;
            return GetGfxDevice()->CreateAndInitBuffer(desc, data);
        };
        return meshes.emplace_back(
            DrawMeshData{geometry,
                         makeBuffer(geometry->indices.data(), geometry->indices.size(), 2),
                         {makeBuffer(geometry->vertices.GetData(), geometry->vertices.GetDataSize(), sizeof(Vector3f))},
                         1});
    }

    RenderNode& AddNode(DrawMeshData& mesh, float x, uint32_t subMesh = 0)
    {
        items.push_back({queue.GetNodeCount(), subMesh});
        RenderNode& node = queue.AddNode();
        node.worldMatrix.SetTranslate(Vector3f(x, 0, 0));
        node.drawData = &mesh;
        node.draw = [](const RenderNodeQueue& nodes, const RenderItem& item, uint32_t)
        { ++static_cast<DrawMeshData*>(nodes.GetNode(item.node).drawData)->streamCount; };
        return node;
    }

    Draws Draw()
    {
        DrawBatchedRenderNodes(queue, {items.data(), uint32_t(items.size()), true}, 1 << kChannelPosition);
        queue.Clear();
        items.clear();
        GetGfxDevice()->FinishRendering();
        return recorder.TakeDraws();
    }

    DrawRecorder& recorder = *NewWithLabel<DrawRecorder>(kMemGfxDevice);
    std::list<DrawMeshData> meshes;
    RenderNodeQueue queue{kMemRenderer};
    std::vector<RenderItem> items;
};
INSTANTIATE_TEST_SUITE_P(, BatchRenderingTest, testing::Bool());
} // namespace

TEST_P(BatchRenderingTest, MovesSmallMeshesIntoOneDraw)
{
    DrawMeshData& triangle = MakeMesh(kPrimitiveTriangles, {0, 2, 1}, 3);
    AddNode(triangle, 10);
    AddNode(triangle, 20);
    DrawMeshData& quad = MakeMesh(kPrimitiveQuads, {0, 1, 2, 3}, 4);
    AddNode(quad, 30);
    AddNode(quad, 40);
    DrawMeshData& strip = MakeMesh(kPrimitiveTriangleStrip, {0, 1, 2}, 3);
    AddNode(strip, 50);
    AddNode(strip, 60);
    EXPECT_EQ(Draw(), (Draws{{kPrimitiveTriangles, {10, 12, 11, 20, 22, 21}},
                             {kPrimitiveTriangles, {30, 31, 32, 30, 32, 33, 40, 41, 42, 40, 42, 43}},
                             {kPrimitiveTriangleStrip, {50, 51, 52, 52, 52, 60, 60, 61, 62, 62}}}));
    EXPECT_EQ(triangle.geometry->GetRefCount(), 1);

    // More than one job has room for.
    for (int i = 0; i < 100; ++i)
        AddNode(strip, float(i));
    const Draws draws = Draw();
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].x.size(), 64u * 6 - 2);
    EXPECT_EQ(draws[1].x.front(), 64);
    EXPECT_EQ(draws[1].x.back(), 101);
}

TEST_P(BatchRenderingTest, DrawsOthersOneByOne)
{
    DrawMeshData& large = MakeMesh(kPrimitiveTriangles, {0, 1, 2}, 301);
    AddNode(large, 0);
    AddNode(large, 0);
    DrawMeshData& mirrored = MakeMesh(kPrimitiveTriangles, {0, 1, 2}, 3);
    AddNode(mirrored, 0);
    AddNode(mirrored, 0).transformType = 4;
    DrawMeshData& halfLine = MakeMesh(kPrimitiveLines, {0, 1, 2}, 3);
    AddNode(halfLine, 0);
    AddNode(halfLine, 0);
    DrawMeshData& noQuad = MakeMesh(kPrimitiveQuads, {0, 1, 2}, 3);
    AddNode(noQuad, 0);
    AddNode(noQuad, 0);
    EXPECT_EQ(Draw(), Draws());
    for (DrawMeshData* mesh : {&large, &mirrored, &halfLine, &noQuad})
        EXPECT_EQ(std::exchange(mesh->streamCount, 1), 1 + 2);
}

TEST_P(BatchRenderingTest, JoinsTheRangesOfStaticBatches)
{
    DrawMeshData& mesh = MakeMesh(kPrimitiveTriangles, {0, 1, 2, 3, 4, 5, 6, 7, 8}, 9);
    auto& subMeshes = mesh.geometry->subMeshes;
    subMeshes.clear();
    for (uint32_t i = 0; i < 3; ++i)
        subMeshes.push_back({kPrimitiveTriangles, i * 6, 3, 0, i * 3, 3});
    for (const uint32_t subMesh : {0, 1, 0, 2})
        AddNode(mesh, 0, subMesh).staticBatchSubMeshCount = 1;
    EXPECT_EQ(Draw(), (Draws{{kPrimitiveTriangles, {0, 1, 2, 3, 4, 5}},
                             {kPrimitiveTriangles, {0, 1, 2}},
                             {kPrimitiveTriangles, {6, 7, 8}}}));

    for (const uint32_t subMesh : {0, 1}) // the second one is a clone's
        AddNode(mesh, float(subMesh), subMesh).staticBatchSubMeshCount = 1;
    EXPECT_EQ(Draw(), (Draws{{kPrimitiveTriangles, {0, 1, 2}}, {kPrimitiveTriangles, {3, 4, 5}}}));
}
