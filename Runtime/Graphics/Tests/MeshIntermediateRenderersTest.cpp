#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <limits>
#include <memory>
#include <sstream>

namespace
{
/// A triangle.
Mesh& MakeMesh()
{
    Mesh& mesh = *Mesh::Create();
    const Vector3f positions[] = {{-1, -1, -1}, {1, 1, 1}, {1, -1, -1}};
    const uint16_t indices[] = {0, 1, 2};
    mesh.SetVertices(positions, 3);
    mesh.SetIndices(indices, 3, 0, kPrimitiveTriangles);
    return mesh;
}

/// Writes down draws, and the last numbers that shaders got.
class IndirectDrawDevice final : public NullGfxDevice
{
public:
    IndirectDrawDevice() : NullGfxDevice(kMemGfxDevice) {}

    void SetShaderPropertiesCopied(const ShaderPropertySheet& sheet) override
    {
        uint32_t count;
        if (const void* command = sheet.Find(FastPropertyName("quarn_BaseCommandID"), kShaderPropInt, count))
            calls << "command " << *static_cast<const int32_t*>(command) << " ";
    }
    void DrawBuffersIndirect(GfxBuffer*, uint8_t, GfxBuffer* const*, const uint32_t*, uint16_t, VertexDeclaration*,
                             GfxPrimitiveType, GfxBufferID arguments, uint32_t offset) override
    {
        calls << "from " << arguments << " at " << offset << "\n";
    }
    void DrawBuffersWithArgs(GfxBuffer*, uint8_t, GfxBuffer* const*, const uint32_t*, uint16_t,
                             const DrawBuffersRange* ranges, uint32_t, VertexDeclaration*) override
    {
        calls << ranges->indexCount << " indices, " << ranges->instanceCount << " times\n";
    }

    std::ostringstream calls;
};

struct MeshIntermediateRenderersTest : testing::Test, ObjectSystem
{
    MeshIntermediateRenderersTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        SetGfxDevice(&device);
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        SetManagerPtrInContext(kRenderSettings, MakeObject<RenderSettings>());
    }
    ~MeshIntermediateRenderersTest() override { SetGfxDevice(nullptr); }

    const RenderNode* AddNode(IntermediateRenderer& renderer)
    {
        const uint32_t index = queue.GetNodeCount();
        RenderNodeMemory memory(queue);
        queue.AddRenderer(renderer, memory, LightProbeContext());
        return queue.GetNodeCount() > index ? &queue.GetNode(index) : nullptr;
    }

    IndirectDrawDevice device;
    CapturedLog log;
    RenderNodeQueue queue{kMemRenderer};
    Mesh& mesh = MakeMesh();
    RenderParams params;
};
} // namespace

TEST_F(MeshIntermediateRenderersTest, DrawsWithWhatTheDeviceHasWritten)
{
    EXPECT_EQ(IndirectMeshIntermediateRenderer::Create(params, mesh, 0, kNoGfxBufferID, 0), nullptr);
    const std::unique_ptr<IntermediateRenderer> indirect(
        IndirectMeshIntermediateRenderer::Create(params, mesh, 5, GfxBufferID(7), 40, 2, 3));
    const std::unique_ptr<IntermediateRenderer> procedural(
        InstancedProceduralMeshIntermediateRenderer::Create(params, mesh, 0, 9));
    for (const auto* renderer : {&indirect, &procedural})
        AddNode(**renderer);
    const auto draw = [&]
    {
        for (uint32_t i = 0; i < queue.GetNodeCount(); ++i)
            queue.GetNode(i).draw(queue, {i, 0}, 1);
        return std::exchange(device.calls, {}).str();
    };
    EXPECT_EQ(draw(), "command 2 from 7 at 40\ncommand 3 from 7 at 60\ncommand 4 from 7 at 80\n3 indices, 9 times\n");
    GetGraphicsCaps().m_HasIndirectArgumentsBuffer = false;
    EXPECT_EQ(draw(), "3 indices, 9 times\n");
    EXPECT_EQ(log.TakeText(), "Indirect argument buffers are not supported.\n");

    // The nodes keep what they need.
    mesh.MainThreadCleanup();
    EXPECT_EQ(AddNode(*indirect), nullptr);
    EXPECT_EQ(draw(), "3 indices, 9 times\n");
}

TEST_F(MeshIntermediateRenderersTest, GathersThePropertiesOfInstances)
{
    struct Instance
    {
        float layer;
        Matrix4x4f place;
    } instances[2] = {{1, Matrix4x4f::identity}, {2, Matrix4x4f::identity}};
    instances[1].place.SetTranslate(Vector3f(10, 0, 0));
    const InstanceColumns columns = {instances, sizeof(Instance), offsetof(Instance, place), -1, 0, true};

    ShaderPropertySheet own(kMemRenderer);
    own.SetVector(FastPropertyName("quarn_SHAr"), Vector4f(5, 5, 5, 5));
    params.properties = &own;
    params.lightProbeUsage = kLightProbesBlend;
    EXPECT_EQ(InstancedMeshIntermediateRenderer::Create(params, mesh, 0, columns, 0), nullptr);
    const std::unique_ptr<InstancedMeshIntermediateRenderer> renderer(
        InstancedMeshIntermediateRenderer::Create(params, mesh, 0, columns, 2));
    EXPECT_EQ(renderer->GetRendererData().worldBounds, AABB(Vector3f(5, 0, 0), Vector3f(6, 1, 1)));
    const struct
    {
        const char* name;
        ShaderPropertyType type;
        uint32_t count;
    } expected[] = {{"quarn_ObjectToWorldArray", kShaderPropMatrix, 2},
                    {"quarn_RenderingLayer", kShaderPropFloat, 2},
                    {"quarn_SHAr", kShaderPropVector, 1},
                    {"quarn_SHC", kShaderPropVector, 2},
                    {"quarn_ProbesOcclusion", kShaderPropVector, 2}};
    for (const auto& [name, type, count] : expected)
    {
        uint32_t found = 0;
        renderer->GetCustomProperties()->Find(FastPropertyName(name), type, found);
        EXPECT_EQ(found, count) << name;
    }

    AddNode(*renderer);
    const RenderItem item = {0, 0};
    queue.GetNode(0).draw(queue, item, 1);
    queue.GetNode(0).drawBatch(queue, {&item, 1, false}, 1);
    EXPECT_EQ(device.calls.str(), ""); // without instancing
    queue.Clear();
    EXPECT_EQ(renderer->GetCustomProperties()->GetRefCount(), 1);
    EXPECT_EQ(own.GetRefCount(), 1);

    params.worldBounds = AABB(Vector3f(std::numeric_limits<float>::infinity(), 0, 0), Vector3f::kZero);
    const std::unique_ptr<IntermediateRenderer> endless(
        InstancedProceduralMeshIntermediateRenderer::Create(params, mesh, 0, 1));
    EXPECT_EQ(endless->GetRendererData().worldBounds, AABB::kZero);
    EXPECT_NE(log.TakeText(), "");
}

TEST_F(MeshIntermediateRenderersTest, PropertiesTellDrawsApart)
{
    const auto getHash = [&](float red)
    {
        ShaderPropertySheet own(kMemRenderer);
        own.SetVector(FastPropertyName("_Color"), Vector4f(red, 0, 0, 1));
        params.properties = &own;
        const std::unique_ptr<IntermediateRenderer> renderer(
            new MeshIntermediateRenderer(params, mesh, 0, Matrix4x4f::identity));
        return AddNode(*renderer)->GetPropertiesWithHashes(0).valueHash;
    };
    EXPECT_EQ(getHash(0.2F), getHash(0.2F));
    EXPECT_NE(getHash(0.2F), getHash(0.8F));
}
