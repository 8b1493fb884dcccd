#include "Modules/AssetBundle/ManagedStreamFile.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cstring>

static ProfilerMarker s_Read("ManagedStreamFile.Read", kProfilerLoading);
static ProfilerMarker s_ReadInternal("ManagedStreamFile.ReadInternal", kProfilerLoading);
static ProfilerMarker s_AllocateManagedBuffer("ManagedStreamFile.AllocateManagedBuffer", kProfilerLoading);
static constexpr uint32_t kDefaultBufferSize = 32 * 1024;
static constexpr uint32_t kLargestBufferSize = 64 << 20; // nobody here would catch what a larger array throws

ManagedStreamFile::ManagedStreamFile(ScriptingObjectPtr stream, uint32_t bufferSize)
    : m_BufferSize(bufferSize ? std::min(bufferSize, kLargestBufferSize) : kDefaultBufferSize)
{
    m_Stream.AcquireStrong(stream);
}

ManagedStreamFile::~ManagedStreamFile()
{
    const ScopedThreadAttachCounted attach;
    m_Stream.ReleaseAndClear();
    if (m_Buffer.HasHandle())
        m_Buffer.ReleaseAndClear();
}

bool ManagedStreamFile::ReadAt(FileSystemEntry&, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                               uint32_t)
{
    const ProfilerMarker::AutoSample sample(s_Read);
    const ScopedThreadAttachCounted attach;
    uint8_t* output = static_cast<uint8_t*>(buffer);
    for (bytesRead = 0; bytesRead < size;)
    {
        const uint64_t offset = position + bytesRead - m_BufferStart;
        if (offset >= m_BufferLength)
        {
            if (!FillBuffer(position + bytesRead))
                break;
            continue;
        }
        const uint64_t count = std::min(size - bytesRead, m_BufferLength - offset);
        const auto array = reinterpret_cast<ScriptingArrayPtr>(m_Buffer.Resolve());
        std::memcpy(output + bytesRead, GetScriptingArrayElements<uint8_t>(array) + offset, count);
        bytesRead += count;
    }
    m_Position = position + bytesRead;
    return bytesRead > 0 || size == 0;
}

bool ManagedStreamFile::Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
{
    return ReadAt(entry, m_Position, size, buffer, bytesRead, flags);
}

bool ManagedStreamFile::Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin)
{
    const int64_t start = origin == kSeekEnd ? GetSize(entry) : origin == kSeekCurrent ? m_Position : 0;
    m_Position = std::max<int64_t>(start + offset, 0);
    return true;
}

// --- The script's side ---

/// The thread is attached. Returns false when there is no such method, or it has thrown.
static bool CallStream(ScriptingInvocation& invocation, ScriptingMethodPtr method, const char* operation)
{
    if (!method)
    {
        LogError("ManagedStreamFile: Stream %s method is not valid", operation);
        return false;
    }
    invocation.method = method;
    ScriptingExceptionPtr exception = nullptr;
    invocation.Invoke(&exception);
    return !exception;
}

uint64_t ManagedStreamFile::GetSize(FileSystemEntry&)
{
    if (m_Size != 0)
        return m_Size;
    const ScopedThreadAttachCounted attach;
    int64_t size = -1;
    ScriptingInvocation invocation;
    invocation.AddObject(m_Stream.Resolve());
    invocation.AddIntPtr(&size);
    if (CallStream(invocation, GetCoreScriptingClasses().ManagedStreamHelpers_ManagedStreamLength, "Size"))
        m_Size = std::max<int64_t>(size, 0);
    return m_Size;
}

bool ManagedStreamFile::SeekStream(uint64_t position)
{
    int64_t reached = -1;
    ScriptingInvocation invocation;
    invocation.AddInt64(position);
    invocation.AddInt(0); // from the beginning
    invocation.AddObject(m_Stream.Resolve());
    invocation.AddIntPtr(&reached);
    if (!CallStream(invocation, GetCoreScriptingClasses().ManagedStreamHelpers_ManagedStreamSeek, "Seek"))
        return false;
    m_StreamPosition = reached;
    return m_StreamPosition == position;
}

/// Returns how many bytes are at the start of the buffer.
int32_t ManagedStreamFile::ReadStream()
{
    const ProfilerMarker::AutoSample sample(s_ReadInternal);
    int32_t count = 0;
    ScriptingInvocation invocation;
    invocation.AddArray(reinterpret_cast<ScriptingArrayPtr>(m_Buffer.Resolve()));
    invocation.AddInt(0);
    invocation.AddInt(m_BufferSize);
    invocation.AddObject(m_Stream.Resolve());
    invocation.AddIntPtr(&count);
    if (!CallStream(invocation, GetCoreScriptingClasses().ManagedStreamHelpers_ManagedStreamRead, "Read"))
        return 0;
    if (count <= int32_t(m_BufferSize))
        return std::max(count, 0);
    LogError("ManagedStreamFile: stream Read returned more bytes read %d than requested %d", count, m_BufferSize);
    return 0;
}

bool ManagedStreamFile::FillBuffer(uint64_t position)
{
    const bool isFirst = !m_Buffer.HasHandle();
    if (isFirst)
    {
        const ProfilerMarker::AutoSample sample(s_AllocateManagedBuffer);
        const ScriptingArrayPtr array = scripting_array_new(GetCommonScriptingClasses().byte, m_BufferSize);
        if (!array)
        {
            LogError("ManagedStreamFile: failed to allocate managed read buffer %dKB %dB", m_BufferSize / 1024,
                     m_BufferSize);
            return false;
        }
        m_Buffer.AcquireStrong(reinterpret_cast<ScriptingObjectPtr>(array));
    }
    m_BufferLength = 0;
    if ((isFirst || m_StreamPosition != position) && !SeekStream(position))
        return false;
    m_BufferStart = position;
    m_BufferLength = ReadStream();
    if (m_BufferLength == 0)
    {
        m_StreamPosition = UINT64_MAX; // a read that failed may have moved it anywhere
        return false;
    }
    m_StreamPosition += m_BufferLength;
    return true;
}
