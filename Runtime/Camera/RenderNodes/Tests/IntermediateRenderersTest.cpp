/*
 * Checks how long intermediate renderers stay, in the scene and with a camera, and what procedural
 * ones draw. The device writes its calls down as text, so that a whole series of draws can be
 * compared with one string. The fixture sets the capabilities and the device before a test makes
 * any renderer.
 */
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/ProceduralIntermediateRenderers.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>
#include <limits>
#include <sstream>

namespace
{
/// Writes down the draws.
class ProceduralDevice final : public NullGfxDevice
{
public:
    ProceduralDevice() : NullGfxDevice(kMemGfxDevice) {}

    void DrawProcedural(GfxPrimitiveType, uint32_t vertexCount, uint32_t instanceCount) override
    {
        calls << vertexCount << " vertices, " << instanceCount << " times\n";
    }
    void DrawProceduralIndexedIndirect(GfxPrimitiveType, GfxBufferID indexBuffer, GfxBufferID arguments,
                                       uint32_t offset) override
    {
        calls << "indices " << indexBuffer << ", " << arguments << " at " << offset << "\n";
    }

    std::ostringstream calls;
};

struct IntermediateRenderersTest : testing::Test, ObjectSystem
{
    IntermediateRenderersTest()
    {
        // Starts from the defaults, so that what an earlier test has set doesn't matter.
        GetGraphicsCaps() = GraphicsCaps();
        GetGraphicsCaps().m_HasIndirectArgumentsBuffer = true;
        GetGraphicsCaps().m_ShaderCaps |= kShaderCapsInstancing;
        SetGfxDevice(&device);
    }
    // This runs before the members are destroyed, so the global pointer is gone before the device
    // is.
    ~IntermediateRenderersTest() override { SetGfxDevice(nullptr); }

    ProceduralDevice device;
    CapturedLog log;
    RenderParams params;
};
} // namespace

TEST_F(IntermediateRenderersTest, LastForAFrame)
{
    const auto add = [&](int32_t camera)
    { return AddIntermediateRenderer(new ProceduralIntermediateRenderer(params, {}), camera); };
    RendererScene& scene = GetRendererScene();
    params.layer = 40;
    params.shadowCastingMode = kShadowCastingTwoSided;
    params.worldBounds = AABB(Vector3f(1, 2, 3), Vector3f(4, 5, 6));
    // Camera 0 puts the renderer into the scene's own list, other numbers into a list of that
    // camera: hence one node in the scene, and two for camera 7.
    add(0);
    add(7);
    add(7);
    const SceneNodeList nodes = scene.GetIntermediateRenderers().GetNodes();
    ASSERT_EQ(nodes.count, 1u);
    // Layer 40 is beyond the 32 layers there are, and becomes 0.
    EXPECT_EQ(nodes.nodes[0].layer, 0u);
    EXPECT_EQ(nodes.nodes[0].shadowCastingMode, uint32_t(kShadowCastingTwoSided));
    EXPECT_EQ(nodes.bounds[0], params.worldBounds);

    scene.Lock();
    // A locked scene takes no new renderers, since somebody is reading its lists; the attempt is
    // logged.
    EXPECT_FALSE(add(0));
    EXPECT_NE(log.TakeText(), "");
    scene.Unlock();
    EXPECT_TRUE(add(0));
    {
        // The lock holds for camera 7 too: resizing its list to 0 leaves both renderers there.
        // After the lock, the resize to 1 takes effect.
        const RendererSceneLock lock(scene, 7);
        CameraDataMap::ResizeIntermediateRenderers(7, 0); // a script switches the camera off that is about to draw them
        EXPECT_EQ(CameraDataMap::FindIntermediateRenderers(7)->GetCount(), 2u);
    }
    CameraDataMap::ResizeIntermediateRenderers(7, 1);
    EXPECT_EQ(CameraDataMap::FindIntermediateRenderers(7)->GetCount(), 1u);
    CameraDataMap::EndRepeatableDraws();
    CameraDataMap::ClearRepeatableDraws(); // and the camera hasn't drawn
    EXPECT_EQ(CameraDataMap::FindIntermediateRenderers(7)->GetCount(), 0u);
    // An empty list is still found; only erasing the camera makes the search return null.
    CameraDataMap::EraseCamera(7);
    EXPECT_EQ(CameraDataMap::FindIntermediateRenderers(7), nullptr);
    scene.ClearIntermediateRenderers();
    EXPECT_EQ(scene.GetIntermediateRenderers().GetCount(), 0u);

    // One component that is not a number is enough for the whole box to be replaced by zero
    // bounds.
    params.worldBounds.m_Extent.y = std::numeric_limits<float>::quiet_NaN();
    const ProceduralIntermediateRenderer endless(params, {});
    EXPECT_EQ(endless.GetRendererData().worldBounds, AABB::kZero);
    EXPECT_NE(log.TakeText(), "");
}

TEST_F(IntermediateRenderersTest, DrawWithoutVertices)
{
    ShaderPropertySheet own(kMemRenderer);
    static const FastPropertyName s_Glow("_Glow");
    own.SetFloat(s_Glow, 1);
    params.properties = &own;
    ProceduralIntermediateRenderer direct(params, {kPrimitiveTriangles, kNoGfxBufferID, 30, 0, 4});
    ProceduralIndirectIntermediateRenderer indirect(params,
                                                    {kPrimitiveTriangles, GfxBufferID(3), GfxBufferID(5), 40, 2, 2});
    own.SetFloat(s_Glow, 2); // the script goes on with its sheet

    RenderNodeQueue queue(kMemRenderer);
    // Declared after the queue, so it ends first and can still hand its references over.
    RenderNodeMemory memory(queue);
    for (IntermediateRenderer* renderer : std::initializer_list<IntermediateRenderer*>{&direct, &indirect})
    {
        queue.AddRenderer(*renderer, memory, LightProbeContext());
        // Each renderer appends its node, so the newest is the last one.
        const uint32_t last = queue.GetNodeCount() - 1;
        queue.GetNode(last).draw(queue, {last, 0}, 0);
        uint32_t count;
        // Still 1: the renderers took a copy of the sheet when they were made, before the value
        // became 2.
        EXPECT_EQ(*static_cast<const float*>(queue.GetNode(last).properties->Find(s_Glow, kShaderPropFloat, count)), 1);
    }
    // The indirect node draws twice. The second set of arguments lies 20 bytes after the first,
    // the size of five 32-bit values: 40, then 60.
    EXPECT_EQ(device.calls.str(), "30 vertices, 4 times\nindices 3, 5 at 40\nindices 3, 5 at 60\n");
}
