/*
 * Checks what the graphics layer does before a real device has to act: matrices, render passes on
 * plain targets, shared buffers, upload sizes, vertex layouts and tables of numbers. Most tests
 * with the fixture drive m_Device, which writes its calls down as text, and compare that text and
 * the captured log with what is expected. Taking either text empties it, so a check covers what
 * happened since the one before. The fixture resets the global caps and installs its device as
 * both the current and the real one, and takes it out again at the end. The tests without the
 * fixture bring small devices of their own or need none.
 */
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/GpuSkinning.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NativeResourceVersions.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/GfxDevice/TextureUpload.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <sstream>
#include <string>
#include <unordered_set>

namespace
{
/// Writes down what reaches a real device.
class RecordingDevice final : public NullGfxDevice
{
public:
    RecordingDevice() : NullGfxDevice(kMemGfxDevice) {}

    std::string TakeCalls() { return std::exchange(m_Calls, std::ostringstream()).str(); }
    // Gives the tests the matrix in the device's own convention, which the getters of GfxDevice do
    // not show.
    const Matrix4x4f& GetViewProjection() { return m_BuiltinParams.matrices[kShaderMatMatrixVP]; }

    void Clear(uint32_t flags, const ColorRGBAf& color, float depth, uint32_t) override
    {
        m_Calls << "Clear " << flags << " " << color.r << " " << depth << "\n";
    }
    void ClearImpl(uint32_t flags, uint32_t count, const ColorRGBAf* colors, uint32_t mask, float, uint32_t) override
    {
        // Needs at least one color. The last one tells whether the colors are in the order of the
        // targets.
        m_Calls << "ClearImpl " << flags << " mask " << mask << " last " << colors[count - 1].r << "\n";
    }
    void SetPerRendererParams(uint32_t a, uint32_t b, uint32_t c) override
    {
        m_Calls << "Late latch " << a << " " << b << " " << c << "\n";
    }
    void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) override
    {
        NullGfxDevice::UpdateBuffer(buffer, data, flags);
        const size_t count = buffer->GetDesc().size / buffer->GetDesc().stride;
        const auto getIndex = [&](size_t i)
        {
            // The stride of the buffer decides how the data is read, since the same call brings
            // indices of 16 and of 32 bits.
            return buffer->GetDesc().stride == 2 ? static_cast<const uint16_t*>(data)[i]
                                                 : static_cast<const uint32_t*>(data)[i];
        };
        // The number and the last two indices are enough to tell whether the pattern was carried
        // through to the end.
        m_Calls << count << " indices, the last " << getIndex(count - 2) << " " << getIndex(count - 1) << "\n";
    }
    void ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override
    {
        m_Calls << "Resolve " << source->textureID << " to " << destination->textureID << "\n";
    }
    void ScaleRenderSurface(RenderSurfaceBase* surface, float x, float y) override
    {
        m_Calls << "Scale " << surface->textureID << " " << x << " " << y << "\n";
    }

protected:
    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override
    {
        // The base class goes first, so its own state is kept up to date while the call is written
        // down.
        NullGfxDevice::SetRenderTargetsImpl(setup);
        m_Calls << "Targets";
        for (uint32_t i = 0; i < setup.colorCount; ++i)
            m_Calls << " " << setup.color[i]->textureID;
        m_Calls << " depth " << (setup.depth ? setup.depth->textureID : kNoTextureID) << "\n";
    }

private:
    std::ostringstream m_Calls;
};

class GfxDeviceTest : public testing::Test
{
protected:
    static void SetUpTestSuite() { InitializeCleanupRecord::InitializeAll(); } // names of shader properties

    GfxDeviceTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        GetGraphicsCaps().m_MaxRenderTargets = 8;
        SetGfxDevice(&m_Device);
        SetRealGfxDevice(&m_Device);
    }
    ~GfxDeviceTest() override
    {
        // The surfaces go while their device is still installed.
        for (RenderSurfaceHandle& surface : m_Surfaces)
            m_Device.DestroyRenderSurface(surface);
        SetGfxDevice(nullptr);
        SetRealGfxDevice(nullptr);
    }

    RenderSurfaceHandle MakeSurface(bool isColor, int samples = 1, uint32_t flags = 0, int size = 64)
    {
        RenderSurfaceDesc desc;
        // Surfaces are numbered from 1 in the order they are made, and the recorded calls name
        // them by these numbers.
        desc.textureID = TextureID(m_Surfaces.size() + 1);
        desc.width = desc.height = size;
        desc.samples = samples;
        desc.flags = flags;
        m_Surfaces.push_back(isColor ? m_Device.CreateRenderColorSurface(desc, nullptr)
                                     : m_Device.CreateRenderDepthSurface(desc, nullptr));
        return m_Surfaces.back();
    }

    RecordingDevice m_Device;
    CapturedLog m_Log;
    std::vector<RenderSurfaceHandle> m_Surfaces;
};
} // namespace

TEST_F(GfxDeviceTest, KeepsTransformsInTheDevicesConvention)
{
    Matrix4x4f view, projection, world;
    // World z 4 is at distance 1, on the near plane, and z -6 at distance 11, on the far plane.
    // With 90 degrees the upper edge at distance 1 is at y 1.
    view.SetTranslate(Vector3f(0, 0, -5));
    projection.SetPerspective(90, 1, 1, 11);
    world.SetScale(Vector3f(2, 2, 2));
    m_Device.SetProjectionMatrix(projection);
    m_Device.SetViewMatrix(view);
    m_Device.SetWorldMatrix(world);
    // The getter gives back what was set, although the device itself uses a converted matrix.
    EXPECT_EQ(m_Device.GetProjectionMatrix(), projection);
    EXPECT_EQ(m_Device.GetWorldViewMatrix(), view * world);

    const auto project = [&](float y, float z)
    {
        Vector3f p;
        m_Device.GetViewProjection().PerspectiveMultiplyPoint3(Vector3f(0, y, z), p);
        return p;
    };
    // The device's depth runs from 0 at the near plane to 1 at the far plane.
    EXPECT_NEAR(project(0, 4).z, 0, 1e-5F);
    EXPECT_NEAR(project(0, -6).z, 1, 1e-5F);
    EXPECT_NEAR(project(1, 4).y, 1, 1e-5F);
    static_cast<GfxDevice&>(m_Device).GfxDevice::SetInvertProjectionMatrix(true);
    // A second call with the same value changes nothing and says so by returning false.
    EXPECT_FALSE(m_Device.GfxDevice::SetInvertProjectionMatrix(true));
    EXPECT_NEAR(project(1, 4).y, -1, 1e-5F);
    EXPECT_EQ(m_Device.GetProjectionMatrix(), projection);

    GetGraphicsCaps().m_UsesReversedZBuffer = true;
    // The projection is handed over again after the change of the caps, and the product is updated
    // before it is read.
    m_Device.SetProjectionMatrix(projection);
    m_Device.UpdateViewProjectionMatrix();
    EXPECT_NEAR(project(0, 4).z, 1, 1e-5F);
    EXPECT_NEAR(project(1, 4).y, -1, 1e-5F); // still upside down
}

TEST_F(GfxDeviceTest, TellsTheDisplayOfRenderersThatItMoves)
{
    struct Display final : XRRenderInterface
    {
        bool IsLateLatchingEnabled() const override { return isEnabled; }
        // The added 10 and 20 make each argument recognizable: index 3 has to arrive as 3 13 23.
        uint32_t GetLateLatchKind(uint32_t index) const override { return index + 10; }
        uint32_t GetLateLatchSlot(uint32_t index) const override { return index + 20; }
        bool isEnabled = true;
    } display;
    SetXRRenderInterface(&display);
    RendererData renderer;
    // Of the four calls just the second is reported. The first has a renderer without an index,
    // the third has no renderer, and for the fourth the display has switched late latching off.
    m_Device.SetWorldMatrixAndType(renderer.worldMatrix, 0, &renderer);
    renderer.lateLatchIndex = 3;
    m_Device.SetWorldMatrixAndType(renderer.worldMatrix, 0, &renderer);
    m_Device.SetWorldMatrixAndType(renderer.worldMatrix, 0, nullptr);
    display.isEnabled = false;
    m_Device.SetWorldMatrixAndType(renderer.worldMatrix, 0, &renderer);
    // The display is a local object, so the global pointer has to be cleared before it goes.
    SetXRRenderInterface(nullptr);
    EXPECT_EQ(m_Device.TakeCalls(), "Late latch 3 13 23\n");
}

TEST_F(GfxDeviceTest, DrawsRenderPassesWithPlainTargets)
{
    const auto color = [](float red) { return ColorRGBAf(red, 0, 0, 0); };
    RenderPassSetup pass;
    // The multisampled surface is number 1 and its resolve target number 2. The list below then
    // makes 3, 4 and 5, in that order.
    const RenderSurfaceHandle resolved = MakeSurface(true, 4);
    resolved->resolveSurface = MakeSurface(true);
    pass.attachments = {{resolved, kGfxLoadClear, kGfxStoreResolve, {color(0.1F)}},
                        {MakeSurface(true, 4), kGfxLoadClear, kGfxStore, {color(0.2F)}},
                        {MakeSurface(true, 4), kGfxLoad, kGfxStoreAndResolve, {color(0.3F)}},
                        {MakeSurface(false, 4), kGfxLoadClear, kGfxStoreDontCare, {}}};
    pass.attachments[3].clearDepthStencil = {0.5F, 0};
    pass.depthAttachment = 3;
    pass.subPasses.resize(3);
    // The first subpass uses attachment 0 and the depth, the second 2 and 1 with 0 as its input,
    // the third 0 and 1. Attachment 1 is thus first used in the second subpass and is cleared
    // there.
    pass.subPasses[0].colors = {0};
    pass.subPasses[1].colors = {2, 1};
    pass.subPasses[1].inputs = {0};
    pass.subPasses[2].colors = {0, 1};

    struct InputTexture : Texture
    {
        // The using declaration makes the inherited RegisterTextureID callable from the test.
        InputTexture() : Texture(kMemTexture, kCreateObjectDefault) {}
        using Texture::RegisterTextureID;
    } input;
    input.RegisterTextureID();
    // The surface takes over the number of a registered texture, so the calls below show that
    // number in place of 1.
    resolved->textureID = input.GetTextureID();
    // Reads which texture shaders would get as their first input. No binding counts as no texture.
    const auto getInput = []
    {
        uint32_t count;
        const void* binding =
            GetGlobalShaderProperties().sheet.Find(FastPropertyName("_QuarnFBInput0"), kShaderPropTexture, count);
        return binding ? static_cast<const TexturePropertyBinding*>(binding)->textureID : kNoTextureID;
    };

    m_Device.BeginRenderPass(pass);
    // The first subpass has no inputs, so nothing may be bound yet.
    EXPECT_EQ(getInput(), kNoTextureID);
    m_Device.NextSubPass();
    EXPECT_EQ(getInput(), resolved->textureID);
    m_Device.NextSubPass();
    EXPECT_EQ(m_Log.TakeText(), "");
    input.MainThreadCleanup();
    // One step and one end too many. Both are logged and reach no target.
    m_Device.NextSubPass();
    m_Device.EndRenderPass();
    m_Device.EndRenderPass();
    const std::string number = std::to_string(resolved->textureID);
    // Subpass 0 clears everything it uses in one call. Subpass 1 clears just attachment 1, which
    // is its second target, hence mask 2, and leaves the depth as it is. Subpass 2 finds its
    // targets already cleared and clears nothing. At the end attachment 0 is resolved to surface
    // 2.
    EXPECT_EQ(m_Device.TakeCalls(), "Targets " + number +
                                        " depth 5\n"
                                        "Clear 7 0.1 0.5\n"
                                        "Targets 4 3 depth 5\n"
                                        "ClearImpl 1 mask 2 last 0.2\n"
                                        "Targets " +
                                        number +
                                        " 3 depth 5\n"
                                        "Resolve " +
                                        number + " to 2\n");
    // Attachment 2 asks to be resolved but has no resolve surface, which gives an error and no
    // call.
    EXPECT_EQ(m_Log.TakeText(), "NextSubPass: Already at the last subpass\n"
                                "Error: Attempting to resolve render surface with no resolve target specified.\n"
                                "EndRenderPass: Not inside a renderpass\n");
}

TEST_F(GfxDeviceTest, RefusesWrongTargetsAndPasses)
{
    RenderTargetSetup targets;
    targets.colorCount = 1;
    targets.color[0] = MakeSurface(false);
    m_Device.SetRenderTargets(targets);
    EXPECT_EQ(m_Log.TakeText(), "SetRenderTargets: Cannot set a depth surface as a color render target\n");

    const RenderSurfaceHandle color = MakeSurface(true), depth = MakeSurface(false);
    // Starts from a pass that is accepted and applies one change, so a message can come only from
    // that change. A pass that did begin is ended again, so that the next try starts outside of
    // any pass.
    const auto tryPass = [&](auto change)
    {
        RenderPassSetup pass;
        pass.attachments.resize(2);
        pass.attachments[0].surface = color;
        pass.attachments[1].surface = depth;
        pass.depthAttachment = 1;
        pass.subPasses.resize(1);
        pass.subPasses[0].colors = {0};
        change(pass);
        m_Device.BeginRenderPass(pass);
        if (m_Device.IsInsideRenderPass())
            m_Device.EndRenderPass();
        return m_Log.TakeText();
    };
    // Eight subpasses are the limit, and the added ones may be without attachments.
    EXPECT_EQ(tryPass([](RenderPassSetup& pass) { pass.subPasses.resize(8); }), "");
    EXPECT_EQ(tryPass([](RenderPassSetup& pass) { pass.subPasses.resize(9); }),
              "BeginRenderPass: The render pass exceeds(9) the limit of allowed subpasses(8).\n");
    EXPECT_EQ(tryPass([&](RenderPassSetup& pass) { pass.attachments[1].surface = color; }),
              "BeginRenderPass: The RenderBuffer of attachment 1 is already used by attachment 0.\n");
    // The surface of 32 pixels is made inside the change, since the others all have the default
    // size of 64.
    EXPECT_EQ(tryPass([&](RenderPassSetup& pass) { pass.attachments[1].surface = MakeSurface(false, 1, 0, 32); }),
              "BeginRenderPass: Attachment resolutions must match: (64x64) vs (32x32) in attachment 1\n");
    EXPECT_EQ(
        tryPass([](RenderPassSetup& pass) { pass.subPasses[0].colors = {1}; }),
        "BeginRenderPass: Cannot use attachment index 1 as color attachment 0 of subpass 0 because it is the depth "
        "attachment.\n");
    EXPECT_EQ(
        tryPass([](RenderPassSetup& pass) { pass.subPasses[0].inputs = {1}; }),
        "BeginRenderPass: Attachment index 1 cannot be used as input attachment 0 of subpass 0 because it is already "
        "used as depth attachment that is not read-only.\n");
    EXPECT_EQ(tryPass(
                  [](RenderPassSetup& pass)
                  {
                      // The depth attachment may be read as an input while it is bound, provided
                      // that both depth and stencil are read-only.
                      pass.subPasses[0].inputs = {1};
                      pass.subPasses[0].isDepthReadOnly = pass.subPasses[0].isStencilReadOnly = true;
                  }),
              "");
}

TEST_F(GfxDeviceTest, ScalesSurfacesForDynamicResolution)
{
    GetGraphicsCaps().m_HasDynamicResolution = true;
    ScalableBufferManager& manager = GetScalableBufferManager();
    MakeSurface(true, 1, kSurfaceCreateDynamicallyScaled);
    // Not marked as scalable, so number 2 must not show up in the calls.
    MakeSurface(true);
    // Three calls lead to a single scaling of surface 1, by 0.5 and 1. A height of 2 does not
    // reach the device, and NaN leaves the factors as they are.
    manager.ResizeBuffers(0.5F, 2.0F);
    manager.ResizeBuffers(0.5F, 1.0F);
    manager.ResizeBuffers(std::numeric_limits<float>::quiet_NaN(), 1);
    // Made while the factors are in force, so it is scaled right away.
    MakeSurface(true, 1, kSurfaceCreateDynamicallyScaled);
    EXPECT_EQ(m_Device.TakeCalls(), "Scale 1 0.5 1\nScale 3 0.5 1\n");
    // A height of 0 is raised to a tiny positive factor.
    manager.ResizeBuffers(1, 0);
    EXPECT_EQ(manager.GetHeightScaleFactor(), 0.000001F);
    // The manager is global, so the factors are put back for other tests.
    manager.ResizeBuffers(1, 1);
}

TEST_F(GfxDeviceTest, SharesIndicesOfQuads)
{
    // Even for one quad the buffer is made for 16384, the most that 16 bits can address: 16384 * 4
    // = 65536 vertices, with 65535 as the last. It has 16384 * 6 = 98304 indices.
    GfxBuffer* small = m_Device.GetProceduralQuadIndexBuffer(1);
    EXPECT_EQ(m_Device.GetProceduralQuadIndexBuffer(16384), small);
    m_Device.GetProceduralQuadIndexBuffer(20000);
    GfxBuffer* large = m_Device.GetProceduralQuadIndexBuffer(30000);
    // A larger buffer serves smaller requests, so 25000 quads bring no third upload of 32-bit
    // indices.
    EXPECT_EQ(m_Device.GetProceduralQuadIndexBuffer(25000), large);
    EXPECT_EQ(m_Device.TakeCalls(), "98304 indices, the last 65534 65535\n"
                                    "120000 indices, the last 79998 79999\n"
                                    "180000 indices, the last 119998 119999\n");
    GetGraphicsCaps().m_Has32BitIndexBuffer = false;
    // 16385 quads need vertex 65539, which does not fit into 16 bits, and without larger indices
    // there is no buffer.
    EXPECT_EQ(m_Device.GetProceduralQuadIndexBuffer(16385), nullptr);
    m_Device.ReleaseSharedResources();
    // The device holds no buffer any more, which includes those that larger ones replaced.
    EXPECT_EQ(m_Device.GetBufferCount(), 0u);
}

TEST_F(GfxDeviceTest, LeavesOutLevelsThatNobodyWants)
{
    GraphicsCaps& caps = GetGraphicsCaps();
    caps.m_MaxTextureSize = 1024;
    // The limit is the number of levels to leave out. In the second and third case it asks for 2
    // and 3, but just one goes, and the shorter side ends at 8. In the fourth, 4096 has to be
    // halved twice to reach the maximum of 1024, however narrow the texture is. The last one would
    // need that too, but level 1 is its last.
    const struct
    {
        int limit, mipCount, width, height, first;
    } cases[] = {{0, 5, 64, 64, 0}, {2, 10, 16, 256, 1}, {3, 5, 16, 16, 1}, {0, 13, 4096, 2, 2}, {0, 2, 4096, 4096, 1}};
    for (const auto& [limit, mipCount, width, height, first] : cases)
        EXPECT_EQ(CalculateFirstUploadMip(limit, mipCount, width, height), first) << width;

    TextureUploadSizes sizes;
    // Level 0 with 64 * 32 pixels of 4 bytes is skipped. The levels 1 and 2, with 32 * 16 and 16 *
    // 8 pixels, are uploaded, 2560 bytes together.
    EXPECT_TRUE(CalculateTextureUploadLevels(kTexDim2D, kFormatRGBA8_UNorm, 1, 3, 64, 32, sizes));
    EXPECT_EQ(sizes.width, 32);
    EXPECT_EQ(sizes.skippedSize, 64u * 32 * 4);
    EXPECT_EQ(sizes.uploadSize, (32u * 16 + 16 * 8) * 4);
    // A first level that is wider than the maximum texture size is refused.
    EXPECT_FALSE(CalculateTextureUploadLevels(kTexDim2D, kFormatRGBA8_UNorm, 0, 1, 2048, 8, sizes));

    // The field from bit 9 drops from 4 to 3, in line with the highest level of 8, which is 2 to
    // the power of 3. The 3 in the lowest bits is cleared, and the 8 stays.
    uint16_t flags = 4 << 9 | 8 | 3;
    caps.m_HasAnisoFiltering = true;
    caps.m_MaxAnisoLevel = 8;
    SanitizeSamplerFlags(flags);
    EXPECT_EQ(flags, 3 << 9 | 8);
}

TEST(VertexFormatTest, SharesDeclarationsBetweenPassesThatMissSimilarThings)
{
    struct Device : NullGfxDevice
    {
        Device() : NullGfxDevice(kMemGfxDevice) {}
        VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) override
        {
            layouts.push_back(layout);
            // The declaration is a running number and must not be dereferenced. A number that
            // comes back later means that the device was not asked again.
            return reinterpret_cast<VertexDeclaration*>(layouts.size());
        }
        std::vector<VertexChannelLayout> layouts;
    } device;
    constexpr uint32_t kPosition = 1 << kChannelPosition;
    constexpr uint32_t kColor = 1 << kChannelColor;
    constexpr uint32_t kNormal = 1 << kChannelNormal;
    const auto texCoord = [](uint32_t index) { return 1U << (kChannelTexCoord0 + index); };
    VertexChannelLayout layout;
    // The mesh has two streams, 0 and 1, so the first free one is 2.
    layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    layout.channels[kChannelTexCoord0 + 1] = {1, 4, kVertexFloat16, 2};
    // Equal layouts have to give the same object, since the declarations made so far are kept with
    // it.
    const VertexFormat* format = GetMeshVertexFormatManager().GetVertexFormat(layout);
    EXPECT_EQ(GetMeshVertexFormatManager().GetVertexFormat(layout), format);
    // Color and normal are both absent from the mesh and share declaration 2. Absent texture
    // coordinates share declaration 3, and a blend weight needs the fourth. Asking for the
    // position alone again finds the first.
    const struct
    {
        uint32_t channels;
        bool usesDefaultStream;
        size_t declaration;
    } cases[] = {{kPosition, false, 1},
                 {kPosition | kColor, true, 2},
                 {kPosition | kNormal, true, 2},
                 {kPosition | texCoord(1) | texCoord(2), true, 3}, // for the passes that read the first, too
                 {kPosition | texCoord(3), true, 3},
                 {kPosition | 1 << kChannelBlendWeight, true, 4},
                 {kPosition, false, 1}};
    for (const auto& [channels, usesDefaultStream, declaration] : cases)
    {
        bool uses;
        EXPECT_EQ(size_t(format->GetVertexDeclaration(device, channels, uses)), declaration) << channels;
        EXPECT_EQ(uses, usesDefaultStream) << channels;
    }
    // Defaults are read from stream 2, right behind the streams of the mesh.
    EXPECT_EQ(device.layouts[1].channels[kChannelColor], (ChannelInfo{2, 4, kVertexUNorm8, 4}));
    EXPECT_EQ(device.layouts[2].channels[kChannelTexCoord0], (ChannelInfo{2, 0, kVertexUNorm8, 4}));
    // Texture coordinates behind those of the mesh repeat its last ones, here those of channel 1.
    // An absent first channel gets a default instead.
    EXPECT_EQ(device.layouts[2].channels[kChannelTexCoord0 + 3], layout.channels[kChannelTexCoord0 + 1]);

    // Other meshes add their streams. Those behind the eighth are left out.
    VertexChannelLayout other;
    // The highest stream is 3, so this layout takes up four streams, including those it does not
    // use.
    other.channels[kChannelTexCoord0 + 1] = {3, 0, kVertexFloat, 4};
    other.channels[kChannelColor] = {2, 0, kVertexUNorm8, 4};
    const VertexFormat* additional = GetMeshVertexFormatManager().GetVertexFormat(other);
    bool uses;
    // The same addition is passed twice. The first takes the streams 2 to 5 and the second 6 to 9,
    // where its color and coordinates would be in 8 and 9, behind the eighth stream. Those of the
    // first therefore remain.
    format->GetVertexDeclaration(device, kPosition | kNormal | kColor | texCoord(1), uses, additional, additional);
    EXPECT_TRUE(uses);
    const VertexChannelLayout& read = device.layouts.back();
    EXPECT_EQ(read.channels[kChannelPosition], layout.channels[kChannelPosition]);
    EXPECT_EQ(read.channels[kChannelColor].stream, 2 + 2);
    // The addition wins over the mesh, which has the same channel in stream 1.
    EXPECT_EQ(read.channels[kChannelTexCoord0 + 1].stream, 2 + 3);
    // The default stream comes behind both additions, in stream 10, even though the second one
    // contributed nothing.
    EXPECT_EQ(read.channels[kChannelNormal].stream, 2 + 4 + 4);
}

TEST(VertexFormatTest, GivesSpritesFloatNormals)
{
    struct Device : NullGfxDevice
    {
        Device() : NullGfxDevice(kMemGfxDevice) {}
        VertexDeclaration* GetVertexDeclarationForLayout(const VertexChannelLayout& layout) override
        {
            read = layout;
            return nullptr;
        }
        // One is added so that buffer 0 is not mistaken for a null pointer.
        GfxBuffer* GetDefaultVertexBuffer(uint32_t index) override { return reinterpret_cast<GfxBuffer*>(index + 1); }
        VertexChannelLayout read;
    } device;
    VertexChannelLayout layout;
    layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    constexpr uint32_t kRead = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelColor | 1 << kChannelTangent;
    CreateVertexDeclarationWithDefaults(layout, device, kRead, 1, true);
    // Normal and tangent share a stream of floats, the tangent 12 bytes in, behind the three
    // floats of the normal. The color still comes from the usual defaults, one stream further.
    EXPECT_EQ(device.read.channels[kChannelNormal], (ChannelInfo{1, 0, kVertexFloat, 3}));
    EXPECT_EQ(device.read.channels[kChannelTangent], (ChannelInfo{1, 12, kVertexFloat, 4}));
    EXPECT_EQ(device.read.channels[kChannelColor], (ChannelInfo{2, 4, kVertexUNorm8, 4}));
    GfxBuffer* streams[3] = {};
    // The buffers have to be bound in the order that the declaration expects. One stream is in
    // use, so two are added, buffer 1 in stream 1 and buffer 0 in stream 2, and the new count is
    // 3.
    EXPECT_EQ(AddDefaultVertexStreamsForChannels(device, streams, 1, kRead, 1 << kChannelPosition, true), 3u);
    EXPECT_EQ(size_t(streams[1]), 2u);
    EXPECT_EQ(size_t(streams[2]), 1u);
}

TEST(GpuSkinningTest, ChoosesKernels)
{
    // A kernel of -1 means that there is none. That holds for three bones, for mask 6, which lacks
    // the lowest bit, and for mask 9, which has bit 3. The kernel for blend shapes does not depend
    // on the bones, so it exists for three bones too.
    const struct
    {
        uint32_t bones, channels;
        int32_t skinning, blendShapes;
    } cases[] = {{1, 1, 4, 0},  {2, 3, 9, 1},   {4, 7, 15, 2}, {255, 5, 2, 0},
                 {3, 1, -1, 0}, {4, 9, -1, -1}, {4, 6, -1, -1}};
    for (const auto& [bones, channels, skinning, blendShapes] : cases)
    {
        EXPECT_EQ(GetSkinningKernel(bones, channels), skinning) << bones;
        EXPECT_EQ(GetBlendShapeKernel(channels), blendShapes) << channels;
    }
}

TEST(ResourceIDTableTest, KeepsAnEntryForEachNumber)
{
    CapturedLog log;
    ResourceIDTable table;
    // Number 0 stands for no resource: setting it is ignored without a message, and reading it
    // gives 0.
    table.SetResource(0, 5);
    table.SetResource(kMaxGfxResourceID, 6);
    table.SetResource(kMaxGfxResourceID + 1, 7);
    EXPECT_EQ(log.TakeText(), "Resource ID out of range in SetResource: 1048576 (max is 1048575)\n");
    EXPECT_EQ(table.GetResource(0), 0u);
    // Numbers that were not set give 0, even between others that were.
    EXPECT_EQ(table.GetResource(77), 0u);
    EXPECT_EQ(table.GetResource(kMaxGfxResourceID), 6u);
    table.Clear();
    EXPECT_EQ(table.GetResource(kMaxGfxResourceID), 0u);
}

TEST(TextureIDTest, NumbersOfTexturesThatHaveGoneAreNotGivenAgain)
{
    // Freeing no texture is allowed and leaves no mark.
    FreeTextureID(kNoTextureID);
    EXPECT_FALSE(IsFreedTextureID(kNoTextureID));
    // Stays in use during the whole loop, to show that the many others do not disturb its state.
    const TextureID neighbour = CreateTextureID();
    std::unordered_set<uint32_t> seen = {neighbour};
    uint32_t lastPlace = 0;
    for (int i = 0; i < 1'000'000; ++i) // hours of a game that makes one in each frame
    {
        const TextureID texture = CreateTextureID();
        ASSERT_TRUE(seen.insert(texture).second) << i;
        ASSERT_FALSE(IsFreedTextureID(texture));
        // The place in the tables is used again although the number is not. This keeps the tables
        // small while old numbers remain recognizable as freed.
        lastPlace = std::max(lastPlace, GetResourcePlace(texture));
        FreeTextureID(texture);
        ASSERT_TRUE(IsFreedTextureID(texture));
    }
    EXPECT_GE(*std::ranges::min_element(seen), 11U) << "the first ones are the devices'";
    EXPECT_LT(lastPlace, 10'000U) << "the devices' tables stay small";
    EXPECT_FALSE(IsFreedTextureID(neighbour));
    FreeTextureID(neighbour);
}

TEST(NativeResourceVersionsTest, KeepsWhatFramesInFlightShow)
{
    NativeResourceVersion versions[4];
    dynamic_array<NativeResourceVersion*> stale(kMemTempAlloc);
    const auto collect = [&](uint64_t completedFrame)
    {
        // The list is emptied first, so that the result covers this call alone.
        stale.clear();
        CollectStaleNativeVersions(completedFrame, stale);
        std::string indices;
        for (NativeResourceVersion* version : stale)
            indices += std::to_string(version - versions);
        return indices;
    };

    // 0 to 2 are made in the frames 3 to 5 for one texture, 3 in frame 4 for another.
    for (uint32_t i = 0; i < 3; ++i)
        MergePendingNativeList(20, &versions[i], 3 + i);
    MergePendingNativeList(21, &versions[3], 4);
    EXPECT_EQ(collect(2), "");
    EXPECT_EQ(collect(3), "") << "the first one is seen until the second comes";

    // The other one's goes between the two that are left.
    EXPECT_EQ(TakePendingNativeList(20, 21, 4), &versions[3]);
    EXPECT_EQ(s_PendingNativeLists.GetResource(21), 0u);
    // Without this mark the newest version would be kept, since the texture could still show it.
    s_DeletedTextureIDs.insert(20);
    EXPECT_EQ(collect(3), "");
    // When frame 4 is complete, 3 is the one in use, and the older 1 and 0 can go.
    EXPECT_EQ(collect(4), "10");
    // Frame 5 is the last one for this texture. As it is deleted, version 2 goes as well and not
    // just the 3 that it replaced.
    EXPECT_EQ(collect(5), "23");
    // These tables are global. A texture that is gone must leave nothing behind in any of them.
    EXPECT_EQ(s_PendingNativeLists.GetResource(20), 0u);
    EXPECT_TRUE(s_DeletedTextureIDs.empty());
    EXPECT_TRUE(s_VersionedTextureIDs.empty());
}
