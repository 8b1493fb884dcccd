/*
 * Hands out Metal encoders and commits the command buffers behind them. Render, blit and
 * BeginComputeEncoder work share the frame's buffer, where only one encoder may be open, so
 * opening one kind ends the others. Uploads, state changes and GetComputeEncoder use buffers of
 * their own and can be recorded without ending a render pass. Encoders are ended before their
 * buffer is committed, as Metal demands.
 */
#include "Platform/Metal/GfxDeviceMetal.h"

#include <utility>

// Provisional: without fences, labels, debug groups and samples.

void MetalContext::SetDevice(GfxDeviceMetalBase* device)
{
    m_Device = device;
}

void MetalContext::CopyMetalContextState(const MetalContext& main) {}

void MetalContext::Reset() {}

void MetalContext::ForgetEncoders() {}

// --- Command buffers ---

Gpu::CommandBuffer* MetalContext::GetCommandBuffer(bool create)
{
    // Without create, the result is null if no buffer has been started.
    m_Queue = GetGlobalCommandQueue();
    if (!m_Frame && create)
        CreateCommandBuffer();
    return m_Frame;
}

void MetalContext::CreateCommandBuffer()
{
    m_Frame = m_Queue->NewCommandBuffer();
}

void MetalContext::Commit(MetalWait wait)
{
    EndBlitEncoder();
    EndComputeEncoder();
    if (m_RenderEncoder)
        EndRenderEncoder();
    // Uploads go ahead of the frame, whose commands may read them. State changes are not included;
    // they need CommitStateChangeWork.
    CommitUploadCommandBuffer();
    // Only the last buffer carries the wait: the compute buffer gets it if no frame buffer
    // follows.
    if (m_Compute)
        m_Device->CommitCommandBuffer(std::exchange(m_Compute, nullptr), m_Frame ? MetalWait::None : wait);
    if (m_Frame)
        m_Device->CommitCommandBuffer(std::exchange(m_Frame, nullptr), wait);
}

// An open render encoder puts the commit off until EndRenderEncoder; otherwise it happens at once.
void MetalContext::RequestCommit()
{
    m_IsCommitRequested = m_RenderEncoder != nullptr;
    if (!m_IsCommitRequested)
        Commit(MetalWait::None);
}

void MetalContext::CommitUploadCommandBuffer()
{
    if (const auto encoder = std::exchange(m_UploadEncoder, nullptr))
        encoder->EndEncoding();
    m_UploadCount = 0;
    if (m_Upload)
        GetMainMetalDevice()->CommitCommandBuffer(std::exchange(m_Upload, nullptr), MetalWait::None);
}

void MetalContext::CountUpload()
{
    constexpr uint32_t kMostUploads = 50;
    // The 50th upload commits the batch, which also sets the count back to 0.
    if (++m_UploadCount >= kMostUploads)
        CommitUploadCommandBuffer();
}

void MetalContext::CommitStateChangeWork()
{
    if (const auto encoder = std::exchange(m_StateEncoder, nullptr))
        encoder->EndEncoding();
    if (m_StateChange)
        GetMainMetalDevice()->CommitCommandBuffer(std::exchange(m_StateChange, nullptr), MetalWait::None);
}

// --- Encoders ---

Gpu::ComputeCommandEncoder* MetalContext::BeginComputeEncoder()
{
    if (!m_ComputeEncoder)
    {
        EndBlitEncoder();
        if (m_RenderEncoder)
            EndRenderEncoder();
        m_ComputeEncoder = GetCommandBuffer()->NewComputeCommandEncoder();
    }
    return m_ComputeEncoder;
}

Gpu::ComputeCommandEncoder* MetalContext::GetComputeEncoder()
{
    if (!m_ComputeEncoder)
    {
        // A separate buffer, so unlike BeginComputeEncoder this leaves render and blit encoders
        // open. Commit sends it before the frame.
        if (!m_Compute)
            m_Compute = GetGlobalCommandQueue()->NewCommandBuffer();
        m_ComputeEncoder = m_Compute->NewComputeCommandEncoder();
    }
    return m_ComputeEncoder;
}

Gpu::BlitCommandEncoder* MetalContext::GetBlitEncoder()
{
    if (!m_BlitEncoder)
    {
        EndComputeEncoder();
        if (m_RenderEncoder)
            EndRenderEncoder();
        m_BlitEncoder = GetCommandBuffer()->NewBlitCommandEncoder();
    }
    return m_BlitEncoder;
}

Gpu::BlitCommandEncoder* MetalContext::GetUploadEncoder()
{
    if (!m_UploadEncoder)
    {
        if (!m_Upload)
            m_Upload = GetGlobalCommandQueue()->NewCommandBuffer();
        m_UploadEncoder = m_Upload->NewBlitCommandEncoder();
    }
    return m_UploadEncoder;
}

Gpu::ResourceStateCommandEncoder* MetalContext::GetStateEncoder()
{
    if (!m_StateEncoder)
    {
        if (!m_StateChange)
            m_StateChange = GetGlobalCommandQueue()->NewCommandBuffer();
        m_StateEncoder = m_StateChange->NewResourceStateCommandEncoder();
    }
    return m_StateEncoder;
}

// Expects that no render encoder is open, because SetRenderEncoder replaces the pointer without
// ending the old one.
void MetalContext::BeginRenderEncoder(const Gpu::RenderPassDescriptor& pass)
{
    EndBlitEncoder();
    EndComputeEncoder();
    m_Pass = pass;
    SetRenderEncoder(GetCommandBuffer()->NewRenderCommandEncoder(pass));
}

void MetalContext::SetRenderEncoder(Gpu::RenderCommandEncoder* encoder)
{
    m_RenderEncoder = encoder;
}

void MetalContext::EndRenderEncoder()
{
    if (const auto encoder = std::exchange(m_RenderEncoder, nullptr))
        encoder->EndEncoding();
    // The request is taken back before Commit runs, so it is carried out once.
    if (std::exchange(m_IsCommitRequested, false))
        Commit(MetalWait::None);
}

void MetalContext::EndComputeEncoder()
{
    if (const auto encoder = std::exchange(m_ComputeEncoder, nullptr))
        encoder->EndEncoding();
    // A new encoder starts without a pipeline, so the program must count as unset and be bound
    // again.
    state.computeProgram = nullptr;
}

void MetalContext::EndBlitEncoder()
{
    if (const auto encoder = std::exchange(m_BlitEncoder, nullptr))
        encoder->EndEncoding();
}

void MetalContext::EndPassEncoders()
{
    EndComputeEncoder();
    // Without a render encoder the folded clear stays, as no pass has carried it out yet.
    if (!m_RenderEncoder)
        return;
    EndRenderEncoder();
    m_Pass.reset();
    state.hasFoldedClear = false;
}

void MetalContext::SetRenderTargetSetup(const RenderTargetSetup& setup) {}

MetalContext::MetalContext() = default;
MetalContext::~MetalContext() = default;
