/*
 * Tests the cache of render states against OpenGL itself. One test applies random operations,
 * keeps its own copy of what should hold, and compares that with the values OpenGL reports after
 * every step. Another repeats a set of states with all function pointers empty, so a call that
 * isn't needed crashes. The last follows the switch for sRGB writing through linear targets and a
 * reset of the cache.
 */
#include "Platform/OpenGL/State/Tests/OffscreenGL.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
/// Sets random states in random order, and looks up in OpenGL what has become of them.
class RandomStates
{
public:
    explicit RandomStates(OffscreenGL& gl) : m_GL(gl) {}

    void SetBlend()
    {
        // The description is the expectation itself, so whatever is picked below is also what
        // Check compares with. Targets that aren't picked keep their defaults.
        GfxBlendState& desc = m_Blend = {};
        const int targetCount = Pick(2) ? kMaxSupportedRenderTargets : 1;
        for (int i = 0; i < targetCount; ++i)
        {
            GfxBlendTarget& target = desc.targets[i];
            // Two times in three all four channels are written; otherwise any mask from 0 to 15
            // may come.
            target.writeMask = uint8_t(Pick(3) ? 15 : Pick(16));
            if (Pick(2))
                target.source = BlendMode(Pick(kBlendOneMinusSrcAlpha + 1));
            if (Pick(2))
                target.operation = BlendOp(Pick(kBlendOpMax + 1));
        }
        desc.separateMRTBlend = Pick(2);
        desc.alphaToMask = Pick(2);
        m_GL.state.SetBlendState(m_GL.state.CreateBlendState(desc), m_Targets);
    }

    void SetDepth()
    {
        // Counting from 0 includes the function without a value, which Check expects to act as
        // GL_ALWAYS.
        m_Depth = {Pick(2) != 0, CompareFunction(Pick(kFuncAlways + 1))};
        m_GL.state.SetDepthState(m_GL.state.CreateDepthState(m_Depth), m_Targets);
    }

    /// Some have only one of the two.
    void SetTargets()
    {
        // Each surface fails one time in four, on its own. The setup points to both, so new flags
        // show in m_Targets at once.
        m_Color.flags = Pick(4) ? 0U : uint32_t(kSurfaceCreateFailed);
        m_DepthSurface.flags = Pick(4) ? 0U : uint32_t(kSurfaceCreateFailed);
        m_GL.state.SetTargets(m_Targets);
    }

    void SetStencil()
    {
        m_Stencil = {.enabled = Pick(2) != 0, .readMask = uint8_t(Pick(256)), .writeMask = uint8_t(Pick(256))};
        // Starts at kFuncNever and not at 0, because Check turns the value into an OpenGL function
        // by counting on from GL_NEVER.
        m_Stencil.back.function = CompareFunction(kFuncNever + Pick(8));
        m_Stencil.front.depthFailOp = StencilOp(Pick(8));
        m_StencilReference = Pick(3);
        m_GL.state.SetStencilState(m_GL.state.CreateStencilState(m_Stencil), m_StencilReference);
    }

    void SetRaster()
    {
        m_Raster = {.cullMode = CullMode(Pick(3)), .depthBias = int(Pick(3)), .depthClip = Pick(2) != 0};
        // The braces are evaluated from left to right, so the random numbers are used in the same
        // order on every compiler.
        m_Overrides = {Pick(3) ? 0.0F : 1.5F, Pick(3) ? 0.0F : 2.0F, Pick(3) ? kCullUnknown : kCullFront};
        m_GL.state.SetRasterState(m_GL.state.CreateRasterState(m_Raster), m_Overrides);
    }

    void Clear()
    {
        // Nothing is written down here: after a clear with any flags, Check must find the same
        // states as before it.
        m_GL.state.BeginClear(Pick(8));
        m_GL.state.EndClear();
    }

    /// What a plug-in may leave behind.
    void Disturb()
    {
        // These calls go past the cache, so what it remembers no longer matches OpenGL.
        m_GL.api.glEnable(GL_DEPTH_CLAMP);
        m_GL.api.glEnable(GL_POLYGON_OFFSET_FILL);
        m_GL.api.glColorMaski(3, 0, 1, 0, 1);
        m_GL.api.glBlendEquation(GL_MAX);
        m_GL.api.glDepthMask(GL_TRUE);
        m_GL.api.glStencilMask(3);
        m_GL.api.glCullFace(GL_FRONT);
        // From here on OpenGL must be back at the defaults, whatever the calls above did. The
        // expectations below are set to match.
        m_GL.state.ResetTextureUnitCache(m_GL.contexts.GetCurrent());
        m_Blend = {};
        SetTargets();
        m_Depth = {false, kFuncAlways};
        m_Stencil = {};
        m_StencilReference = 0;
        m_Raster = {};
        m_Overrides = {};
    }

    void Check()
    {
        // Separate blending counts as blending even when every target has the default factors.
        bool isBlending = m_Blend.separateMRTBlend;
        for (int i = 0; i < kMaxSupportedRenderTargets; ++i)
        {
            // Without separate blending the first target's description holds for all.
            const GfxBlendTarget& target = m_Blend.targets[m_Blend.separateMRTBlend ? i : 0];
            GLint mask[4];
            m_GL.api.glGetIntegeri_v(GL_COLOR_WRITEMASK, i, mask);
            // Red is the highest bit: a target that writes only red and alpha gives 8 | 1 = 9. A
            // colour surface that failed must have nothing written.
            EXPECT_EQ(mask[0] << 3 | mask[1] << 2 | mask[2] << 1 | mask[3], m_Color.flags ? 0 : target.writeMask);
            // Looks at all descriptions, also those that aren't used without separate blending,
            // because one of them is enough to turn blending on.
            isBlending |= m_Blend.targets[i].source != kBlendOne || m_Blend.targets[i].operation != kBlendOpAdd;
        }
        EXPECT_EQ(m_GL.api.glIsEnabled(GL_BLEND), isBlending);
        // With blending off the factors have no effect, and OpenGL may still hold older ones.
        for (int i = 0; isBlending && i < kMaxSupportedRenderTargets; ++i)
        {
            // Indexed by the value of BlendMode, so the order must follow that enum. The same goes
            // for the equations and BlendOp.
            static constexpr GLenum kSources[] = {GL_ZERO,
                                                  GL_ONE,
                                                  GL_DST_COLOR,
                                                  GL_SRC_COLOR,
                                                  GL_ONE_MINUS_DST_COLOR,
                                                  GL_SRC_ALPHA,
                                                  GL_ONE_MINUS_SRC_COLOR,
                                                  GL_DST_ALPHA,
                                                  GL_ONE_MINUS_DST_ALPHA,
                                                  GL_SRC_ALPHA_SATURATE,
                                                  GL_ONE_MINUS_SRC_ALPHA};
            static constexpr GLenum kEquations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN,
                                                    GL_MAX};
            const GfxBlendTarget& target = m_Blend.targets[m_Blend.separateMRTBlend ? i : 0];
            EXPECT_EQ(m_GL.Get(GL_BLEND_SRC_RGB, i), GLint(kSources[target.source]));
            EXPECT_EQ(m_GL.Get(GL_BLEND_EQUATION_RGB, i), GLint(kEquations[target.operation]));
        }
        EXPECT_EQ(m_GL.api.glIsEnabled(GL_SAMPLE_ALPHA_TO_COVERAGE), m_Blend.alphaToMask);

        // Without a usable depth surface, depth is neither written nor tested, whatever was set.
        const GfxDepthState depth = m_DepthSurface.flags ? GfxDepthState{false, kFuncAlways} : m_Depth;
        EXPECT_EQ(m_GL.Get(GL_DEPTH_WRITEMASK), depth.depthWrite);
        // OpenGL numbers its functions without gaps from GL_NEVER to GL_ALWAYS, and ours start at
        // 1. So 1 gives GL_NEVER and 2 gives GL_LESS.
        EXPECT_EQ(m_GL.Get(GL_DEPTH_FUNC), depth.depthFunc ? GL_NEVER + depth.depthFunc - 1 : GL_ALWAYS);

        EXPECT_EQ(m_GL.api.glIsEnabled(GL_STENCIL_TEST), m_Stencil.enabled);
        // Our masks have 8 bits, while OpenGL may report more, such as all bits of an integer at
        // the start.
        EXPECT_EQ(m_GL.Get(GL_STENCIL_WRITEMASK) & 255, m_Stencil.writeMask);
        EXPECT_EQ(m_GL.Get(GL_STENCIL_VALUE_MASK) & 255, m_Stencil.readMask);
        EXPECT_EQ(m_GL.Get(GL_STENCIL_REF), GLint(m_StencilReference));
        EXPECT_EQ(m_GL.Get(GL_STENCIL_BACK_FUNC), GL_NEVER + m_Stencil.back.function - 1);
        static constexpr GLint kOps[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                         GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
        EXPECT_EQ(m_GL.Get(GL_STENCIL_PASS_DEPTH_FAIL), kOps[m_Stencil.front.depthFailOp]);

        // kCullUnknown in the overrides leaves the choice to the raster state.
        const CullMode cullMode = m_Overrides.cullMode == kCullUnknown ? m_Raster.cullMode : m_Overrides.cullMode;
        EXPECT_EQ(m_GL.api.glIsEnabled(GL_CULL_FACE), cullMode != kCullOff);
        if (cullMode != kCullOff)
        {
            EXPECT_EQ(m_GL.Get(GL_CULL_FACE_MODE), cullMode == kCullFront ? GL_FRONT : GL_BACK);
        }
        // Clamping is the reverse of clipping: with clipping off, OpenGL clamps the depth.
        EXPECT_EQ(m_GL.api.glIsEnabled(GL_DEPTH_CLAMP), !m_Raster.depthClip);
        // The sum is cut to a whole number: a bias of 2 and an override of 1.5 give 3.5, and so 3.
        const int bias = m_Overrides.depthBias != 0.0F || m_Overrides.slopeDepthBias != 0.0F
                             ? int(float(m_Raster.depthBias) + m_Overrides.depthBias)
                             : m_Raster.depthBias;
        // A slope alone is enough to need the offset, even with a bias of 0.
        EXPECT_EQ(m_GL.api.glIsEnabled(GL_POLYGON_OFFSET_FILL), bias != 0 || m_Overrides.slopeDepthBias != 0.0F);
        if (m_GL.api.glIsEnabled(GL_POLYGON_OFFSET_FILL))
        {
            EXPECT_EQ(m_GL.Get(GL_POLYGON_OFFSET_UNITS), bias);
            EXPECT_EQ(m_GL.Get(GL_POLYGON_OFFSET_FACTOR), int(m_Overrides.slopeDepthBias));
        }
        // Asked after each operation, so a wrong call is reported in the round that made it.
        EXPECT_EQ(m_GL.api.glGetError(), GLenum(GL_NO_ERROR));
    }

    uint32_t Pick(uint32_t count) { return m_Random() % count; }

private:
    OffscreenGL& m_GL;
    // The fixed seed gives the same sequence in each run, so a failing round can be repeated.
    std::mt19937 m_Random{5};
    RenderSurfaceBase m_Color = {};
    RenderSurfaceBase m_DepthSurface = {};
    RenderTargetSetup m_Targets{.color = {&m_Color}, .depth = &m_DepthSurface, .colorCount = 1};

    GfxBlendState m_Blend;
    GfxDepthState m_Depth{false, kFuncAlways};
    GfxStencilState m_Stencil;
    uint32_t m_StencilReference = 0;
    GfxRasterState m_Raster;
    RasterOverrides m_Overrides;
};
} // namespace

TEST(RenderStateTest, LeavesWhatWasSetLast)
{
    OffscreenGL gl;
    RandomStates states(gl);
    // Disturb must stay last: Pick(6) leaves it out, and only every tenth round draws from all
    // seven.
    void (RandomStates::*const operations[])() = {
        &RandomStates::SetBlend,  &RandomStates::SetDepth, &RandomStates::SetTargets, &RandomStates::SetStencil,
        &RandomStates::SetRaster, &RandomStates::Clear,    &RandomStates::Disturb};
    // Ends at the first failure, since later rounds would mostly repeat it.
    for (int i = 0; i < 3000 && !testing::Test::HasFailure(); ++i)
    {
        SCOPED_TRACE(i);
        (states.*operations[states.Pick(i % 10 == 9 ? 7 : 6)])();
        states.Check();
    }
}

TEST(RenderStateTest, SettingTheSameAgainCallsNothing)
{
    OffscreenGL gl;
    // Static because the lambda that counts becomes a plain function pointer and so can't capture
    // anything.
    static int s_CallCount;
    const auto set = [&]
    {
        const RenderTargetSetup targets;
        GfxBlendState blend;
        // Differs from the default, so that blending is turned on and its calls are covered too.
        blend.targets[0].source = kBlendSrcAlpha;
        gl.state.SetBlendState(gl.state.CreateBlendState(blend), targets);
        gl.state.SetDepthState(gl.state.CreateDepthState({}), targets);
        gl.state.SetStencilState(gl.state.CreateStencilState({.enabled = true}), 3);
        gl.state.SetRasterState(gl.state.CreateRasterState({.cullMode = kCullFront}), {1, 1, kCullOff});
        gl.state.SetTextureUnit(7, GL_TEXTURE_2D, 3);
        gl.state.SetSRGBWrite(true);
        gl.api.UseProgram(0, false);
        gl.api.BindUniformBufferBase(2, 0);
    };
    // Replaced before the first round: texture 3 was never created, and here OpenGL doesn't get to
    // see its name.
    gl.api.glBindTexture = [](GLenum, GLuint) { ++s_CallCount; };
    set();
    EXPECT_EQ(s_CallCount, 1);

    // All that it may call from now on would crash.
    static_cast<GLFunctions&>(gl.api) = GLFunctions();
    set();
    // The functions return before gl is destroyed, so that cleaning up can still call OpenGL.
    LoadGLFunctions(gl.api, kGfxLevelCore41);
}

TEST(RenderStateTest, WritesTheCurveOfSRGBOnlyIntoTargetsThatHaveIt)
{
    OffscreenGL gl;
    const auto isWriting = [&] { return gl.api.glIsEnabled(GL_FRAMEBUFFER_SRGB) == GL_TRUE; };
    EXPECT_FALSE(isWriting());
    gl.state.SetSRGBWrite(true);
    EXPECT_TRUE(isWriting() && gl.state.GetSRGBWrite());
    // Linear targets turn the writing off in OpenGL, but what was asked for must be remembered.
    gl.state.SetLinearTargets(true);
    EXPECT_FALSE(isWriting());
    // The reset comes while the writing is held back; the request must survive it for the last
    // check to pass.
    gl.state.ResetTextureUnitCache(gl.contexts.GetCurrent());
    gl.state.SetLinearTargets(false);
    EXPECT_TRUE(isWriting());
}
