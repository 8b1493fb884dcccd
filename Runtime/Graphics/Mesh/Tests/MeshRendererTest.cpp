#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "GameData/SceneComponents.h"
#include "GameData/Shader.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/BatchDelete.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
struct MeshRendererTest : testing::Test, JobThreads, GameObjectSystem
{
    MeshRendererTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        GetGraphicsCaps().m_MaxTextureSize = 4096;
        std::ranges::fill(GetGraphicsCaps().m_VertexFormatDimensions, 15);
        TypeRegistry::CallPostInitializeClass();
    }
    ~MeshRendererTest() override
    {
        queue.Clear();
        DestroyAllObjects();
    }

    /// One triangle for each sub-mesh; number i lies at x = 10 i ... 10 i + 1.
    static Mesh& MakeMesh(uint32_t subMeshCount = 1)
    {
        Mesh& mesh = *Mesh::Create();
        std::vector<Vector3f> positions;
        for (uint32_t i = 0; i < subMeshCount; ++i)
            for (const Vector3f& corner : {Vector3f(0, 0, 0), Vector3f(1, 1, 0), Vector3f(1, 0, 0)})
                positions.push_back(corner + Vector3f(10 * float(i), 0, 0));
        mesh.SetVertices(positions.data(), positions.size());
        mesh.SetSubMeshCount(subMeshCount, false);
        for (uint16_t i = 0; i < subMeshCount; ++i)
        {
            const uint16_t indices[] = {uint16_t(3 * i), uint16_t(3 * i + 1), uint16_t(3 * i + 2)};
            mesh.SetIndices(indices, 3, i, kPrimitiveTriangles);
        }
        return mesh;
    }
    static MeshRenderer& Add(const char* name, Mesh& mesh)
    {
        GameObject& gameObject =
            *CreateActiveGameObjectWithComponents(name, {"Transform", "MeshFilter", "MeshRenderer"});
        gameObject.GetComponent<MeshFilter>()->SetSharedMesh(&mesh);
        return *gameObject.GetComponent<MeshRenderer>();
    }

    /// The nodes of all renderers in the scene.
    void Extract()
    {
        GetRendererUpdateManager().UpdateAll(GetRendererScene());
        CullResults cull;
        cull.parameters.sceneNodeLists = {GetRendererScene().GetStaticNodes(), GetRendererScene().GetDynamicNodes()};
        cull.AllocateVisibleLists();
        for (IndexList& list : cull.visibleLists.lists)
            for (; list.size < list.capacity; ++list.size)
                list.indices[list.size] = list.size;
        queue.Clear();
        ExtractRenderNodesFromCullResults(cull, 0, queue);
    }

    DrawRecorder device;
    CapturedLog log;
    RenderNodeQueue queue{kMemRenderer};
};

constexpr float kMiddle = 0.5F;
} // namespace

TEST_F(MeshRendererTest, DrawsWhatTheFilterNames)
{
    Mesh& mesh = MakeMesh();
    GameObject& gameObject = *CreateActiveGameObjectWithComponents("lamp", {"Transform", "MeshFilter"});
    auto& filter = *gameObject.GetComponent<MeshFilter>();
    filter.SetSharedMesh(&mesh);
    AddComponentByName(gameObject, "MeshRenderer");
    auto& renderer = *gameObject.GetComponent<MeshRenderer>();
    EXPECT_EQ(renderer.GetSharedMesh(), PPtr<Mesh>(&mesh));
    EXPECT_EQ(renderer.GetLocalAABB(), AABB(Vector3f(kMiddle, kMiddle, 0), Vector3f(kMiddle, kMiddle, 0)));

    const Vector3f positions[] = {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}};
    mesh.SetVertices(positions, 3);
    mesh.RecalculateBounds();
    EXPECT_EQ(renderer.GetWorldAABB().GetExtent(), Vector3f(2, 2, 0));
    const AABB own(Vector3f::kZero, Vector3f(9, 9, 9));
    renderer.SetLocalBounds(own);
    mesh.RecalculateBounds();
    EXPECT_EQ(renderer.GetLocalAABB(), own);
    renderer.ResetLocalBounds();
    EXPECT_EQ(renderer.GetLocalAABB().GetExtent(), Vector3f(2, 2, 0));

    // Its own mesh keeps the part that it draws.
    renderer.SetStaticBatchInfo(0, 1);
    Mesh* copy = filter.GetInstantiatedMesh();
    EXPECT_NE(copy, &mesh);
    EXPECT_EQ(filter.GetInstantiatedMesh(), copy);
    EXPECT_EQ(renderer.GetRendererData().staticBatchSubMeshCount, 1);
    filter.SetSharedMesh(&mesh);
    EXPECT_EQ(renderer.GetRendererData().staticBatchSubMeshCount, 0);

    Extract();
    ASSERT_EQ(queue.GetNodeCount(), 1u);
    EXPECT_EQ(queue.GetNode(0).meshID, mesh.GetMeshID());
    EXPECT_EQ(queue.GetNode(0).worldBounds.GetExtent(), Vector3f(2, 2, 0));
    DestroyObjectHighLevel(&mesh); // the node goes on with what it has
    EXPECT_EQ(static_cast<const DrawMeshData*>(queue.GetNode(0).drawData)->geometry->GetIndexCount(), 3u);
    EXPECT_EQ(renderer.GetLocalAABB(), AABB::kZero);
    Extract();
    EXPECT_EQ(queue.GetNodeCount(), 0u);

    DestroyObjectHighLevel(&filter);
    EXPECT_TRUE(renderer.GetSharedMesh().IsNull());
}

TEST_F(MeshRendererTest, DrawsItsPartOfAStaticBatch)
{
    Mesh& batch = MakeMesh(3);
    Mesh& extra = MakeMesh();
    MeshRenderer& renderer = Add("part", batch);
    renderer.SetAdditionalVertexStreams(&extra);
    renderer.SetMaterialCount(3);
    const struct
    {
        uint32_t first, count;
        float center, extent;
    } cases[] = {{1, 1, 10.5F, 0.5F}, {1, 2, 15.5F, 5.5F}, {2, 9, 20.5F, 0.5F}, {7, 1, 0, 0}}; // files may say anything
    for (const auto& [first, count, center, extent] : cases)
    {
        renderer.SetStaticBatchInfo(first, count);
        EXPECT_EQ(renderer.GetLocalAABB().GetCenter().x, center) << first;
        EXPECT_EQ(renderer.GetLocalAABB().GetExtent().x, extent) << first;
    }

    // It moves with the root of the batch, wherever that is.
    Transform& own = renderer.GetTransform();
    Transform& root = Add("root", batch).GetTransform();
    own.SetPosition(Vector3f(100, 0, 0));
    EXPECT_EQ(renderer.GetWorldMatrix(), Matrix4x4f::identity); // there is none
    root.SetPosition(Vector3f(5, 0, 0));
    renderer.SetStaticBatchRoot(&root);
    own.SetPosition(Vector3f(200, 0, 0));
    Extract();
    ASSERT_EQ(queue.GetNodeCount(), 2u);
    const RenderNode& part = queue.GetNode(queue.GetNode(0).rendererID == renderer.GetInstanceID() ? 0 : 1);
    EXPECT_EQ(part.worldMatrix.GetPosition(), Vector3f(5, 0, 0));
    EXPECT_EQ(static_cast<const DrawMeshData*>(part.drawData)->streamCount, 1);
    EXPECT_EQ(part.capabilities, uint32_t(RenderNode::kCanBeBatched));
    renderer.ClearStaticBatchInfo();
    Extract();
    uint32_t streams = 0;
    for (uint32_t i = 0; i < queue.GetNodeCount(); ++i)
        streams += static_cast<const DrawMeshData*>(queue.GetNode(i).drawData)->streamCount;
    EXPECT_EQ(streams, 3u);
    DestroyObjectHighLevel(&extra);
    Extract();
    EXPECT_EQ(queue.GetNodeCount(), 2u);
}

TEST_F(MeshRendererTest, EmptySlotsGetTheDefaultMaterial)
{
    SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
    Shader::LoadDefaultShaders(); // stand in, since this device runs no programs
    Shader& shader = *MakeObject<Shader>();
    ReadStored(shader, GameData::Shader({.name = "Standard", .passes = {{.name = "Main"}}}));
    shader.AwakeFromLoadThreaded();
    shader.AwakeFromLoad(kAwakeFromFile);
    GetShaderNameRegistry().AddShader(&shader, "Standard");
    Mesh& mesh = MakeMesh();
    for (int i = 0; i < 1000; ++i)
        Add("", mesh).SetMaterialCount(1);
    for (int frame = 0; frame < 2; ++frame) // made by the main thread, then found by jobs
    {
        Extract();
        const Material* material = Material::GetDefaultMaterialIfMade();
        ASSERT_TRUE(material && material->IsReadyForRendering() && queue.GetNodeCount() == 1000);
        for (uint32_t i = 0; i < 1000; ++i)
            EXPECT_EQ(queue.GetNode(i).materials[0].data, queue.GetNode(0).materials[0].data);
        EXPECT_TRUE(queue.GetNode(0).materials[0].data);
    }
    queue.Clear(); // neighbours have shared their references
    const SharedMaterialData* data = Material::GetDefaultMaterial()->AcquireSharedMaterialData();
    EXPECT_EQ(data->GetRefCount(), 2);
    data->Release();
    EXPECT_EQ(mesh.GetSharedMeshData().GetRefCount(), 1);
    SetManagerPtrInContext(kShaderNameRegistry, nullptr);
    Shader::ReleaseErrorRuntimeShader();
}

TEST_F(MeshRendererTest, ScriptsDrawMeshesWithoutIt)
{
    Mesh& mesh = MakeMesh(2);
    Matrix4x4f matrix;
    matrix.SetTRS(Vector3f(0, 7, 0), Quaternionf(0, 0, 0, 1), Vector3f(2, 2, 2));
    RenderParams params;
    params.motionVectorMode = kMotionVectorsObject;
    const MeshIntermediateRenderer plain(params, mesh, 5, matrix);
    EXPECT_EQ(plain.GetRendererData().staticBatchFirstSubMesh, 0);
    EXPECT_EQ(plain.GetRendererData().localBounds, mesh.GetLocalBounds());
    EXPECT_EQ(plain.GetRendererData().worldBounds, TransformAABB(mesh.GetLocalBounds(), matrix));
    EXPECT_EQ(plain.GetRendererData().flags.motionVectorMode, uint32_t(kMotionVectorsNoHistory));
    EXPECT_EQ(plain.GetRendererData().previousWorldMatrix, Matrix4x4f::identity);

    params.worldBounds = AABB(Vector3f(0, 7, 0), Vector3f(4, 4, 4));
    const MeshIntermediateRenderer bounded(params, mesh, 1, matrix, &matrix);
    EXPECT_EQ(bounded.GetRendererData().staticBatchFirstSubMesh, 1);
    EXPECT_EQ(bounded.GetRendererData().localBounds, AABB(Vector3f::kZero, Vector3f(2, 2, 2)));
    EXPECT_EQ(bounded.GetRendererData().flags.motionVectorMode, uint32_t(kMotionVectorsObject));

    matrix.SetTRS(Vector3f(0, 7, 0), Quaternionf(0, 0, 0, 1), Vector3f(2, 2, 0)); // a scale of two numbers
    const MeshIntermediateRenderer flat(params, mesh, 1, matrix);
    EXPECT_EQ(flat.GetRendererData().localBounds, AABB(Vector3f::kZero, Vector3f(2, 2, 4)));
}

TEST_F(MeshRendererTest, OthersTakeUpItsMeshesWhileAThreadDestroysIt)
{
    StartBatchDeleteThread(1);
    Mesh &mesh = MakeMesh(), &colors = MakeMesh();
    const auto add = [&]() -> MeshRenderer&
    {
        MeshRenderer& renderer = Add("renderer", mesh);
        renderer.SetAdditionalVertexStreams(&colors);
        return renderer;
    };
    for (int i = 0; i < 5000; ++i)
        DestroyObjectImmediate(&add().GetGameObject());
    add();
    StopBatchDeleteThread();
    DestroyObjectImmediate(&colors); // tells those that have it
}

TEST_F(MeshRendererTest, IsStored)
{
    GameData::StoredObject filter = GameData::AsComponent(GameData::MeshFilter());
    EXPECT_EQ(DescribeLayout(*MakeObject<MeshRenderer>()),
              DescribeLayout(GameData::AsComponent(GameData::MeshRenderer())));
    EXPECT_EQ(DescribeLayout(*MakeObject<MeshFilter>()), DescribeLayout(filter));

    FillWithDistinctValues(filter);
    filter["m_GameObject"] = GameData::ObjectRef();
    filter.fields.back().name = "m_LodMesh"; // in old files
    MeshFilter& loaded = *MakeObject<MeshFilter>();
    ReadStoredWithTypeTree(loaded, filter);
    EXPECT_FALSE(loaded.GetSharedMesh().IsNull());
}
