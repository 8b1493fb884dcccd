/*
 * Records work on surfaces, render targets, buffers and compute programs as commands for the
 * render thread, and answers callers from the client's own records. Creation hands out a record at
 * once, and later commands name the object by that record. Where a result can't be known yet, a
 * method either reports success or waits for the render thread. Without serialization, several
 * calls go straight to the real device instead. Buffer writes come in pairs: BeginBufferWrite
 * leaves its state in the buffer, and EndBufferWrite takes it out again.
 */
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"

#include <atomic>
#include <cmath>
#include <cstddef>
#include <cstring>

// --- Render surfaces ---

void GfxDeviceClient::ResetSurface(ClientRenderSurface& surface, bool isColor)
{
    // Wipes the whole record, so the fields that must not have their defaults are set after it.
    surface = {};
    surface.label = kMemGfxThread;
    surface.dimension = kTexDim2D;
    surface.samples = 1;
    surface.isColor = isColor;
    surface.isClientRecord = true;
}

// The caller gets the record without waiting for a real surface. The command carries the same
// pointer, so the render thread knows which record is meant.
RenderSurfaceBase* GfxDeviceClient::AllocRenderSurface(bool isColor)
{
    auto* surface = NewWithLabel<ClientRenderSurface>(kMemGfxThread);
    ResetSurface(*surface, isColor);
    RecordAndSubmit<kGfxCmd_AllocRenderSurface>(surface, isColor);
    return surface;
}

// Shared by the four creation methods below. `source` is empty for a plain surface. For the two
// that create from another surface it holds that one, which the command takes between the record
// and the description.
template <GfxCommandID ID, class... Source>
bool GfxDeviceClient::CreateSurface(RenderSurfaceBase* surface, GraphicsFormat format, Source... source)
{
    // Done before recording, so that the record passed to the command has its texture ID already.
    m_RealDevice.EnsureRenderSurfaceTextureID(surface);
    RecordAndSubmit<ID>(static_cast<ClientRenderSurface*>(surface), source..., *surface, format);
    // With serialization the command may not have run yet, so the failure flag says nothing and
    // the answer is true. Otherwise the flag decides.
    return m_Serialize || !(surface->flags & kSurfaceCreateFailed);
}

bool GfxDeviceClient::CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format)
{
    return CreateSurface<kGfxCmd_CreateColorRenderSurfacePlatform>(surface, format);
}

bool GfxDeviceClient::CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format)
{
    return CreateSurface<kGfxCmd_CreateDepthRenderSurfacePlatform>(surface, format);
}

bool GfxDeviceClient::CreateColorRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                           GraphicsFormat format)
{
    return CreateSurface<kGfxCmd_CreateColorRenderSurfacePlatformFrom>(surface, format, source);
}

bool GfxDeviceClient::CreateDepthRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                           GraphicsFormat format)
{
    return CreateSurface<kGfxCmd_CreateDepthRenderSurfacePlatformFrom>(surface, format, source);
}

bool GfxDeviceClient::CreateRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface, uint32_t view)
{
    // The real device can answer right away here, but it has to be given its own surface and not
    // the client's record.
    if (!m_Serialize)
        return m_RealDevice.CreateRenderSurfaceView(texture, ForRealDevice(m_RealDevice, surface), view);
    // The outcome isn't known when the command is recorded, so the caller is told that it worked.
    RecordAndSubmit<kGfxCmd_CreateRenderSurfaceView>(texture, surface, view);
    return true;
}

/// Copies everything but what makes it a record of the client: the render thread may look at that meanwhile.
static void CopyDescription(RenderSurfaceBase& destination, const RenderSurfaceBase& source)
{
    // The label belongs to the destination record. It lies in the range that memcpy overwrites, so
    // it is kept aside and put back.
    const MemLabelId label = destination.label;
    // Stops before isClientRecord, so that field and those behind it keep their values. This is
    // why isDiscarded has a line of its own. A new field must be placed on the right side of
    // isClientRecord.
    memcpy(&destination, &source, offsetof(RenderSurfaceBase, isClientRecord));
    destination.label = label;
    destination.isDiscarded = source.isDiscarded;
}

void GfxDeviceClient::CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source)
{
    // The client's copy changes at once, so later questions to the client see the new description.
    // The command does the same in its turn on the render thread.
    CopyDescription(*destination, *source);
    RecordAndSubmit<kGfxCmd_CopyRenderSurfaceDesc>(destination, source);
}

void GfxDeviceClient::ScaleRenderSurface(RenderSurfaceBase* surface, float scaleX, float scaleY)
{
    Record<kGfxCmd_ScaleRenderSurface>(surface, scaleX, scaleY);
    // Rounds up: a width of 101 at a scale of 0.5 is 50.5 and becomes 51. With a scale above zero,
    // a surface that has a size never shrinks to 0.
    surface->scaledWidth = uint16_t(std::ceil(surface->width * scaleX));
    surface->scaledHeight = uint16_t(std::ceil(surface->height * scaleY));
}

void GfxDeviceClient::DiscardContents(RenderSurfaceHandle& surface)
{
    if (!surface)
        return;
    // The old contents are no longer wanted, so the next use need not load them.
    // GrabIntoRenderTexture sets the opposite, because it has just filled the surface.
    surface->loadAction = kGfxLoadDontCare;
    RecordAndSubmit<kGfxCmd_DiscardContents>(surface);
}

void GfxDeviceClient::GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y,
                                            int width, int height)
{
    RecordAndSubmit<kGfxCmd_GrabIntoRenderTexture>(color, depth, x, y, width, height);
    // What was grabbed must survive the next time the surface is a target, even if its contents
    // were discarded before.
    if (color)
        color->loadAction = kGfxLoad;
}

void GfxDeviceClient::SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth)
{
    RecordAndSubmit<kGfxCmd_SetBackBufferColorDepthSurface>(color, depth, GetBackBufferRecords());
    // CopyDescription overwrites this pointer. The old one is put back if the new color surface
    // brings no resolve surface.
    RenderSurfaceBase* const previousResolve = m_BackBufferColor->resolveSurface;
    CopyDescription(*m_BackBufferColor, *color);
    if (!m_BackBufferColor->resolveSurface)
        m_BackBufferColor->resolveSurface = previousResolve;
    CopyDescription(*m_BackBufferDepth, *depth);
    // Comes after the copies, which may have overwritten it. The size check in
    // SetRenderTargetsImpl and IsRenderingToBackBuffer depend on this flag.
    m_BackBufferColor->isBackBuffer = m_BackBufferDepth->isBackBuffer = true;
}

// A handle stands for a surface that the real device has already.

RenderSurfaceBase* GfxDeviceClient::CreateSurfaceHandle()
{
    // No command is recorded for a handle. It stands for nothing until SetSurfaceHandle ties it to
    // a real surface.
    auto* surface = NewWithLabel<ClientRenderSurface>(kMemGfxDevice);
    ResetSurface(*surface, false);
    return surface;
}

void GfxDeviceClient::SetSurfaceHandle(RenderSurfaceBase** handle, RenderSurfaceBase* real, uint32_t)
{
    // The description is copied as it is now. If the real surface changes later, the handle has to
    // be set again to show it.
    CopyDescription(**handle, *real);
    static_cast<ClientRenderSurface*>(*handle)->real = real;
}

void GfxDeviceClient::DestroySurfaceHandle(RenderSurfaceBase** handle)
{
    // The label must be the one from CreateSurfaceHandle. The record's own label is no help, since
    // ResetSurface sets that to kMemGfxThread.
    DeleteWithLabel(static_cast<ClientRenderSurface*>(*handle), kMemGfxDevice);
    *handle = nullptr;
}

// --- Render targets ---

void GfxDeviceClient::SetRenderTargetsImpl(const RenderTargetSetup& setup)
{
    // copy_n returns the place after the last copied color, and the rest is filled with null from
    // there. With no colors at all, entry 0 is null, which GetTargetSize and
    // IsRenderingToBackBuffer test for.
    std::fill(std::copy_n(setup.color, setup.colorCount, m_ActiveColors), std::end(m_ActiveColors), nullptr);
    m_ActiveColorCount = int32_t(setup.colorCount);
    m_ActiveDepth = setup.depth;

    const RenderSurfaceBase* color = m_ActiveColors[0];
    const RenderSurfaceBase* depth = m_ActiveDepth;
    // Back buffers are left out, because their records may have a size of 0 (see GetTargetSize). A
    // mismatch is only logged; the targets are set all the same.
    if (color && depth && !color->isBackBuffer && !depth->isBackBuffer &&
        (color->width != depth->width || color->height != depth->height))
    {
        const auto getName = [](const RenderSurfaceBase& surface)
        {
            const Texture* texture = Texture::FindTextureByID(surface.textureID);
            return texture ? texture->GetName() : "null";
        };
        LogError("Dimensions of color surface (\"%s\") do not match dimensions of depth surface (\"%s\"): (%u, %u) != "
                 "(%u, %u)",
                 getName(*color), getName(*depth), color->width, color->height, depth->width, depth->height);
    }
    RecordAndSubmit<kGfxCmd_SetRenderTargets>(setup);
}

RenderSurfaceHandle GfxDeviceClient::GetActiveRenderColorSurface(uint32_t index)
{
    if (!IsInsideRenderPass())
        return m_ActiveColors[index];
    // Inside a pass, `index` counts the colors of the current subpass, and these are indices into
    // the attachments. With colors {2, 0}, index 0 gives the surface of attachment 2, and index 2
    // gives null.
    const dynamic_array<uint32_t>& colors = m_CurrentRenderPass.subPasses[m_CurrentSubPass].colors;
    return index < colors.size() ? m_CurrentRenderPass.attachments[colors[index]].surface : nullptr;
}

RenderSurfaceHandle GfxDeviceClient::GetActiveRenderDepthSurface()
{
    if (!IsInsideRenderPass())
        return m_ActiveDepth;
    // A negative index means that the pass has no depth attachment.
    const int32_t depth = m_CurrentRenderPass.depthAttachment;
    return depth < 0 ? nullptr : m_CurrentRenderPass.attachments[depth].surface;
}

int32_t GfxDeviceClient::GetActiveRenderTargetCount()
{
    return IsInsideRenderPass() ? int32_t(m_CurrentRenderPass.subPasses[m_CurrentSubPass].colors.size())
                                : m_ActiveColorCount;
}

// The member pointer chooses between width and height, so both share the same rules. Without a
// color target the size is 0.
uint32_t GfxDeviceClient::GetTargetSize(uint16_t RenderSurfaceBase::*size, float scale)
{
    auto* color = static_cast<ClientRenderSurface*>(m_ActiveColors[0]);
    if (!color)
        return 0;
    uint32_t value = color->*size;
    // The load is atomic because `real` may be set by another thread meanwhile. As long as it is
    // null, the size stays 0.
    if (value == 0) // the back buffer is as large as the window
        if (const RenderSurfaceBase* real = std::atomic_ref(color->real).load(std::memory_order_acquire))
            value = real->*size;
    // Rounds up as ScaleRenderSurface does: 1001 at a scale of 0.5 gives 501.
    return color->flags & kSurfaceCreateDynamicallyScaled ? uint32_t(std::ceil(value * scale)) : value;
}

uint32_t GfxDeviceClient::GetCurrentTargetWidth()
{
    return GetTargetSize(&RenderSurfaceBase::width, GetScalableBufferManager().GetWidthScaleFactor());
}

uint32_t GfxDeviceClient::GetCurrentTargetHeight()
{
    return GetTargetSize(&RenderSurfaceBase::height, GetScalableBufferManager().GetHeightScaleFactor());
}

bool GfxDeviceClient::IsRenderingToBackBuffer()
{
    return m_ActiveColors[0] && m_ActiveColors[0]->isBackBuffer;
}

void GfxDeviceClient::BeginRenderPassImpl(const RenderPassSetup& setup)
{
    // NextSubPassImpl and EndRenderPassImpl test the same capability. A pass must go on and end in
    // the way it began, so the three have to change together.
    if (!GetGraphicsCaps().m_HasNativeRenderPass)
        return GfxDevice::BeginRenderPassImpl(setup); // makes the pass of ordinary target changes

    // The resolve surfaces are read now, in the order of the attachments, so that entry i belongs
    // to attachment i.
    dynamic_array<RenderSurfaceBase*> resolves(kMemTempAlloc);
    for (const RenderPassAttachment& attachment : setup.attachments)
        resolves.push_back(attachment.surface->resolveSurface);
    RecordAndSubmit<kGfxCmd_BeginRenderPass>(setup, resolves.data());
}

void GfxDeviceClient::NextSubPassImpl()
{
    if (GetGraphicsCaps().m_HasNativeRenderPass)
        RecordAndSubmit<kGfxCmd_NextSubPass>();
    else
        GfxDevice::NextSubPassImpl();
}

void GfxDeviceClient::EndRenderPassImpl()
{
    if (GetGraphicsCaps().m_HasNativeRenderPass)
        RecordAndSubmit<kGfxCmd_EndRenderPass>();
    else
        GfxDevice::EndRenderPassImpl();
}

// --- Buffers ---

void GfxDeviceClient::AllocateBufferUploadMemory(void** outBlocks, const size_t* sizes, size_t count)
{
    // SubmitBufferUploads makes the same choice by m_Threaded. Blocks must go back to the side
    // that allocated them.
    if (m_Threaded)
        GfxDevice::AllocateBufferUploadMemory(outBlocks, sizes, count);
    else
        m_RealDevice.AllocateBufferUploadMemory(outBlocks, sizes, count);
}

void GfxDeviceClient::SubmitBufferUploads(JobFence& fence, void* const* blocks, ConstantBuffer* const* buffers,
                                          const size_t* sizes, size_t count)
{
    if (!m_Threaded)
        return m_RealDevice.SubmitBufferUploads(fence, blocks, buffers, sizes, count);
    RecordAndSubmit<kGfxCmd_SubmitBufferUploads>(fence, count, blocks, buffers, sizes);
    // The command has taken the fence over. The caller's copy is emptied without waiting, so that
    // nobody syncs on it here.
    ClearFenceWithoutSync(fence);
}

void GfxDeviceClient::UpdateBufferRanges(GfxBuffer* buffer, const GfxBufferRange* ranges, int32_t count, size_t begin,
                                         size_t end)
{
    if (!m_Serialize)
        return m_RealDevice.UpdateBufferRanges(buffer, ranges, count, begin, end);
    count = std::max(count, 0);
    // The payload has two 32-bit numbers for each range, then the bytes of all ranges. Two ranges
    // of 16 and 48 bytes need 2 * 8 + 64 = 80 bytes. A negative count has become 0 by now, so it
    // can't wrap around in this product.
    size_t size = count * sizeof(uint32_t[2]);
    for (int32_t i = 0; i < count; ++i)
        size += ranges[i].size;
    // From here on BeginBufferWrite sees that a write is on its way, and doesn't map the buffer.
    ++g_QueuedBufferWrites;
    RecordAndSubmit<kGfxCmd_UpdateBufferRanges>(buffer, count, begin, end, ranges, size);
}

void* GfxDeviceClient::BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size)
{
    GfxBuffer::StagedWrite& write = buffer->stagedWrite;
    // If the last write was begun but never ended, its block is freed here and would leak
    // otherwise.
    DropStagedWrite(write);
    if (!m_Serialize)
        return m_RealDevice.BeginBufferWrite(buffer, offset, size);
    // Writes directly into the buffer only if no write is queued. Otherwise the new bytes would
    // get there before older ones that still wait in the queue.
    void* const mapping =
        g_QueuedBufferWrites == 0 ? m_RealDevice.BeginBufferWriteThreadable(buffer, offset, size) : nullptr;
    if (mapping)
    {
        write.isMapped = true;
        return mapping;
    }
    const size_t bufferSize = buffer->GetDesc().size;
    // A size of 0 means all the rest: with 256 bytes in the buffer and an offset of 64, it becomes
    // 192. The clamp in EndBufferWrite needs the true size.
    if (size == 0 && offset < bufferSize)
        size = bufferSize - offset;
    write = {AllocateWithLabel(size, 32, kMemTempJobAlloc), offset, size};
    SubmitCommands(); // while the caller writes
    return write.data;
}

void GfxDeviceClient::EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten)
{
    // Takes the state out of the buffer, so that the next write starts afresh and DropStagedWrite
    // can't free a block that a command still needs.
    const GfxBuffer::StagedWrite write = std::exchange(buffer->stagedWrite, {});
    // If the real device can't end the mapping on this thread, the code goes on and queues the end
    // of the write without a block.
    if (write.isMapped && m_RealDevice.EndBufferWriteThreadable(buffer, bytesWritten))
        return;
    // Nothing was written, so no command is needed and the block can go at once.
    if (write.data && bytesWritten == 0)
        return FreeWithLabel(write.data, kMemTempJobAlloc);
    ++g_QueuedBufferWrites;
    // The block's address travels in the command, so it must not be freed here. The length is held
    // to the size of the block, even if the caller claims to have written more.
    if (write.data)
        RecordAndSubmit<kGfxCmd_EndBufferWrite>(buffer, write.offset, std::min(bytesWritten, write.size),
                                                uint64_t(write.data));
    else
        RecordAndSubmit<kGfxCmd_EndBufferWrite>(buffer, write.offset, bytesWritten,
                                                GfxCommand<kGfxCmd_EndBufferWrite>::kNoBlock);
}

void GfxDeviceClient::DropStagedWrite(GfxBuffer::StagedWrite& write)
{
    FreeWithLabel(write.data, kMemTempJobAlloc);
    write = {};
}

void GfxDeviceClient::DeleteBuffer(GfxBuffer* buffer)
{
    constexpr uint32_t kReadByShaders = kGfxBufferComputeMask | kGfxBufferConstant;
    // The bit test binds more tightly than the logical one, so this waits only if jobs are
    // unfinished and the buffer is a compute or constant buffer.
    if (m_HasUnfinishedJobs && buffer->GetDesc().target & kReadByShaders) // jobs may still ask for it
        SyncRenderJobs();
    DropStagedWrite(buffer->stagedWrite);
    RecordAndSubmit<kGfxCmd_DeleteBuffer>(buffer);
}

// --- Compute ---

bool GfxDeviceClient::HasRandomWriteTargetsBound()
{
    return m_HasRandomWriteTargets && GetGraphicsCaps().m_MaxRandomWriteTargets > 0;
}

ComputeProgramHandle GfxDeviceClient::CreateComputeProgram(const void* code, size_t size, const char* name)
{
    auto* program = NewWithLabel<ClientComputeProgram>(kMemGfxThread);
    // The name's length includes its final zero, so "Blur" gives 5. A length of 0 means that there
    // is no name.
    RecordAndSubmit<kGfxCmd_CreateComputeProgram>(program, name ? strlen(name) + 1 : 0, name, size, code);
    return program;
}

void GfxDeviceClient::DestroyComputeProgram(ComputeProgramHandle& program)
{
    if (program)
        RecordAndSubmit<kGfxCmd_DestroyComputeProgram>(static_cast<ClientComputeProgram*>(program));
    program = nullptr;
}

bool GfxDeviceClient::ResolveComputeProgramResources(ComputeProgramHandle program, ComputeShaderKernel* kernel,
                                                     dynamic_array<ComputeShaderCB>* constantBuffers,
                                                     dynamic_array<ComputeUniform>* uniforms, bool isResolved)
{
    bool result = false;
    // The command writes its results through pointers to this stack frame and to the caller's
    // arrays, so it has to be finished before the return. Without a program the answer is false
    // and nothing is recorded.
    if (program)
        RecordAndWait<kGfxCmd_ResolveComputeProgramResources>(program, kernel, constantBuffers, uniforms, isResolved,
                                                              &result);
    return result;
}

void GfxDeviceClient::CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out)
{
    dynamic_array<ClientConstantBuffer*> buffers(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
    {
        // The caller gets usable records at once, while one command has the real buffers made for
        // all of them.
        buffers.push_back(NewWithLabel<ClientConstantBuffer>(kMemGfxThread, sizes[i]));
        out[i] = buffers.back();
    }
    RecordAndSubmit<kGfxCmd_CreateComputeConstantBuffers>(count, buffers.data());
}

void GfxDeviceClient::DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers)
{
    dynamic_array<ClientConstantBuffer*> records(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        records.push_back(static_cast<ClientConstantBuffer*>(std::exchange(buffers[i], nullptr)));
    RecordAndSubmit<kGfxCmd_DestroyComputeConstantBuffers>(count, records.data());
}

void GfxDeviceClient::UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                                   size_t dataSize, const void* data, const uint32_t* sizes,
                                                   const uint32_t* offsets, const int32_t* bindings)
{
    if (count == 0)
        return;
    // The command has arrays of fixed size, and the copies below would run past their ends with
    // more buffers than this.
    if (count > kMaxComputeConstantBuffers)
    {
        LogError("A compute program cannot have more than %u constant buffers", kMaxComputeConstantBuffers);
        return;
    }
    GfxCommand<kGfxCmd_UpdateComputeConstantBuffers> command = {count, dirtyMask};
    std::copy_n(buffers, count, command.buffers);
    std::copy_n(sizes, count, command.sizes);
    std::copy_n(offsets, count, command.offsets);
    std::copy_n(bindings, count, command.bindings);
    command.size = dataSize;
    command.source = data;
    RecordAndSubmit<kGfxCmd_UpdateComputeConstantBuffers>(command);
}
