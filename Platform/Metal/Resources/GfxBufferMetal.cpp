/*
 * Keeps a buffer's bytes as a list of versions, found by the device's command sequence, so that a
 * write between draws leaves earlier draws their data. Initialize picks the memory options and
 * pushes the first version; the other calls find nothing before it. BeginWrite takes the current
 * version or pushes a new one, and EndWrite reports the modified bytes or records the copies that
 * fill the target. GetSlice notes a use, which the next write consults. Copies go to the upload
 * encoder, or into the frame's own commands where their order among the draws matters.
 */
#include "Platform/Metal/Resources/GfxBufferMetal.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalHeapManager.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <cstring>
#include <vector>

/// Memory of old versions, for the next ones: most buffers that change do so in every frame.
class GfxBufferMetal::SpareMemory
{
public:
    void Add(const Gpu::Ref<Gpu::Buffer>& buffer)
    {
        // A third buffer is not stored and its reference simply goes, so a buffer that is no
        // longer written holds on to two old ones at most.
        constexpr size_t kMost = 2;
        Mutex::AutoLock lock(m_Mutex);
        if (m_Buffers.size() < kMost)
            m_Buffers.push_back(buffer);
    }
    // Gives an empty reference when nothing is spare, and NewStorage then allocates. Initialize
    // makes this object for one buffer alone, so what is taken has that buffer's length and
    // options.
    Gpu::Ref<Gpu::Buffer> Take()
    {
        Mutex::AutoLock lock(m_Mutex);
        if (m_Buffers.empty())
            return {};
        Gpu::Ref<Gpu::Buffer> buffer = std::move(m_Buffers.back());
        m_Buffers.pop_back();
        return buffer;
    }

private:
    Mutex m_Mutex;
    std::vector<Gpu::Ref<Gpu::Buffer>> m_Buffers;
};

/// The bytes from one step of the commands on.
class GfxBufferMetal::Version final : public FrameVersionedList::Version
{
public:
    Version(CommandSequence sequence, MetalBufferSlice memory, std::shared_ptr<SpareMemory> spareMemory)
        : FrameVersionedList::Version(sequence.value)
        , sequence(sequence)
        , storage(std::move(memory))
        , m_SpareMemory(std::move(spareMemory))
    {
    }
    ~Version() override
    {
        // Memory is reused if Use was never called on this version, or if its last frame lies
        // before the completed one. With a last use in frame 7, a completed frame of 7 is not
        // enough, but 8 is. Otherwise the CPU could write new bytes where the GPU still reads the
        // old ones.
        if (m_SpareMemory && (!isInCommands || lastUse.load() < GetCompletedFrame()))
            m_SpareMemory->Add(storage.buffer);
    }
    void Release() override { DeleteWithLabel(this, kMemGfxDevice); }

    /// Notes that commands which are recorded now use it. Each draw comes here, and mostly there is nothing new to
    /// write.
    void Use()
    {
        const SubmittedFrame frame = GetCurrentFrame();
        // Loading first keeps the threads of a parallel pass from fighting over the cache line
        // when the value is already right.
        if (lastUse.load(std::memory_order_relaxed) != frame)
            lastUse.store(frame, std::memory_order_relaxed);
        if (!isInCommands.load(std::memory_order_relaxed))
            isInCommands.store(true, std::memory_order_relaxed);
    }

    // BeginWrite compares it with the current step: commands of the steps in between may count on
    // these bytes.
    const CommandSequence sequence;
    const MetalBufferSlice storage;
    // The threads that draw a pass together all write these.
    std::atomic<SubmittedFrame> lastUse = GetCurrentFrame();
    // Stays true once Use has set it; a finished frame is told by lastUse instead.
    std::atomic<bool> isInCommands = false;
    // While true, the CPU's view of the bytes may be stale. MarkWrittenByGpu sets it, BeginWrite
    // hands it on to a version whose rest the GPU copies, and Read clears it after waiting.
    std::atomic<bool> isWrittenByGpu = false;

private:
    // Shared, so that a version which is released after its buffer has gone can still give its
    // memory back.
    const std::shared_ptr<SpareMemory> m_SpareMemory;
};

namespace
{
MetalContext& GetContext()
{
    return GetCurrentMetalDevice()->GetContext();
}

MetalBufferSlice AllocateStaging(uint64_t size)
{
    return GetMainMetalDevice()->GetScratch().AllocateScratch(size);
}

/// Copies in the frame's own commands, after all that was drawn so far.
Gpu::BlitCommandEncoder& GetFrameEncoder()
{
    // A Metal command buffer has one open encoder at a time, so the render encoder must end before
    // the blit encoder can begin.
    GetCurrentMetalDevice()->EndRenderEncoding();
    return *GetContext().GetBlitEncoder();
}

/// Offsets count from the slices' beginnings.
struct BufferCopy
{
    const MetalBufferSlice& from;
    uint64_t fromOffset = 0;
    const MetalBufferSlice& to;
    uint64_t toOffset = 0;
    uint64_t size;
    bool isInFrame = false; ///< after all that was drawn so far; else before the frame
};

void CopyOnGpu(const BufferCopy& copy)
{
    // EndWrite relies on this: a write that begins at 0 or reaches the end leaves an empty piece
    // before or after it.
    if (copy.size == 0)
        return;
    Gpu::BlitCommandEncoder& encoder = copy.isInFrame ? GetFrameEncoder() : *GetContext().GetUploadEncoder();
    encoder.Copy(copy.from.buffer, copy.from.offset + copy.fromOffset, copy.to.buffer, copy.to.offset + copy.toOffset,
                 copy.size);
    if (!copy.isInFrame)
        GetContext().CountUpload();
}

Gpu::ResourceOptions ChooseBufferOptions(const GfxBufferDesc& desc)
{
    // Write-combined memory makes the CPU's writes fast and its reads slow, which suits bytes that
    // the CPU fills and the GPU reads.
    if (desc.mode == kGfxBufferModeInPlace && !(desc.target & kGfxBufferComputeMask))
        return Gpu::MakeResourceOptions(Gpu::StorageMode::Shared, Gpu::CpuCacheMode::WriteCombined);
    GfxDeviceMetalBase* const device = GetCurrentMetalDevice();
    // Buffers that change, or that are made while a pass is open, get managed memory. AddVersion
    // fills that with a plain memcpy, so no copy has to be recorded.
    if (desc.mode != kGfxBufferModeImmutable || device->GetContext().GetRenderEncoder() ||
        device->GetParallelRenderCommandEncoder())
        return Gpu::kStorageModeManaged;
    const MetalCaps& caps = GetMetalCaps();
    // Apple and Intel GPUs use the same memory as the CPU, so shared storage costs them nothing.
    // On others, private memory is the fast one, and AddVersion has to fill it through staging.
    return Gpu::MakeResourceOptions(caps.isAppleGpu || caps.isIntelGpu ? Gpu::StorageMode::Shared
                                                                       : Gpu::StorageMode::Private,
                                    Gpu::CpuCacheMode::Default,
                                    caps.systemVersionLevel >= kMetalSystem10_15 ? Gpu::HazardTrackingMode::Tracked
                                                                                 : Gpu::HazardTrackingMode::Default);
}
} // namespace

GfxBufferMetal::GfxBufferMetal(const GfxBufferDesc& desc) : GfxBuffer(desc), m_Versions(*FrameVersionedList::Create())
{
}

GfxBufferMetal::~GfxBufferMetal()
{
    s_BufferResources.ForgetResource(GetResourcePlace(m_Desc.id), reinterpret_cast<uintptr_t>(this));
    m_Versions.Close();
}

// --- Versions ---

void GfxBufferMetal::Initialize(const void* data)
{
    // Metal can't make a buffer of 0 bytes, so it gets one. The data is dropped along with it, or
    // memcpy would read a byte that the caller never offered.
    if (m_Desc.size == 0)
    {
        PrintfConsole("Metal: buffer with 0 size was requested\n");
        m_Desc.size = 1;
        data = nullptr;
    }
    m_Options = ChooseBufferOptions(m_Desc);
    if (m_Desc.mode == kGfxBufferModeDiscard || m_Desc.mode == kGfxBufferModeAppend)
        m_SpareMemory = std::make_shared<SpareMemory>();
    // Name and counter are set before AddVersion, because Label, which is called there, applies
    // the name to both the storage and the counter.
    if (m_Desc.target & (kGfxBufferComputeMask | kGfxBufferConstant))
        m_Name = core::Format("Compute_%d", m_Desc.id);
    if (m_Desc.target & (kGfxBufferAppend | kGfxBufferCounter))
        SetBufferCounterBuffer();
    AddVersion(data);
    // Comes after AddVersion, so that whoever finds the buffer through the table does not meet one
    // that has yet to be initialized.
    s_BufferResources.SetResource(GetResourcePlace(m_Desc.id), reinterpret_cast<uintptr_t>(this));
}

Gpu::Ref<Gpu::Buffer> GfxBufferMetal::NewStorage(uint64_t length) const
{
    const bool isTracked = Gpu::GetHazardTrackingMode(m_Options) == Gpu::HazardTrackingMode::Tracked;
    const bool isForHeaps = Gpu::GetStorageMode(m_Options) == Gpu::StorageMode::Private || GetMetalCaps().isAppleGpu;
    Gpu::Ref<Gpu::Buffer> buffer = m_SpareMemory ? m_SpareMemory->Take() : nullptr;
    // When the heap gives nothing, buffer is empty and the return below makes a plain one instead.
    if (isTracked && isForHeaps && !(m_Desc.target & kGfxBufferComputeMask))
        buffer = GetMainMetalDevice()->GetHeaps().AllocateHeapBuffer(length, m_Options, false);
    return buffer ? buffer : NewMetalBuffer(nullptr, length, m_Options);
}

/// Others see it when the data is there. Null when there is no memory.
GfxBufferMetal::Version* GfxBufferMetal::AddVersion(const void* data)
{
    const bool isPrivate = Gpu::GetStorageMode(m_Options) == Gpu::StorageMode::Private;
    const uint64_t length = isPrivate ? RoundUp(m_Desc.size, 4) : m_Desc.size; // copies take words
    const MetalBufferSlice storage = {NewStorage(length), 0, length};
    // Leaves before Push, so after a failure the list still ends with the version that it had.
    if (!storage.buffer)
        return nullptr;
    Label(storage);
    const MetalBufferSlice staging = data && isPrivate ? AllocateStaging(m_Desc.size) : MetalBufferSlice();
    // The CPU writes straight into managed or shared storage, but into staging for private
    // storage. Without data for private storage this is an empty slice, hence the test for a
    // buffer below.
    const MetalBufferSlice& written = isPrivate ? staging : storage;
    if (data && written.buffer)
    {
        memcpy(written.GetContents(), data, m_Desc.size);
        // Managed memory has a copy on either side; unless told of the range, the GPU may go on
        // with its old bytes.
        written.DidModifyRange(0, m_Desc.size);
    }
    if (staging.buffer)
        CopyOnGpu({.from = staging, .to = storage, .size = m_Desc.size});

    // It carries the step that is being recorded, so GetVersion finds it from this step on while
    // earlier steps keep theirs.
    auto* const version =
        NewWithLabel<Version>(kMemGfxDevice, GetCurrentMetalDevice()->GetCommandSequence(), storage, m_SpareMemory);
    m_Versions.Push(version);
    return version;
}

/// The version for the current step. Null before Initialize.
GfxBufferMetal::Version* GfxBufferMetal::GetVersion() const
{
    return static_cast<Version*>(m_Versions.Find(GetCurrentMetalDevice()->GetCommandSequence().value));
}

void GfxBufferMetal::SetName(const char* name)
{
    // Stored for the versions to come, which AddVersion labels; only the current one is labelled
    // here.
    m_Name = name;
    if (const Version* const version = GetVersion())
        Label(version->storage);
}

void GfxBufferMetal::Label(const MetalBufferSlice& storage) const
{
    if (m_Name.empty())
        return;
    storage.buffer->label = m_Name.c_str();
    if (m_Counter)
        m_Counter->label = storage.buffer->label + "/Counter";
}

bool GfxBufferMetal::IsBusy(bool& isCompleted)
{
    // The largest sequence asks for the newest version whatever step is being recorded, so no
    // current device is needed.
    const auto* const newest = static_cast<const Version*>(m_Versions.Find(UINT64_MAX)); // from any thread
    isCompleted = !newest || newest->lastUse.load() < GetCompletedFrame();
    return !isCompleted;
}

// Before Initialize this is an empty slice, so test its buffer. Asking alone counts as a use: in
// the modes that have versions, the next write that starts at 0 then goes to new memory, even if
// the slice never reached an encoder.
const MetalBufferSlice& GfxBufferMetal::GetSlice()
{
    static const MetalBufferSlice s_None;
    Version* const version = GetVersion();
    if (!version)
        return s_None;
    version->Use();
    return version->storage;
}

// From here on Read waits for the GPU, and a partial write lets the GPU copy the rest in the
// frame's order, since the CPU may not see those bytes yet.
void GfxBufferMetal::MarkWrittenByGpu()
{
    if (Version* const version = GetVersion())
        version->isWrittenByGpu = true;
}

// --- Writing and reading ---

/// Whether what was there before must stay as it is.
static bool NeedsNewVersion(GfxBufferMode mode, uint64_t offset, bool isStillNeeded)
{
    // In append mode, a write at offset 256 goes behind what draws already use and stays in the
    // same version. A write at 0 starts over and needs a new one if the old is still needed.
    if (mode == kGfxBufferModeInPlace || (mode == kGfxBufferModeAppend && offset > 0))
        return false; // the caller sees to it that nobody reads there
    return isStillNeeded;
}

void* GfxBufferMetal::BeginWrite(uint64_t offset, uint64_t size)
{
    Version* version = GetVersion();
    // Subtracting avoids the overflow that offset + size could have. In a buffer of 100 bytes,
    // offset 90 leaves 10, so a size of 20 is refused.
    if (!version || offset > m_Desc.size || size > m_Desc.size - offset)
        return nullptr;
    PendingWrite write = {version->storage, offset, size == 0 ? m_Desc.size - offset : size};
    // The old bytes are needed if commands took them, if the GPU wrote them, or if they come from
    // an earlier step. A second write in the same step, with no use in between, goes into the same
    // memory.
    const bool isStillNeeded = version->isInCommands || version->isWrittenByGpu ||
                               version->sequence < GetCurrentMetalDevice()->GetCommandSequence();
    if (NeedsNewVersion(m_Desc.mode, offset, isStillNeeded))
    {
        // A write of the whole buffer leaves nothing to keep, and an append buffer that starts
        // over drops its old contents.
        const bool keepsRest = write.size != m_Desc.size && m_Desc.mode != kGfxBufferModeAppend;
        // The CPU can't copy bytes that the GPU may still be writing, nor those in memory that it
        // can't reach.
        const bool isCopiedByGpu = keepsRest && (version->isWrittenByGpu || !version->storage.GetContents());
        const bool isWrittenByGpu = version->isWrittenByGpu;
        const MetalBufferSlice previous = version->storage; // the version may go with the next one
        // The copy is recorded only in EndWrite. Without this note, the old version could hand its
        // memory to SpareMemory before then.
        if (isCopiedByGpu)
            version->Use();
        version = AddVersion(nullptr);
        if (!version)
            return nullptr;
        write.target = version->storage;
        if (isCopiedByGpu)
        {
            write.previous = previous;
            // Bytes that the GPU wrote are copied within the frame, so the CPU can't see them in
            // the new version either, and the flag passes on.
            write.isPreviousOfFrame = version->isWrittenByGpu = isWrittenByGpu;
        }
        else if (keepsRest)
        {
            // Copies the range that is about to be written as well; the caller overwrites it
            // afterwards. EndWrite must then report the whole target as modified.
            memcpy(write.target.GetContents(), previous.GetContents(), m_Desc.size);
            write.isWholeDirty = true;
        }
    }
    // Makes IsBusy count the write, yet leaves isInCommands alone, so that another write in this
    // step needs no new version.
    version->lastUse = GetCurrentFrame();
    if (!write.target.GetContents())
        write.staging = AllocateStaging(write.size);
    uint8_t* const contents = write.staging.buffer ? write.staging.GetContents() : write.target.GetContents();
    m_Write = std::move(write);
    // Staging holds just the written range, so its pointer starts at 0. For a write at offset 64,
    // the target's pointer is moved by 64 instead.
    return m_Write->staging.buffer || !contents ? contents : contents + offset;
}

void GfxBufferMetal::EndWrite(uint64_t bytesWritten)
{
    // Without a successful BeginWrite there is nothing to end. Moving m_Write out and resetting it
    // makes a second call harmless, too.
    if (!m_Write)
        return;
    const PendingWrite write = std::move(*m_Write);
    m_Write.reset();
    const uint64_t size = std::min(bytesWritten, write.size);
    if (write.staging.buffer)
    {
        write.staging.DidModifyRange(0, size);
        CopyOnGpu({.from = write.staging, .to = write.target, .toOffset = write.offset, .size = size});
    }
    else if (write.isWholeDirty)
        write.target.DidModifyRange(0, write.target.length);
    else
        write.target.DidModifyRange(write.offset, size);

    if (!write.previous.buffer)
        return;
    // If 30 bytes were written at 20 in a buffer of 100, the GPU copies 0 to 20 and 50 to 100 from
    // the previous version. If the caller wrote only 10 of them, the second piece begins at 30.
    // The pieces don't overlap the written bytes, so the order of the copies doesn't matter.
    const uint64_t end = write.offset + size;
    CopyOnGpu({.from = write.previous, .to = write.target, .size = write.offset, .isInFrame = write.isPreviousOfFrame});
    CopyOnGpu({.from = write.previous,
               .fromOffset = end,
               .to = write.target,
               .toOffset = end,
               .size = write.target.length - end,
               .isInFrame = write.isPreviousOfFrame});
}

void GfxBufferMetal::Write(const void* data, uint64_t size, uint64_t offset)
{
    // A size of 0 has to stop here, since BeginWrite would take it as everything up to the end.
    void* const target = data && size > 0 ? BeginWrite(offset, size) : nullptr;
    if (!target)
        return;
    memcpy(target, data, size);
    EndWrite(size);
}

void GfxBufferMetal::Read(void* destination, uint64_t size, uint64_t offset)
{
    Version* const version = GetVersion();
    // The destination is left untouched here, and nothing tells the caller.
    if (!version || offset >= m_Desc.size)
        return;
    size = std::min<uint64_t>(size, m_Desc.size - offset);
    const MetalBufferSlice& storage = version->storage;
    if (!storage.GetContents())
    {
        // Not a scratch buffer: what the CPU has begun to write there must not be overwritten.
        const MetalBufferSlice copy = {NewMetalBuffer(nullptr, size, Gpu::kStorageModeManaged), 0, size};
        if (!copy.buffer)
            return;
        // Recorded in the frame, so the copy sees what the commands before it wrote.
        CopyOnGpu({.from = storage, .fromOffset = offset, .to = copy, .size = size, .isInFrame = true});
        // Brings the GPU's bytes of managed memory to the CPU's side; it must be recorded before
        // Commit.
        GetContext().GetBlitEncoder()->Synchronize(copy.buffer);
        GetContext().Commit(MetalWait::Completed);
        version->isWrittenByGpu = false;
        memcpy(destination, copy.GetContents(), size);
        return;
    }
    // Tests and clears in one step, so further reads don't wait until the GPU is said to have
    // written again.
    if (version->isWrittenByGpu.exchange(false))
    {
        GetCurrentMetalDevice()->EndRenderEncoding();
        if (storage.buffer->GetStorageMode() == Gpu::StorageMode::Managed)
            GetContext().GetBlitEncoder()->Synchronize(storage.buffer);
        GetContext().GetCommandBuffer(); // without one nothing is waited for, though what wrote may still be under way
        GetContext().Commit(MetalWait::Completed);
    }
    memcpy(destination, storage.GetContents() + offset, size);
}

void GfxBufferMetal::CopyTo(GfxBufferMetal& destination)
{
    if (m_Desc.size > destination.m_Desc.size || !GetVersion() || !destination.GetVersion())
        return;
    // The copy goes into the destination's current version and not into a new one: earlier draws
    // in the frame have read the old bytes by the time it runs.
    CopyOnGpu({.from = GetSlice(), .to = destination.GetSlice(), .size = m_Desc.size, .isInFrame = true});
    destination.MarkWrittenByGpu();
}

void* GfxBufferMetal::BeginWriteInPlace(uint64_t offset, uint64_t size)
{
    const auto* const newest = static_cast<const Version*>(m_Versions.Find(UINT64_MAX));
    if (m_Desc.mode != kGfxBufferModeInPlace || !newest || offset > m_Desc.size || size > m_Desc.size - offset)
        return nullptr;
    // There is one such offset for each buffer, so every begin must be followed by its end before
    // the next begin.
    m_InPlaceOffset = offset;
    return newest->storage.GetContents() + offset;
}

bool GfxBufferMetal::EndWriteInPlace(uint64_t bytesWritten)
{
    const auto* const newest = static_cast<const Version*>(m_Versions.Find(UINT64_MAX));
    if (m_Desc.mode != kGfxBufferModeInPlace || !newest)
        return false;
    newest->storage.DidModifyRange(m_InPlaceOffset, std::min(bytesWritten, m_Desc.size - m_InPlaceOffset));
    return true;
}

// --- Counters ---

Gpu::Buffer* GfxBufferMetal::SetBufferCounterBuffer()
{
    if (!m_Counter)
        m_Counter = NewMetalBuffer(nullptr, sizeof(uint32_t), Gpu::kStorageModeManaged);
    return m_Counter;
}

// The value arrives through staging in the frame's commands, so draws recorded before still count
// on from the old one.
void GfxBufferMetal::SetCounterValue(uint32_t value)
{
    const MetalBufferSlice staging = m_Counter ? AllocateStaging(sizeof(value)) : MetalBufferSlice();
    if (!staging.buffer)
        return;
    memcpy(staging.GetContents(), &value, sizeof(value));
    staging.DidModifyRange(0, sizeof(value));
    CopyOnGpu({.from = staging, .to = {m_Counter, 0, sizeof(value)}, .size = sizeof(value), .isInFrame = true});
}

void GfxBufferMetal::CopyCounterTo(GfxBufferMetal& destination, uint64_t offset) const
{
    constexpr uint64_t kSize = sizeof(uint32_t);
    // In a buffer of 100 bytes, the last offset that fits is 96, since 96 + 4 = 100.
    if (!m_Counter || !destination.GetVersion() || offset + kSize > destination.m_Desc.size)
        return;
    CopyOnGpu({.from = {m_Counter, 0, kSize},
               .to = destination.GetSlice(),
               .toOffset = offset,
               .size = kSize,
               .isInFrame = true});
    destination.MarkWrittenByGpu();
}

// --- Buffers ---

GfxBufferMetal* FindMetalBuffer(GfxBufferID id)
{
    auto* const buffer = reinterpret_cast<GfxBufferMetal*>(s_BufferResources.GetResource(GetResourcePlace(id)));
    // The place may hold a buffer with another id; comparing them turns that into null.
    return buffer && buffer->GetDesc().id == id ? buffer : nullptr;
}

Gpu::Ref<Gpu::Buffer> NewMetalBuffer(const void* bytes, uint64_t length, Gpu::ResourceOptions options)
{
    Gpu::Device* const device = GetMetalDevice();
    // Metal can't fill private memory from the CPU. The bytes are left out then, and the caller
    // has to copy them on the GPU.
    if (bytes && Gpu::GetStorageMode(options) != Gpu::StorageMode::Private)
        return device->NewBuffer(bytes, length, options);
    return device->NewBuffer(length, options);
}
