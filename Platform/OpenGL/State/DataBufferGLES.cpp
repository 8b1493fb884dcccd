/*
 * Recycles OpenGL buffers, so that replacing data need not wait for the GPU or allocate anew each
 * time. A buffer is stamped with the frame number of its last use. On release it goes into a free
 * list for its usage if that frame is completed, or else onto a pending list that AdvanceFrame
 * empties as frames complete. Fences tell which frames are completed, or a fixed lag where the
 * context has none. Storage is made late, by the first upload, map, copy into the buffer or
 * zeroing.
 */
#include "Platform/OpenGL/State/DataBufferGLES.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>

// Indexed by DataBufferUsage, so the order must follow the enum.
static constexpr GLenum kGLUsages[kDataBufferUsageCount] = {
    GL_STATIC_DRAW, GL_DYNAMIC_DRAW, GL_STREAM_DRAW,  GL_STATIC_DRAW,  GL_DYNAMIC_DRAW, GL_STREAM_DRAW,
    GL_STATIC_DRAW, GL_DYNAMIC_DRAW, GL_DYNAMIC_DRAW, GL_DYNAMIC_DRAW, GL_STREAM_READ};

DataBufferGLES::DataBufferGLES(DataBufferPoolGLES& pool, size_t size, DataBufferUsage usage)
    : m_Pool(pool), m_Size(size), m_Usage(usage), m_GLUsage(kGLUsages[usage])
{
}

GLBufferTarget DataBufferGLES::GetTarget() const
{
    const GraphicsCapsGLES& caps = GetGLCaps();
    if (m_Usage == kDataBufferReadback)
        return kGLPixelPackBuffer;
    // Relies on the enum's order: the three vertex usages come first, then the three index usages.
    if (m_Usage <= kDataBufferIndexStream && (caps.bindsBuffersAtOwnTarget || !caps.hasCopyBuffer))
        return m_Usage <= kDataBufferVertexStream ? kGLArrayBuffer : kGLElementArrayBuffer;
    // The copy target is no part of vertex array state, whereas binding an index buffer at its own
    // target changes the bound vertex array object.
    return caps.hasCopyBuffer ? kGLCopyWriteBuffer : kGLArrayBuffer;
}

bool DataBufferGLES::IsInUse() const
{
    return !m_Pool.IsFrameCompleted(m_UseFrame);
}

void DataBufferGLES::CreateStorage(size_t size, const void* data)
{
    GLApi& api = m_Pool.GetApi();
    // Later calls keep the name and replace the storage behind it, which loses the old contents.
    if (m_Name == 0)
        m_Name = api.CreateGLBuffer(GetTarget(), size, data, m_GLUsage);
    else
        api.BufferData(m_Name, GetTarget(), size, data, m_GLUsage);
    m_Size = size;
    m_HasStorage = true;
}

void DataBufferGLES::EnsureStorage(size_t size)
{
    if (!m_HasStorage || m_Size < size)
        CreateStorage(size, nullptr);
}

void DataBufferGLES::RecordUse()
{
    m_UseFrame = m_Pool.GetFrame();
}

void DataBufferGLES::RecordShaderRead()
{
    m_ShaderReadFrame = m_Pool.GetFrame();
}

bool DataBufferGLES::IsIdle() const
{
    // Stricter than IsInUse: a buffer that only shaders read may still be written by its holder,
    // but must not reach another.
    return !IsInUse() && m_Pool.IsFrameCompleted(m_ShaderReadFrame);
}

void DataBufferGLES::Upload(size_t offset, size_t size, const void* data)
{
    // The first upload of the whole buffer creates the storage with its data in one call. A
    // partial one needs the storage first.
    if (!m_HasStorage && offset == 0 && size == m_Size)
        return CreateStorage(size, data);
    EnsureStorage(m_Size);
    if (data)
        m_Pool.GetApi().BufferSubData(m_Name, GetTarget(), offset, size, data);
}

void* DataBufferGLES::Map(size_t offset, size_t size, GLbitfield access)
{
    EnsureStorage(m_Size);
    return m_Pool.GetApi().MapBufferRange(m_Name, GetTarget(), offset, size, access);
}

void DataBufferGLES::FlushMappedRange(size_t offset, size_t size)
{
    if (GetGLCaps().hasFlushMappedRange)
        m_Pool.GetApi().FlushMappedBufferRange(m_Name, GetTarget(), offset, size);
}

bool DataBufferGLES::Unmap()
{
    return m_Pool.GetApi().UnmapBuffer(m_Name, GetTarget());
}

void DataBufferGLES::CopyFrom(const DataBufferGLES& source, size_t sourceOffset, size_t destinationOffset, size_t size)
{
    // Only the destination gets storage here; the source must already have its own.
    EnsureStorage(m_Size);
    m_Pool.GetApi().CopyBufferSubData(source.m_Name, m_Name, sourceOffset, destinationOffset, size);
}

void DataBufferGLES::Release()
{
    m_Pool.ReleaseDataBuffer(this);
}

/// Whether only a buffer of just this size will do.
static bool NeedsExactSize(DataBufferUsage usage)
{
    return usage == kDataBufferVertexDynamic || usage == kDataBufferIndexDynamic || usage == kDataBufferStructured;
}

DataBufferPoolGLES::~DataBufferPoolGLES()
{
    ReleaseAllBuffers();
    for (const Fence& fence : m_Fences)
        m_Api.glDeleteSync(fence.sync);
}

DataBufferGLES* DataBufferPoolGLES::AcquireDataBuffer(size_t size, DataBufferUsage usage, bool initialize)
{
    if (usage >= kDataBufferUsageCount)
    {
        PrintfConsole("ERROR: Invalid DataBufferGLES usage: %d", int(usage));
        usage = kDataBufferOther;
    }
    // Small requests are rounded up so that they can share buffers. With a minimum of 1024, a
    // request for 100 bytes takes exactly 1024, and one for 10000 takes a free buffer of 10000 to
    // 15000.
    const size_t minimum = NeedsExactSize(usage) ? 0 : size_t(GetGLCaps().minBufferSize);
    const size_t wanted = std::max(size, minimum);
    const size_t largest = NeedsExactSize(usage) ? size : std::max(size * 3 / 2, minimum);

    DataBufferGLES* buffer;
    const auto found = m_Free[usage].lower_bound(wanted);
    if (found != m_Free[usage].end() && found->first <= largest)
    {
        buffer = found->second;
        m_Free[usage].erase(found);
    }
    else
        buffer = NewWithLabel<DataBufferGLES>(kMemGfxDevice, *this, wanted, usage);
    if (initialize)
    {
        // A new buffer has no name until it has storage, so this must come before the zeroing.
        buffer->EnsureStorage(wanted);
        m_Api.ZeroBufferRange(buffer->m_Name, buffer->GetTarget(), 0, wanted);
    }
    return buffer;
}

void DataBufferPoolGLES::ReleaseDataBuffer(DataBufferGLES* buffer)
{
    if (buffer->IsIdle())
        m_Free[buffer->m_Usage].emplace(buffer->m_Size, buffer);
    else
        m_Pending.push_back(buffer);
}

void DataBufferPoolGLES::AdvanceFrame()
{
    if (m_Api.glFenceSync)
    {
        UpdateCompletedFrame();
        // The fence carries the number of the frame that ends here, so it must be placed before
        // m_Frame goes up.
        m_Fences.push_back({m_Api.glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0), m_Frame});
    }
    else
        ++m_CompletedFrame; // always a few frames behind
    ++m_Frame;

    // Runs backwards because erase_swap_back moves the last entry into the gap, and that one has
    // already been looked at.
    for (size_t i = m_Pending.size(); i-- > 0;)
    {
        DataBufferGLES* buffer = m_Pending[i];
        if (!buffer->IsIdle())
            continue;
        m_Free[buffer->m_Usage].emplace(buffer->m_Size, buffer);
        m_Pending.erase_swap_back(&m_Pending[i]);
    }
    if (m_Frame % 10 == 0)
        CollectGarbage();
}

void DataBufferPoolGLES::UpdateCompletedFrame()
{
    // A timeout of 0 only polls. Fences signal in the order they were placed, so the first
    // unsignaled one ends the search.
    while (!m_Fences.empty() && m_Api.glClientWaitSync(m_Fences.front().sync, 0, 0) == GL_ALREADY_SIGNALED)
    {
        m_CompletedFrame = m_Fences.front().frame;
        m_Api.glDeleteSync(m_Fences.front().sync);
        m_Fences.pop_front();
    }
}

/// Large buffers go after 9 frames without use, small ones after 59.
void DataBufferPoolGLES::CollectGarbage()
{
    for (FreeList& list : m_Free)
    {
        std::erase_if(list,
                      [&](const FreeList::value_type& entry)
                      {
                          DataBufferGLES* buffer = entry.second;
                          // Every 6000 bytes count as one more idle frame, up to 50. A buffer of
                          // 60000 bytes scores 10 for its size and goes after 49 frames, at the
                          // next collection.
                          const float score =
                              float(m_Frame - buffer->m_UseFrame) + std::min(float(buffer->m_Size) / 6000.0F, 50.0F);
                          if (score < 59.0F)
                              return false;
                          m_Api.DeleteGLBuffer(buffer->m_Name);
                          DeleteWithLabel(buffer, kMemGfxDevice);
                          return true;
                      });
    }
}

bool DataBufferPoolGLES::IsFrameCompleted(uint32_t frame) const
{
    // Compares distances back from m_Frame, in unsigned arithmetic. With m_Frame 2 and
    // m_CompletedFrame 0xFFFFFFFF, frame 0xFFFFFFFE is 4 back against 3 and so completed, while
    // frame 1 is not.
    return m_Frame - frame >= m_Frame - m_CompletedFrame; // the numbers may have begun again in between
}

bool DataBufferPoolGLES::WaitForFrame(uint32_t frame)
{
    if (!m_Api.glFenceSync)
        return false;
    if (IsFrameCompleted(frame))
        return true;
    // A later fence also covers the frame. The signed difference keeps the order when the numbers
    // wrap.
    const auto fence = std::find_if(m_Fences.begin(), m_Fences.end(),
                                    [&](const Fence& entry) { return int32_t(entry.frame - frame) >= 0; });
    // The present frame gets its fence only in AdvanceFrame, so waiting for it fails here.
    if (fence == m_Fences.end())
        return false;
    // Without the flush, the fence might never reach the GPU, and this wait has no time limit.
    const GLenum result = m_Api.glClientWaitSync(fence->sync, GL_SYNC_FLUSH_COMMANDS_BIT, GL_TIMEOUT_IGNORED);
    UpdateCompletedFrame();
    return result == GL_ALREADY_SIGNALED || result == GL_CONDITION_SATISFIED;
}

// Reaches only buffers that were given back; those still held by callers are in neither list.
template <class Function>
void DataBufferPoolGLES::RemoveAll(const Function& function)
{
    const auto remove = [&](DataBufferGLES* buffer)
    {
        function(*buffer);
        DeleteWithLabel(buffer, kMemGfxDevice);
    };
    std::for_each(m_Pending.begin(), m_Pending.end(), remove);
    m_Pending.clear();
    for (FreeList& list : m_Free)
    {
        for (const auto& [size, buffer] : list)
            remove(buffer);
        list.clear();
    }
}

void DataBufferPoolGLES::ReleaseAllBuffers()
{
    RemoveAll([&](DataBufferGLES& buffer) { m_Api.DeleteGLBuffer(buffer.m_Name); });
}

void DataBufferPoolGLES::DropAllBuffers()
{
    // The names died with the context, so only the objects are deleted and no OpenGL call is made
    // for them.
    RemoveAll([](DataBufferGLES&) {});
    m_Fences.clear();
    // The dropped fences can no longer report their frames, so all earlier frames count as
    // completed.
    m_CompletedFrame = m_Frame - 1;
}

static DataBufferPoolGLES* s_Pool;

DataBufferPoolGLES& GetDataBufferPool()
{
    if (!s_Pool)
        s_Pool = NewWithLabel<DataBufferPoolGLES>(kMemGfxDevice, GetGLApi());
    return *s_Pool;
}

void DestroyDataBufferPool()
{
    // Buffers keep a reference to their pool, so callers must have released theirs before this.
    DeleteWithLabel(s_Pool, kMemGfxDevice);
    s_Pool = nullptr;
}

void AdvanceDataBufferPoolFrame()
{
    GetDataBufferPool().AdvanceFrame();
}
