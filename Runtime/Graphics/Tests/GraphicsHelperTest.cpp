#include "Runtime/Graphics/GraphicsHelper.h"

#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/TriangleStrips.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>

namespace
{
/// Has a target of 8 by 4 pixels, and writes down where it is cleared.
class ClearRecorder final : public TextureRecorder
{
public:
    uint32_t GetCurrentTargetWidth() override { return 8; }
    uint32_t GetCurrentTargetHeight() override { return 4; }
    RectInt GetViewport() override { return viewport; }
    void SetScissorRect(const RectInt& rect) override
    {
        scissor = rect;
        hasScissor = true;
    }
    void DisableScissor() override { hasScissor = false; }
    bool IsScissorEnabled() override { return hasScissor; }
    RectInt GetScissorRect() override { return scissor; }
    void Clear(uint32_t, const ColorRGBAf&, float, uint32_t) override
    {
        cleared = hasScissor ? scissor : RectInt(0, 0, 8, 4);
    }

    RectInt viewport, scissor, cleared;
    bool hasScissor = false;
};
} // namespace

TEST(GraphicsHelperTest, ClearsOnlyTheViewport)
{
    ClearRecorder device;
    device.viewport = {0, 0, 8, 4};
    GraphicsHelper::Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
    EXPECT_EQ(device.cleared, device.viewport);
    for (const bool hadScissor : {false, true})
    {
        SCOPED_TRACE(hadScissor);
        device.viewport = {0, 0, 4, 4};
        device.scissor = {1, 1, 1, 1};
        device.hasScissor = hadScissor;
        GraphicsHelper::Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
        EXPECT_EQ(device.cleared, device.viewport);
        EXPECT_EQ(device.hasScissor, hadScissor);
        EXPECT_TRUE(!hadScissor || device.scissor == RectInt(1, 1, 1, 1));
    }
}

TEST(GraphicsHelperTest, NothingIsLoadedFromPassingSurfaces)
{
    ObjectSystem logsOnce;
    CapturedLog log;
    GetGraphicsCaps() = GraphicsCaps();
    RenderSurfaceBase color = {};
    color.isColor = true;
    color.flags = kSurfaceCreateMemoryless;
    color.samples = 4;
    const struct
    {
        bool hasMemorylessMSAA;
        GfxStoreAction asked, given;
        const char* log;
    } cases[] = {{false, kGfxStore, kGfxStoreDontCare,
                  "Ignoring color surface load action as it is memoryless\n"
                  "Ignoring color surface store action as it is memoryless\n"},
                 {false, kGfxStore, kGfxStoreDontCare, ""},
                 {true, kGfxStore, kGfxStoreResolve, ""},
                 {true, kGfxStoreAndResolve, kGfxStoreResolve,
                  "Ignoring MSAA color surface store action as it is memoryless\n"}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        GetGraphicsCaps().m_HasMemorylessMSAA = test.hasMemorylessMSAA;
        RenderTargetSetup setup;
        setup.colorCount = 1;
        setup.color[0] = &color;
        setup.colorStoreActions[0] = test.asked;
        ResolveMemorylessActions(setup);
        EXPECT_EQ(setup.colorLoadActions[0], kGfxLoadDontCare);
        EXPECT_EQ(setup.colorStoreActions[0], test.given);
        EXPECT_EQ(log.TakeText(), test.log);
    }
    GetGraphicsCaps() = GraphicsCaps();
}

TEST(TriangleStripsTest, AllTrianglesHaveOneWinding)
{
    const uint16_t strip[] = {0, 1, 2, 2, 3, 4};
    dynamic_array<uint32_t> triangles = {9};
    StripToTriangleList(strip, std::size(strip), triangles);
    EXPECT_EQ(triangles, dynamic_array<uint32_t>({9, 0, 1, 2, 3, 2, 4}));
    EXPECT_EQ(CountTrianglesInStrip(strip, 2), 0);
}
