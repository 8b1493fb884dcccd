/*
 * Manages the command buffers and encoders of one Metal device. Draws, copies and in-frame compute
 * share the frame's command buffer, where opening one kind of encoder ends the others, since Metal
 * allows one open at a time. Uploads, separate compute work and resource state changes have
 * buffers of their own, so they need not break a render pass. Commit ends what is open in the
 * frame and submits uploads, then compute, then the frame. While targets lie in heaps, pairs of
 * fences keep successive encoders in order.
 */
#include "Platform/Metal/Commands/StoreActions.h"
#include "Platform/Metal/FrameTimingMetal.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <utility>

MetalContext::MetalContext() = default;

MetalContext::~MetalContext()
{
    Reset();
}

void MetalContext::SetDevice(GfxDeviceMetalBase* device)
{
    m_Device = device;
    binder.SetDevice(device);
}

void MetalContext::CopyMetalContextState(MetalContext& main)
{
    GfxDeviceMetalBase* const device = m_Device;
    state = main.state;
    binder = main.binder;
    binder.ForgetBlockSpace(); // the main device writes on there
    // The binder was just taken over whole from main, so it is pointed at this context's device
    // again.
    SetDevice(device);
    m_ClearDepthStencil = main.m_ClearDepthStencil;
    std::copy(std::begin(main.m_ClearColors), std::end(main.m_ClearColors), m_ClearColors);

    m_RasterizationRateMode = main.m_RasterizationRateMode;
    m_IsRateMapRequested = main.m_IsRateMapRequested;
    m_RateParameters = main.m_RateParameters;
    std::copy(std::begin(main.m_RateMaps), std::end(main.m_RateMaps), m_RateMaps);
    m_RateParameterBuffer = main.m_RateParameterBuffer;

    m_CounterSamples = main.m_CounterSamples;
    m_DebugGroups = main.m_DebugGroups;
    m_PendingSamples = std::exchange(main.m_PendingSamples, {}); // taken once, wherever the next encoder is
}

void MetalContext::Reset()
{
    state.computeProgram = nullptr;
    state.renderPipeline = nullptr;
    m_Queue = nullptr;
    m_Frame = nullptr;
    m_Compute = nullptr;
    if (m_TracksHeaps)
        m_ComputeFences = m_MainFences = {};
    // No fence is signalled here, since they have been dropped above. Metal insists that an
    // encoder is ended before it is released, even if its work is thrown away.
    EndBlitEncoder();
    if (m_UploadEncoder)
        m_UploadEncoder->EndEncoding();
    m_UploadEncoder = nullptr;
    m_Pass.reset();
    binder.ResetConstantBlocks();
}

// Lets go of the encoders without ending them, so the caller must have seen to that.
void MetalContext::ForgetEncoders()
{
    m_Compute = nullptr;
    m_Pass.reset();
    state.hasFoldedClear = false;
    state.foldedClear = {};

    RenderTargetSetup& targets = state.targets;
    // What has been stored so far must be loaded by the next pass, not cleared again. Both the
    // surface and the setup get the new load action; targets that were not stored keep theirs.
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        if (targets.color[i] && targets.colorStoreActions[i] == kGfxStore)
            targets.color[i]->loadAction = targets.colorLoadActions[i] = kGfxLoad;
    if (targets.depth && targets.depthStoreAction == kGfxStore)
        targets.depth->loadAction = targets.depthLoadAction = kGfxLoad;

    m_RenderEncoder = nullptr;
    m_ComputeEncoder = nullptr;
    m_BlitEncoder = nullptr;
    m_ComputeFences = m_MainFences = {};
    binder.ResetStageBindings(Gpu::Stage::Compute, Gpu::Stage::Compute);
}

// --- Fences ---

void AdvanceFencePair(MetalFencePair& pair)
{
    if (!GetMetalCaps().supportsFences)
        return;
    // The last encoder's fence becomes the one to wait for, and the new encoder signals a fresh
    // one. After two encoders with fences A and B, previous is A and current is B.
    if (pair.current)
        pair.previous = std::move(pair.current);
    pair.current = GetMetalDevice()->NewFence();
}

// Render encoders have to be told which stages wait; the templates serve compute and blit
// encoders.
static void WaitForFence(Gpu::RenderCommandEncoder& encoder, Gpu::Fence* fence)
{
    if (fence)
        encoder.WaitForFence(fence, Gpu::kRenderStagesAll);
}
template <class Encoder>
static void WaitForFence(Encoder& encoder, Gpu::Fence* fence)
{
    if (fence)
        encoder.WaitForFence(fence);
}
template <class Encoder>
static void UpdateFence(Encoder& encoder, Gpu::Fence* fence)
{
    if (fence)
        encoder.UpdateFence(fence);
}

// --- Command buffers ---

/// The engine may have changed over to another queue.
void MetalContext::RefreshQueue()
{
    Gpu::CommandQueue* const queue = GetGlobalCommandQueue();
    // A command buffer belongs to the queue that made it, so the old frame has to go out on the
    // old queue. With a render pass open, this waits until the pass ends.
    if (m_Frame && m_Queue && m_Queue != queue)
        RequestCommit();
    m_Queue = queue;
}

/// Makes one for the frame, or for what the frame computes. The frame timing hears how long the GPU takes.
Gpu::Ref<Gpu::CommandBuffer> MetalContext::NewTimedCommandBuffer(bool isCompute)
{
    Gpu::Ref<Gpu::CommandBuffer> commands = m_Queue->NewCommandBuffer();
    const PlayerSettings* const settings = GetPlayerSettingsPtr();
    // The handler captures a plain pointer, since a counted reference to the buffer inside its own
    // handler would make a cycle.
    if (settings && settings->enableFrameTimingStats)
        commands->AddCompletedHandler(
            [commands = commands.Get(), isCompute]
            {
                // This runs once the GPU is done, when the main device may be gone already, so the
                // device is looked up anew and checked.
                GfxDeviceMetal* const device = GetMainMetalDevice();
                auto* const timing = device ? static_cast<FrameTimingMetal*>(device->GetFrameTiming()) : nullptr;
                const double time = commands->GetGpuEndTime() - commands->GetGpuStartTime();
                if (timing)
                    isCompute ? timing->SetComputeGpuTime(time) : timing->SetFrameGpuTime(time);
            });
    return commands;
}

void MetalContext::CreateCommandBuffer()
{
    if (!m_Queue)
        m_Queue = GetGlobalCommandQueue();
    m_Frame = NewTimedCommandBuffer(false);
    // Debug groups belong to a command buffer, so those still open are opened again in the new
    // one.
    for (const char* group : m_DebugGroups)
        m_Frame->PushDebugGroup(group);
}

Gpu::CommandBuffer* MetalContext::GetCommandBuffer(bool create)
{
    // This may commit the current frame if the queue has changed, so a pointer handed out earlier
    // can be out of date. Without create the result can be null.
    RefreshQueue();
    if (!m_Frame && create)
        CreateCommandBuffer();
    return m_Frame;
}

void MetalContext::RequestCommit()
{
    // An open render pass is not broken off for this: EndRenderEncoder finds the flag and commits
    // then.
    if (m_RenderEncoder)
        m_IsCommitRequested = true;
    else
        Commit(MetalWait::None);
}

/// The GPU gets these before what the device draws. Those of a worker device are committed while the submission thread
/// still waits for its job.
void MetalContext::CommitAtOnce(Gpu::Ref<Gpu::CommandBuffer>& commands)
{
    if (!commands)
        return;
    if (m_Device->IsWorkerDevice())
        std::exchange(commands, {})->Commit();
    else
        m_Device->CommitCommandBuffer(std::exchange(commands, {}), MetalWait::None);
}

/// A command buffer has one open encoder at a time.
void MetalContext::EndParallelPass()
{
    if (m_Device->GetParallelRenderCommandEncoder())
        m_Device->EndRenderEncoding();
}

void MetalContext::Commit(MetalWait wait)
{
    EndParallelPass();
    EndBlitEncoder();
    EndComputeEncoder();
    EndRenderEncoder();
    binder.FlushConstantBlocks();
    binder.ForgetBlockSpace();

    // Everybody finds what was uploaded, and the frame what was computed for it.
    CommitUploadCommandBuffer();
    // Only the last buffer submitted needs the wait, so compute gets it only when there is no
    // frame.
    CommitComputeCommandBuffer(m_Frame ? MetalWait::None : wait);
    if (m_Frame)
    {
        m_Device->CommitCommandBuffer(std::exchange(m_Frame, {}), wait);
        if (m_TracksHeaps)
            m_MainFences = {};
        m_TracksHeaps = false;
    }
}

void MetalContext::CommitUploadCommandBuffer()
{
    if (m_UploadEncoder)
        m_UploadEncoder->EndEncoding();
    m_UploadEncoder = nullptr;
    m_UploadCount = 0;
    CommitAtOnce(m_Upload);
}

void MetalContext::CommitComputeCommandBuffer(MetalWait wait)
{
    if (!m_Compute)
        return;
    // This must come while m_Compute is still set, because EndComputeEncoder goes by it to pick
    // the fence to signal.
    EndComputeEncoder();
    m_Device->CommitCommandBuffer(std::exchange(m_Compute, {}), wait);
    if (m_TracksHeaps)
        m_ComputeFences = {};
}

void MetalContext::CountUpload()
{
    constexpr uint32_t kMostUploads = 50;
    // The fiftieth upload since the last commit sends them all off. The upload encoder is ended by
    // that and must be asked for anew.
    if (++m_UploadCount >= kMostUploads)
        CommitUploadCommandBuffer();
}

// Commit does not submit this work, so it takes a call of its own.
void MetalContext::CommitStateChangeWork()
{
    if (m_StateEncoder)
        m_StateEncoder->EndEncoding();
    m_StateEncoder = nullptr;
    CommitAtOnce(m_StateChange);
}

// --- Encoders ---

void MetalContext::LabelEncoder(Gpu::CommandEncoder& encoder, const char* kind) const
{
    if (!m_DebugGroups.empty())
        encoder.label = std::string(kind) + m_DebugGroups.back();
}

void MetalContext::BeginRenderEncoder(const Gpu::RenderPassDescriptor& pass)
{
    EndBlitEncoder();
    EndComputeEncoder();
    if (!HasTargets(pass))
        return;
    m_Pass = pass;
    m_Pass->sampleBuffer = m_CounterSamples;
    SetRenderEncoder(GetCommandBuffer()->NewRenderCommandEncoder(*m_Pass));
}

void MetalContext::SetRenderEncoder(Gpu::RenderCommandEncoder* encoder)
{
    m_RenderEncoder = encoder;
    if (!encoder)
        return;
    LabelEncoder(*encoder, "[R] ");
    // By default Metal does not track hazards between resources in heaps, so this encoder waits
    // for the one before it and signals its own fence when it ends.
    if (m_TracksHeaps)
    {
        AdvanceFencePair(m_MainFences);
        WaitForFence(*encoder, m_MainFences.previous);
    }
    FlushPendingSamples(GetMetalCaps().supportsCounterSamplingAtDraw);
}

// Computes within the frame, in order with its draws, and so ends an open render pass;
// GetComputeEncoder can leave the pass open.
Gpu::ComputeCommandEncoder* MetalContext::BeginComputeEncoder()
{
    if (!m_ComputeEncoder)
    {
        EndParallelPass();
        EndBlitEncoder();
        EndRenderEncoder();
        // The buffer is asked for only after the other encoders have ended, since ending a render
        // pass may carry out a requested commit and leave no frame buffer.
        m_ComputeEncoder = GetCommandBuffer()->NewComputeCommandEncoder();
        LabelEncoder(*m_ComputeEncoder, "[C] ");
        if (m_TracksHeaps)
        {
            AdvanceFencePair(m_MainFences);
            WaitForFence(*m_ComputeEncoder, m_MainFences.previous);
        }
    }
    FlushPendingSamples(GetMetalCaps().supportsCounterSamplingAtDispatch);
    return m_ComputeEncoder;
}

// Records into a buffer that Commit submits ahead of the frame. An encoder that is already open is
// returned as it is, whichever buffer it belongs to.
Gpu::ComputeCommandEncoder* MetalContext::GetComputeEncoder()
{
    if (m_ComputeEncoder)
        return m_ComputeEncoder;
    if (!m_Compute)
    {
        if (!m_Queue)
            m_Queue = GetGlobalCommandQueue();
        m_Compute = NewTimedCommandBuffer(true);
    }
    m_ComputeEncoder = m_Compute->NewComputeCommandEncoder();
    LabelEncoder(*m_ComputeEncoder, "[C] ");
    if (m_TracksHeaps)
    {
        AdvanceFencePair(m_ComputeFences);
        WaitForFence(*m_ComputeEncoder, m_ComputeFences.previous);
        WaitForFence(*m_ComputeEncoder, m_MainFences.current);
        if (m_MainFences.current && m_RenderEncoder)
            WaitForFence(*m_RenderEncoder, m_ComputeFences.current);
    }
    return m_ComputeEncoder;
}

Gpu::BlitCommandEncoder* MetalContext::GetBlitEncoder()
{
    if (!m_BlitEncoder)
    {
        EndParallelPass();
        EndComputeEncoder();
        EndRenderEncoder();
        m_BlitEncoder = GetCommandBuffer()->NewBlitCommandEncoder();
        LabelEncoder(*m_BlitEncoder, "[B] ");
        if (m_TracksHeaps)
        {
            AdvanceFencePair(m_MainFences);
            WaitForFence(*m_BlitEncoder, m_MainFences.previous);
        }
    }
    FlushPendingSamples(GetMetalCaps().supportsCounterSamplingAtBlit);
    return m_BlitEncoder;
}

// Copies recorded here reach the GPU before the frame's draws, even those recorded earlier, so
// they must not overwrite data that such a draw still needs.
Gpu::BlitCommandEncoder* MetalContext::GetUploadEncoder()
{
    if (!m_UploadEncoder)
    {
        if (!m_Upload)
        {
            RefreshQueue();
            m_Upload = m_Queue->NewCommandBuffer();
        }
        m_UploadEncoder = m_Upload->NewBlitCommandEncoder();
        m_UploadEncoder->label = "[B] UploadEncoder";
    }
    return m_UploadEncoder;
}

Gpu::ResourceStateCommandEncoder* MetalContext::GetStateEncoder()
{
    if (!m_StateEncoder)
    {
        if (!m_StateChange)
        {
            RefreshQueue();
            m_StateChange = m_Queue->NewCommandBuffer();
        }
        m_StateEncoder = m_StateChange->NewResourceStateCommandEncoder();
        m_StateEncoder->label = "[S] ResourceStateEncoder";
    }
    return m_StateEncoder;
}

RenderTargetSetup MetalContext::EndTargets(const Gpu::RenderPassDescriptor& pass)
{
    return m_IsLeavingTargets ? state.targets : InterruptPass(pass, state.targets);
}

void MetalContext::EndRenderEncoder()
{
    if (!m_RenderEncoder)
        return;
    if (m_TracksHeaps)
    {
        if (m_MainFences.current)
            m_RenderEncoder->UpdateFence(m_MainFences.current, Gpu::kRenderStagesAll);
    }
    else if (m_TessellationFences.current)
    {
        // Signals after the vertex stage, so whoever waits for this fence need not wait for the
        // fragments.
        m_RenderEncoder->UpdateFence(m_TessellationFences.current, Gpu::kRenderStageVertex);
        m_TessellationFences.previous = std::move(m_TessellationFences.current);
    }
    // Metal accepts deferred store actions only until the encoding ends, so this stands before
    // EndEncoding.
    if (m_Pass)
        ApplyDeferredStoreActions(*m_RenderEncoder, *m_Pass, EndTargets(*m_Pass));
    m_RenderEncoder->EndEncoding();
    m_RenderEncoder = nullptr;
    // The encoder and the flag are both cleared before Commit runs, as it calls EndRenderEncoder
    // again and must find nothing left to do.
    if (std::exchange(m_IsCommitRequested, false))
        Commit(MetalWait::None);
}

void MetalContext::EndComputeEncoder()
{
    if (!m_ComputeEncoder)
        return;
    if (m_TracksHeaps)
        UpdateFence(*m_ComputeEncoder, m_Compute ? m_ComputeFences.current : m_MainFences.current);
    else
        UpdateFence(*m_ComputeEncoder, m_TessellationFences.current);
    m_ComputeEncoder->EndEncoding();
    m_ComputeEncoder = nullptr;
    // A new Metal encoder starts with empty binding tables, so the records of what is bound are
    // cleared with the old one.
    binder.ResetStageBindings(Gpu::Stage::Compute, Gpu::Stage::Compute);
    m_Device->GetTextureBindings().ResetTextureBindings(Gpu::Stage::Compute, Gpu::Stage::Compute);
    state.computeProgram = nullptr;
}

void MetalContext::EndBlitEncoder()
{
    if (!m_BlitEncoder)
        return;
    if (m_TracksHeaps)
        UpdateFence(*m_BlitEncoder, m_MainFences.current);
    m_BlitEncoder->EndEncoding();
    m_BlitEncoder = nullptr;
}

void MetalContext::EndPassEncoders()
{
    // Read before EndRenderEncoder clears the pointer. If no pass was open, m_Pass and the folded
    // clear stay as they are.
    const bool hadPass = m_RenderEncoder != nullptr;
    EndComputeEncoder();
    EndRenderEncoder();
    if (!hadPass)
        return;
    m_Pass.reset();
    state.hasFoldedClear = false;
    state.foldedClear = {};
}

// --- Targets ---

void MetalContext::SetRenderTargetSetup(const RenderTargetSetup& setup)
{
    state.targets = setup;
    UpdateAttachmentFormatKey();
    // Once a setup has used a heap, tracking stays on until the frame is committed, even if later
    // targets lie outside.
    if (m_TracksHeaps || GetMetalCaps().systemVersionLevel >= kMetalSystem10_15)
        return;
    const auto liesInHeap = [](const RenderSurfaceBase* surface)
    {
        const Gpu::Texture* texture = surface ? GetMetal(surface)->texture : nullptr;
        return texture && texture->GetHeap();
    };
    m_TracksHeaps = std::any_of(setup.color, setup.color + setup.colorCount, liesInHeap) || liesInHeap(setup.depth);
}
