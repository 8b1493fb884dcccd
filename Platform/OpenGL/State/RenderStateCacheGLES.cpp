/*
 * Translates the engine's blend, depth, stencil and raster descriptions into OpenGL's words once,
 * keeps the results in maps, and applies them with as few calls as it can. The setters for blend,
 * depth and raster states compare with members that mirror what OpenGL holds, so these members
 * must change together with OpenGL. ResetTextureUnitCache brings both to a common start and has to
 * run before states are set. Surfaces that could not be created mask out colour or depth writes,
 * and a clear opens the write masks for a while.
 */
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <iterator>
#include <utility>

// Indexed directly by the blend factors of a description, without a range check, so the order has
// to stay that of the engine's enum. The same goes for the tables below.
static constexpr GLenum kBlendFactors[] = {GL_ZERO,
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
static constexpr GLenum kBlendEquations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX};
// The first entry belongs to kBlendOpFirstAdvanced, and the others follow in the order of the
// operations.
static constexpr GLenum kAdvancedEquations[] = {
    GL_MULTIPLY_KHR,   GL_SCREEN_KHR,    GL_OVERLAY_KHR,        GL_DARKEN_KHR,    GL_LIGHTEN_KHR,
    GL_COLORDODGE_KHR, GL_COLORBURN_KHR, GL_HARDLIGHT_KHR,      GL_SOFTLIGHT_KHR, GL_DIFFERENCE_KHR,
    GL_EXCLUSION_KHR,  GL_HSL_HUE_KHR,   GL_HSL_SATURATION_KHR, GL_HSL_COLOR_KHR, GL_HSL_LUMINOSITY_KHR};
// Both ends are GL_ALWAYS: index 0 and index 8 let everything pass.
static constexpr GLenum kCompareFunctions[] = {GL_ALWAYS,  GL_NEVER,    GL_LESS,   GL_EQUAL, GL_LEQUAL,
                                               GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
static constexpr GLenum kStencilOps[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                         GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};

/// Returns 0 for what the device lacks.
static GLenum GetBlendEquation(BlendOp operation)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (operation < kBlendOpMin)
        return kBlendEquations[operation];
    if (operation <= kBlendOpMax)
        return caps.m_HasBlendMinMax ? kBlendEquations[operation] : 0;
    // For an operation below the first advanced one this wraps around to a huge number. The
    // condition below refuses it, as it refuses operations past the end of the table.
    const size_t advanced = size_t(operation) - kBlendOpFirstAdvanced;
    return operation >= kBlendOpFirstAdvanced && advanced < std::size(kAdvancedEquations) && caps.m_HasAdvancedBlend
               ? kAdvancedEquations[advanced]
               : 0;
}

/// If the device lacks one of the equations, the previous ones stay.
static bool HasEquations(const BlendStateGLES::Target& target)
{
    return target.equations[0] != 0 && target.equations[1] != 0;
}

// Advanced equations work on colour and alpha together. OpenGL takes them through glBlendEquation
// but not through glBlendEquationSeparate, so the callers have to tell them apart.
static bool IsAdvanced(GLenum equation)
{
    return contains(kAdvancedEquations, equation);
}

// Only m_NoDepth is made here. The current blend and depth states stay null until the first
// ResetTextureUnitCache, and SetDepthState and BeginClear read through them.
RenderStateCacheGLES::RenderStateCacheGLES(GLApi& api) : m_Api(api)
{
    m_NoDepth = CreateDepthState({false, kFuncDisabled});
}

void RenderStateCacheGLES::ResetTextureUnitCache(GLContextRecord& context)
{
    // The members set below have to say what OpenGL holds after this call. Where they differ from
    // it, a later setter would take its value for already set and skip the call.
    m_Api.ResetState(context);

    m_BlendState = CreateBlendState(GfxBlendState());
    m_WritesColors = true;
    // 15 is all four channels.
    std::fill(std::begin(m_WriteMasks), std::end(m_WriteMasks), 15);
    std::fill(std::begin(m_BlendTargets), std::end(m_BlendTargets), m_BlendState->targets[0]);
    m_DepthState = m_RequestedDepthState = m_NoDepth;
    m_StencilState = nullptr;
    m_RequestedRasterState = CreateRasterState(GfxRasterState());
    m_RasterState = GfxRasterState();

    program = nullptr;
    programParams = nullptr;
    isScissorEnabled = false;
    // The request and the kind of targets outlive the reset, so the switch is derived from them
    // again for this context.
    ApplySRGBWrite();
}

void RenderStateCacheGLES::SetTextureUnit(GLuint texture, GLenum target, uint32_t unit, uint32_t samplerKey)
{
    if (unit >= GetGraphicsCaps().m_MaxTextureUnits)
        return LogError("OpenGL Error: Invalid texture unit!");
    // Sampler objects are used only on devices with compute shaders. Binding goes on with sampler
    // 0 when there is no key, which in OpenGL means that the texture's own parameters count.
    // Otherwise the sampler of an earlier texture would stay on the unit.
    if (GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute))
        m_Api.BindSamplerObject(unit, GetSampler(target, samplerKey));
    m_Api.BindTextureUnit(unit, target, texture);
}

// Makes each sampler when its key is first used and keeps it in the slot of that number.
// kNoSamplerKey lies beyond the 4096 slots and so gives 0.
GLuint RenderStateCacheGLES::GetSampler(GLenum target, uint32_t key)
{
    if (key >= std::size(m_Samplers))
        return 0;
    // Key 1029, for example, is 1024 + 4 + 1: filter mode 1, wrap mode 1 for U, 0 for V and W, and
    // 1029 >> 9 = 2, hence an anisotropy of 1 << 2 = 4. The largest key shifts down to 7, which
    // gives 128.
    if (m_Samplers[key] == 0)
        m_Samplers[key] =
            m_Api.CreateSamplerObject(target, key & 3, key >> 2 & 3, key >> 4 & 3, key >> 6 & 3, 1 << (key >> 9), true);
    return m_Samplers[key];
}

void RenderStateCacheGLES::DeleteSamplerObjects()
{
    for (GLuint& sampler : m_Samplers)
    {
        m_Api.DeleteSamplerObject(sampler);
        // An empty slot makes GetSampler create the sampler anew, so the cache can be used further
        // after this.
        sampler = 0;
    }
}

const BlendStateGLES* RenderStateCacheGLES::CreateBlendState(const GfxBlendState& desc)
{
    // The map compares descriptions byte by byte. Its nodes never move, so the pointer stays good
    // while other states are added.
    const auto [found, isNew] = m_BlendStates.try_emplace(desc);
    BlendStateGLES& state = found->second;
    if (!isNew)
        return &state;
    state.sourceState = desc;
    // Separate blending counts as blending even when each target is opaque.
    state.isBlending = desc.separateMRTBlend;
    for (int i = 0; i < kMaxSupportedRenderTargets; ++i)
    {
        const GfxBlendTarget& target = desc.targets[i];
        state.targets[i] = {{kBlendFactors[target.source], kBlendFactors[target.destination],
                             kBlendFactors[target.sourceAlpha], kBlendFactors[target.destinationAlpha]},
                            {GetBlendEquation(target.operation), GetBlendEquation(target.operationAlpha)}};
        // A default target with the same write mask is the measure of opaque. A state that only
        // masks channels, say with a write mask of 7 and default factors, thus leaves blending
        // off.
        GfxBlendTarget opaque;
        opaque.writeMask = target.writeMask;
        state.isBlending |= target != opaque;
    }
    return &state;
}

const DepthStateGLES* RenderStateCacheGLES::CreateDepthState(const GfxDepthState& desc)
{
    DepthStateGLES state;
    state.sourceState = desc;
    state.function = kCompareFunctions[desc.depthFunc];
    // When the description is known, try_emplace drops the new state and returns the old one.
    // Equal descriptions therefore share one pointer.
    return &m_DepthStates.try_emplace(desc, state).first->second;
}

const StencilStateGLES* RenderStateCacheGLES::CreateStencilState(const GfxStencilState& desc)
{
    const auto translate = [](const GfxStencilFace& face)
    {
        return StencilStateGLES::Face{kCompareFunctions[face.function], kStencilOps[face.failOp],
                                      kStencilOps[face.depthFailOp], kStencilOps[face.passOp]};
    };
    StencilStateGLES state;
    state.sourceState = desc;
    state.front = translate(desc.front);
    state.back = translate(desc.back);
    return &m_StencilStates.try_emplace(desc, state).first->second;
}

// Nothing is translated here. SetRasterState works from the description, since the overrides can
// still change its values.
const RasterStateGLES* RenderStateCacheGLES::CreateRasterState(const GfxRasterState& desc)
{
    RasterStateGLES state;
    state.sourceState = desc;
    return &m_RasterStates.try_emplace(desc, state).first->second;
}

// Tells surfaces whose creation failed. A null surface is not one of them, so without a surface
// the state's own masks stay in force.
static bool IsPlaceholder(const RenderSurfaceBase* surface)
{
    return surface && (surface->flags & kSurfaceCreateFailed) != 0;
}

void RenderStateCacheGLES::SetBlendState(const DeviceBlendState* state, const RenderTargetSetup& targets)
{
    // The first colour surface decides for all targets.
    const bool writesColors = !IsPlaceholder(targets.color[0]);
    // Comparing pointers is enough, because equal descriptions share one object. The second
    // condition catches targets that changed under the same state.
    if (state == m_BlendState && writesColors == m_WritesColors)
        return;
    m_BlendState = static_cast<const BlendStateGLES*>(state);
    m_WritesColors = writesColors;

    // Reads both members, so they have to be set before. Masks count without blending too, which
    // is why this comes ahead of the branch.
    ApplyWriteMasks();
    // Factors and equations stay in OpenGL while blending is off, and m_BlendTargets still
    // describes them, so the next blending state is compared correctly.
    if (!m_BlendState->isBlending)
        m_Api.DisableCap(kGLBlend);
    else
    {
        m_Api.EnableCap(kGLBlend);
        if (HasSeparateTargets())
        {
            for (uint32_t i = 0; i < kMaxSupportedRenderTargets; ++i)
                ApplyBlendTarget(i, m_BlendState->targets[i]);
        }
        else
            ApplyBlendTarget(m_BlendState->targets[0]);
    }
    if (state->sourceState.alphaToMask)
        m_Api.EnableCap(kGLSampleAlphaToCoverage);
    else
        m_Api.DisableCap(kGLSampleAlphaToCoverage);
}

// Both the description and the device have to separate the targets. Otherwise the settings of the
// first target hold for all of them.
bool RenderStateCacheGLES::HasSeparateTargets() const
{
    return m_BlendState->sourceState.separateMRTBlend && GetGraphicsCaps().m_HasSeparatedRenderTargetsBlend;
}

// Works out the mask of each target from the blend state, the targets and a clear in progress, and
// sends only what changed. Comparing the array with itself, shifted by one, tells whether all
// masks are equal; one glColorMask then covers every target. They can differ only with separate
// targets, so devices without these never reach glColorMaski.
void RenderStateCacheGLES::ApplyWriteMasks()
{
    uint8_t masks[kMaxSupportedRenderTargets];
    for (uint32_t i = 0; i < kMaxSupportedRenderTargets; ++i)
    {
        const uint8_t mask = m_BlendState->sourceState.targets[HasSeparateTargets() ? i : 0].writeMask;
        // A colour clear comes first and opens everything, even on a placeholder. A mask of 8
        // passes red alone.
        masks[i] = m_ClearFlags & kGfxClearColor ? 15 : m_WritesColors ? mask : 0;
    }
    if (std::equal(std::begin(masks), std::end(masks), std::begin(m_WriteMasks)))
        return;
    // Red is bit 3.
    if (std::equal(std::begin(masks) + 1, std::end(masks), std::begin(masks)))
        m_Api.glColorMask(masks[0] >> 3 & 1, masks[0] >> 2 & 1, masks[0] >> 1 & 1, masks[0] & 1);
    else
    {
        for (uint32_t i = 0; i < kMaxSupportedRenderTargets; ++i)
        {
            if (masks[i] != m_WriteMasks[i])
                m_Api.glColorMaski(i, masks[i] >> 3 & 1, masks[i] >> 2 & 1, masks[i] >> 1 & 1, masks[i] & 1);
        }
    }
    std::copy(std::begin(masks), std::end(masks), std::begin(m_WriteMasks));
}

// Sets all targets at once. It may be skipped only when every one of them already has these
// values: after separate blending, a single target that differs makes the call necessary.
void RenderStateCacheGLES::ApplyBlendTarget(const BlendStateGLES::Target& target)
{
    const auto isSet = [&](const BlendStateGLES::Target& set) { return set == target; };
    if (std::all_of(std::begin(m_BlendTargets), std::end(m_BlendTargets), isSet))
        return;
    const GLenum(&factors)[4] = target.factors;
    m_Api.glBlendFuncSeparate(factors[0], factors[1], factors[2], factors[3]);
    // An advanced equation for the colour covers the alpha as well, so the second equation is not
    // looked at.
    if (IsAdvanced(target.equations[0]))
        m_Api.glBlendEquation(target.equations[0]);
    else if (HasEquations(target))
        m_Api.glBlendEquationSeparate(target.equations[0], target.equations[1]);
    std::fill(std::begin(m_BlendTargets), std::end(m_BlendTargets), target);
}

// Sets one target and leaves the others as they are. It is used only while HasSeparateTargets
// holds.
void RenderStateCacheGLES::ApplyBlendTarget(uint32_t index, const BlendStateGLES::Target& target)
{
    if (m_BlendTargets[index] == target)
        return;
    const GLenum(&factors)[4] = target.factors;
    m_Api.glBlendFuncSeparatei(index, factors[0], factors[1], factors[2], factors[3]);
    if (IsAdvanced(target.equations[0]))
        m_Api.glBlendEquationi(index, target.equations[0]);
    else if (HasEquations(target))
        m_Api.glBlendEquationSeparatei(index, target.equations[0], target.equations[1]);
    m_BlendTargets[index] = target;
}

void RenderStateCacheGLES::SetDepthState(const DeviceDepthState* state, const RenderTargetSetup& targets)
{
    const DepthStateGLES* before = m_DepthState;
    // The requested state is kept beside the one in force, so that it can return when the targets
    // have a depth surface again.
    m_RequestedDepthState = static_cast<const DepthStateGLES*>(state);
    m_DepthState = IsPlaceholder(targets.depth) ? m_NoDepth : m_RequestedDepthState;
    // Function and write mask are compared one by one, since different state objects often share
    // one of them.
    if (m_DepthState->function != before->function)
        m_Api.glDepthFunc(m_DepthState->function);
    if (m_DepthState->sourceState.depthWrite != before->sourceState.depthWrite)
        m_Api.glDepthMask(m_DepthState->sourceState.depthWrite);
}

void RenderStateCacheGLES::SetTargets(const RenderTargetSetup& targets)
{
    // Usually returns at once, since the state is the same. It goes on when the first colour
    // surface turned into a placeholder or back.
    SetBlendState(m_BlendState, targets);
    // Passes the requested state, not m_DepthState: after a placeholder that would be m_NoDepth,
    // and depth would stay off for all targets that follow.
    SetDepthState(m_RequestedDepthState, targets);
}

void RenderStateCacheGLES::SetStencilState(const DeviceStencilState* state, uint32_t reference)
{
    m_StencilState = static_cast<const StencilStateGLES*>(state);
    // Goes out without a comparison here, as the reference may differ while the state is the same.
    m_Api.ApplyStencilState(m_StencilState, reference);
}

void RenderStateCacheGLES::SetRasterState(const DeviceRasterState* state, const RasterOverrides& overrides)
{
    m_RequestedRasterState = static_cast<const RasterStateGLES*>(state);
    GfxRasterState desc = state->sourceState;
    if (overrides.depthBias != 0.0F || overrides.slopeDepthBias != 0.0F)
    {
        // The sum is cut to a whole number: a bias of 1 with an override of 0.5 gives 1.
        desc.depthBias = int32_t(float(desc.depthBias) + overrides.depthBias);
        desc.slopeScaledDepthBias += overrides.slopeDepthBias;
    }
    if (overrides.cullMode != kCullUnknown)
        desc.cullMode = overrides.cullMode;
    const GfxRasterState before = m_RasterState;
    // Compares with the overrides included, so a changed global bias gets through even when the
    // state object is the same.
    if (desc == before)
        return;
    m_RasterState = desc;

    m_Api.ApplyCullMode(desc.cullMode);
    // The two are opposites: with depth clamping on, OpenGL no longer clips at the near and far
    // planes.
    if (desc.depthClip != before.depthClip && GetGLCaps().hasDepthClamp)
    {
        if (desc.depthClip)
            m_Api.DisableCap(kGLDepthClamp);
        else
            m_Api.EnableCap(kGLDepthClamp);
    }
    if (desc.conservative != before.conservative && GetGraphicsCaps().m_HasConservativeRaster)
    {
        if (desc.conservative)
            m_Api.EnableCap(kGLConservativeRasterization);
        else
            m_Api.DisableCap(kGLConservativeRasterization);
    }
    if (desc.depthBias != before.depthBias || desc.slopeScaledDepthBias != before.slopeScaledDepthBias)
    {
        // OpenGL takes the slope factor first and the constant units second.
        m_Api.glPolygonOffset(desc.slopeScaledDepthBias, float(desc.depthBias));
        if (desc.depthBias != 0 || desc.slopeScaledDepthBias != 0.0F)
            m_Api.EnableCap(kGLPolygonOffsetFill);
        else
            m_Api.DisableCap(kGLPolygonOffsetFill);
    }
}

// Opens the write masks that the current states keep closed. EndClear looks at the depth and
// stencil states again to decide what to close, so these must not change between the two calls.
void RenderStateCacheGLES::BeginClear(uint32_t clearFlags)
{
    // ApplyWriteMasks reads the flags, so they have to be in place first.
    m_ClearFlags = clearFlags;
    ApplyWriteMasks();
    if ((clearFlags & kGfxClearDepth) && !m_DepthState->sourceState.depthWrite)
        m_Api.glDepthMask(GL_TRUE);
    // Without a stencil state the mask is already fully open.
    if ((clearFlags & kGfxClearStencil) && m_StencilState && m_StencilState->sourceState.writeMask != 255)
        m_Api.glStencilMask(255);
}

void RenderStateCacheGLES::EndClear()
{
    // The flags have to be 0 before the masks are applied. A state with mask 7 went to 15 in
    // BeginClear and returns to 7 here.
    const uint32_t clearFlags = std::exchange(m_ClearFlags, 0);
    ApplyWriteMasks();
    if ((clearFlags & kGfxClearDepth) && !m_DepthState->sourceState.depthWrite)
        m_Api.glDepthMask(GL_FALSE);
    if ((clearFlags & kGfxClearStencil) && m_StencilState && m_StencilState->sourceState.writeMask != 255)
        m_Api.glStencilMask(m_StencilState->sourceState.writeMask);
}

void RenderStateCacheGLES::SetSRGBWrite(bool isRequested)
{
    m_IsSRGBWriteRequested = isRequested;
    ApplySRGBWrite();
}

// Tells what was requested, as far as the device can switch it. The switch itself may be off
// meanwhile because of linear targets.
bool RenderStateCacheGLES::GetSRGBWrite() const
{
    return m_IsSRGBWriteRequested && GetGLCaps().hasSRGBWriteControl;
}

void RenderStateCacheGLES::SetLinearTargets(bool areLinear)
{
    m_HasLinearTargets = areLinear;
    ApplySRGBWrite();
}

void RenderStateCacheGLES::ApplySRGBWrite()
{
    if (!GetGLCaps().hasSRGBWriteControl)
        return;
    // Linear targets turn the switch off only where the capabilities tie it to the targets. The
    // request is kept, so conversion returns with the next targets that are not linear.
    if (m_IsSRGBWriteRequested && !(m_HasLinearTargets && GetGraphicsCaps().m_TiesSRGBWriteToTargets))
        m_Api.EnableCap(kGLFramebufferSRGB);
    else
        m_Api.DisableCap(kGLFramebufferSRGB);
}
