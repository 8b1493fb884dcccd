/*
 * Decides whether a Metal render pass goes on or gives way to another, and fits clears, resolves,
 * parallel jobs and GPU times around it. Targets that match the current ones keep the pass and
 * merge their load and store actions; others go to ChangeTargetsForPass. A clear is folded into a
 * pass that has not begun, or drawn as a quad if one is open. Resolves end the render encoding
 * before they copy, because a blit needs an encoder of its own. Timestamps are resolved first and
 * read later, and their frequency needs both the begin and the end sample of a frame.
 */
#include "Platform/Metal/Commands/MetalClearShader.h"
#include "Platform/Metal/Commands/MetalParallelPasses.h"
#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/Commands/MetalTimestamps.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"

#include <algorithm>
#include <iterator>
#include <span>

// --- Targets ---

static bool IsSameTarget(const RenderTargetSetup& a, const RenderTargetSetup& b)
{
    // Actions and flags are left out, as SetRenderTargetsImpl merges or checks them itself. Colour
    // slots past colorCount are compared too, so unused ones have to match.
    return std::equal(std::begin(a.color), std::end(a.color), b.color) && a.depth == b.depth &&
           a.colorCount == b.colorCount && a.mipLevel == b.mipLevel && a.cubeFace == b.cubeFace &&
           a.depthSlice == b.depthSlice;
}

/// A frame's back buffer has nothing to load at first. Commands that are recorded for another thread don't know that.
static void ClearNewBackBuffer(const RenderSurfaceBase* surface, GfxLoadAction& loadAction)
{
    // Only a load becomes a clear; a don't-care stays, since it asks for no old contents.
    if (surface && surface->isBackBuffer && surface->loadAction == kGfxLoadClear && loadAction == kGfxLoad)
        loadAction = kGfxLoadClear;
}

void GfxDeviceMetal::SetRenderTargetsImpl(const RenderTargetSetup& newSetup)
{
    RenderTargetSetup setup = newSetup;
    for (uint32_t i = 0; i < setup.colorCount; ++i)
        ClearNewBackBuffer(setup.color[i], setup.colorLoadActions[i]);
    ClearNewBackBuffer(setup.depth, setup.depthLoadAction);
    if (m_SinglePassStereo != kSinglePassStereoNone)
        m_StereoState.SetSinglePassStereo(m_SinglePassStereo);
    // Depth that may hold anything is cleared instead, so that tests against it have a defined
    // result.
    if (setup.depth && setup.depthLoadAction == kGfxLoadDontCare)
        setup.depthLoadAction = kGfxLoadClear;

    const RenderTargetSetup& current = m_Context.state.targets;
    constexpr uint32_t kReadOnly = kRenderTargetReadOnlyDepth | kRenderTargetReadOnlyStencil;
    // A read-only bit that the new setup adds leaves the current pass, while one that it drops
    // does not: if depth is read-only now and the new setup has no such bit, the expression gives
    // 0.
    if (!IsSameTarget(setup, current) || (setup.flags & ~current.flags & kReadOnly))
        return ChangeTargetsForPass(setup);

    // The pass goes on.
    if (m_Context.state.hasFoldedClear)
        EnsureRenderEncoder();
    IncrementCommandSequence();
    // Asked only after EnsureRenderEncoder, which may change the answer.
    const bool hasBegun = HasOpenPass();
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        // A clear that no pass has carried out yet must outlive a later setup that asks for a
        // load, or the target would keep its old contents.
        if (!hasBegun && current.colorLoadActions[i] == kGfxLoadClear)
            setup.colorLoadActions[i] = kGfxLoadClear;
        // An earlier resolve or don't-care wins over the new action; other store actions give way
        // to it.
        if (current.colorStoreActions[i] == kGfxStoreResolve || current.colorStoreActions[i] == kGfxStoreDontCare)
            setup.colorStoreActions[i] = current.colorStoreActions[i];
    }
    if (!hasBegun && current.depthLoadAction == kGfxLoadClear)
        setup.depthLoadAction = kGfxLoadClear;
    if (current.depthStoreAction != kGfxStore && current.depthStoreAction != kGfxStoreAndResolve)
        setup.depthStoreAction = current.depthStoreAction;
    m_Context.SetRenderTargetSetup(setup);
}

void GfxDeviceMetal::Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
{
    ClearImpl(clearFlags, 1, &color, ~0U, depth, stencil);
}

// Takes one of three ways: the clear waits for the back buffer, is drawn at once, or is folded
// into the next pass, where it costs no draw.
void GfxDeviceMetal::ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask,
                               float depth, uint32_t stencil)
{
    MetalClearRecord clear;
    clear.Set(clearFlags, colors, colorCount, colorMask, stencil, depth);
    const RenderSurfaceBase* const color = GetActiveRenderColorSurface(0);
    if (color && color->isBackBuffer && !m_InsideFrame) // there is no back buffer yet
        return m_Context.SetDeferredClear(clear);
    const MetalContext::State& state = m_Context.state;
    // A load action clears the whole attachment, so a scissor that differs from the target's area
    // needs a quad, which the scissor can cut.
    const bool isPartly = state.isScissorEnabled && state.scissor != GetTargetRect(state.targets);
    if (HasOpenPass() || state.hasFoldedClear || isPartly)
        return m_ClearShader->DrawClearQuad(*this, clear);
    // The clear is stored after the encoding ends, so that it belongs to the pass that comes next.
    EndRenderEncoding();
    m_Context.SetFoldedClear(clear);
}

// --- Resolves ---

/// Shows another texture under the surface's number.
static void ShareTexture(RenderSurfaceMetal& surface, Gpu::Texture* texture)
{
    surface.texture = texture;
    // The table entry has to follow the surface, or a lookup by number would still find the old
    // texture.
    if (surface.textureID != kNoTextureID)
        SetTexture(surface.textureID, texture);
}

/// The first level of each slice, as far as both have it.
void GfxDeviceMetal::CopyIntoSurface(Gpu::Texture* source, RenderSurfaceMetal& destination)
{
    // Comes before the checks, so it happens even if nothing can be copied.
    ClearSurfaceOnFirstUse(destination);
    Gpu::Texture* const target = destination.texture;
    // A blit cannot convert between sample counts, so a mismatch skips the copy without an error.
    if (!source || !target || source->GetSampleCount() != target->GetSampleCount())
        return;
    // Keeps the copy inside both textures: from 1920x1080 into 1280x720, only 1280x720 texels from
    // the origin are copied, without scaling.
    const Gpu::Extent size = {std::min(source->GetWidth(), target->GetWidth()),
                              std::min(source->GetHeight(), target->GetHeight()),
                              std::min(source->GetDepth(), target->GetDepth())};
    const uint32_t sliceCount = std::min(GetSliceCount(*source), GetSliceCount(*target));
    for (uint32_t slice = 0; slice < sliceCount; ++slice)
        m_Context.GetBlitEncoder()->Copy(source, slice, 0, {}, size, target, slice, 0, {});
}

void GfxDeviceMetal::ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination)
{
    auto& from = *GetMetal(source);
    auto& to = *GetMetal(destination);
    Gpu::Texture* resolved = from.resolveTexture ? from.resolveTexture : from.texture;
    // Memoryless contents are gone once the pass ends and cannot be blitted, so the destination
    // takes over the texture pointer instead.
    if (from.flags & kSurfaceCreateMemoryless)
        return ShareTexture(to, resolved);
    if (from.resolveSurface == destination)
        return EndRenderEncoding(); // the pass that draws the source resolves it
    // The source resolves into some other surface, so the finished image is there.
    if (from.resolveSurface)
        resolved = GetMetal(from.resolveSurface)->texture;
    EndRenderEncoding();
    // If the destination already shows the resolve texture, ending the pass was enough.
    if (from.resolveTexture != to.texture)
        CopyIntoSurface(resolved, to);
}

// The source argument is ignored: the depth target that is bound now is the one that gets copied.
void GfxDeviceMetal::ResolveDepthSurface(RenderSurfaceHandle, RenderSurfaceHandle destination)
{
    const auto* const depth = GetMetal(m_Context.state.targets.depth);
    EndRenderEncoding();
    if (depth && destination)
        CopyIntoSurface(depth->resolveTexture ? depth->resolveTexture : depth->texture, *GetMetal(destination));
}

// --- Parallel passes ---

void GfxDeviceMetal::EndRenderEncoding(MetalWait wait)
{
    // Parallel encoding ends before the device's own, and only it gets the wait mode.
    m_ParallelPasses->End(wait);
    EndRenderEncodingImpl();
    if (m_FrameTiming && m_FrameTiming->IsEnabled())
        m_FrameTiming->MarkFirstSubmit();
}

Gpu::ParallelRenderCommandEncoder* GfxDeviceMetal::GetParallelRenderCommandEncoder()
{
    return m_ParallelPasses->GetEncoder();
}

// Passes ownership of the buffer to the submission thread. Pending render jobs are synced first
// only if the caller is going to wait anyway.
void GfxDeviceMetal::CommitCommandBuffer(Gpu::Ref<Gpu::CommandBuffer> commands, MetalWait wait)
{
    if (wait != MetalWait::None)
        SyncPendingRenderJobs(); // this thread can help
    m_SubmissionThread->SubmitCommandBuffer(std::move(commands), wait);
}

// Begin is asked last, so no parallel pass starts unless there are several jobs and native jobs
// are active. If it refuses, the base class runs the jobs.
void GfxDeviceMetal::ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                                       SharedObject* sharedData, JobFence* fence)
{
    // A single job gains nothing, and may want to read what was drawn so far.
    if (count > 1 && AreNativeGraphicsJobsActive() && m_ParallelPasses->Begin())
        m_ParallelPasses->Execute(count, function, jobs, sharedData, fence ? *fence : JobFence());
    else
        GfxDeviceMetalBase::ExecuteDeviceJobs(count, function, jobs, sharedData, fence);
}

// --- GPU times ---

bool GfxDeviceMetal::CreateTimestampQueries()
{
    // Sampling is set up only where the hardware supports it. Until this succeeds m_Timestamps
    // stays null, which the resolve and read methods take as "no times".
    if (!GetMetalCaps().supportsCounterSamplingAtDraw || !m_Context.InitCounterSampling())
        return false;
    m_Timestamps = std::make_shared<MetalTimestamps>();
    return true;
}

void GfxDeviceMetal::DestroyTimestampQueries()
{
    m_Context.ReleaseCounterSampling();
    m_Timestamps = nullptr;
}

void GfxDeviceMetal::ResolveTimestamps(uint32_t first, uint32_t count)
{
    if (!m_Timestamps)
        return;
    // Old times go before the new ones are requested, so that ReadTimestamps cannot mistake them
    // for fresh results.
    m_Timestamps->Forget(first, count);
    m_Context.ResolveMetalCounters(first, count, m_Timestamps);
}

bool GfxDeviceMetal::ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count)
{
    if (!m_Timestamps)
        return false;
    // The times are copied even if some have not arrived; the return value tells whether the whole
    // range is usable.
    std::copy_n(m_Timestamps->times + first, count, out);
    return !contains(std::span(out, count), MetalTimestamps::kNone);
}

void GfxDeviceMetal::BeginTimestampFrame(uint32_t frame)
{
    MetalTimerCalibration& calibration = m_TimerCalibrations[frame];
    GetMetalDevice()->SampleTimestamps(calibration.cpuBegin, calibration.gpuBegin);
}

void GfxDeviceMetal::EndTimestampFrame(uint32_t frame)
{
    MetalTimerCalibration& calibration = m_TimerCalibrations[frame];
    GetMetalDevice()->SampleTimestamps(calibration.cpuEnd, calibration.gpuEnd);
}

bool GfxDeviceMetal::GetTimestampFrequency(uint32_t frame, uint64_t& hz)
{
    const MetalTimerCalibration& calibration = m_TimerCalibrations[frame];
    // Both clocks must have moved on. This also keeps the unsigned differences from wrapping and
    // the divisor from being zero.
    if (calibration.cpuEnd <= calibration.cpuBegin || calibration.gpuEnd <= calibration.gpuBegin)
        return false;
    constexpr double kNanoseconds = 1e9;
    // Ticks per nanosecond, scaled to a second: 24,000 GPU ticks in 1,000,000 ns give 0.024, so
    // 24,000,000 Hz. An integer division would give 0 here.
    hz = uint64_t(double(calibration.gpuEnd - calibration.gpuBegin) /
                  double(calibration.cpuEnd - calibration.cpuBegin) * kNanoseconds);
    return true;
}
