/*
 * Holds what download handlers have in common, and the handler that keeps its data in memory. The
 * transferring thread reports headers and appends bytes while other threads ask for type, length,
 * progress and data, so the shared values are atomic or guarded by a mutex. A pointer from GetData
 * stays readable although the buffer grows, because a block that was given out is kept when a
 * larger one replaces it.
 */
#include "Modules/WebRequest/DownloadHandler.h"

#include "Modules/WebRequest/WebHeaderList.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>

DownloadHandler::~DownloadHandler()
{
    m_ScriptingObject.Release();
}

void DownloadHandler::BindScriptingObject(ScriptingObjectPtr object)
{
    m_ScriptingObject.AcquireWeak(object);
    OnBindScriptingObject(object);
}

WebError DownloadHandler::OnStartDownload()
{
    m_StartTime = GetTimeSinceStartup();
    return kWebErrorNone;
}

void DownloadHandler::OnReceiveHeaders(const WebHeaderList& headers)
{
    if (const core::string* type = headers.Find("Content-Type"))
    {
        Mutex::AutoLock lock(m_ContentTypeMutex);
        m_ContentType = *type;
    }
    if (const core::string* length = headers.Find("Content-Length"))
    {
        // The length is stored before the flag that says it is known, and m_HasReceivedData is set
        // last, so whoever sees a flag finds the values behind it.
        m_ContentLength = core::StringToInt64(*length);
        m_IsContentLengthKnown = true;
    }
    m_HasReceivedData = true;
}

core::string DownloadHandler::GetContentType() const
{
    Mutex::AutoLock lock(m_ContentTypeMutex);
    return m_ContentType;
}

double DownloadHandler::GetEstimatedTimeRemaining() const
{
    const double received = double(m_ReceivedBytes);
    // Counting at least 0.1 seconds keeps the first moments from giving an absurd rate. With
    // 2,000,000 of 5,000,000 bytes after 4 seconds, the rate is 500,000 a second, and 6 seconds
    // remain.
    const double rate = received / std::max(0.1, GetTimeSinceStartup() - m_StartTime);
    return std::max(double(GetCapacity()) - received, 0.0) / rate;
}

float DownloadHandler::ComputeProgress(bool isDone, uint64_t length, uint64_t expectedLength)
{
    if (isDone)
        return 1;
    return expectedLength == 0 ? 0 : float(std::min(double(length) / double(expectedLength), 1.0));
}

// --- In memory ---

size_t DownloadHandlerBuffer::OnReceiveData(const uint8_t* data, size_t length)
{
    static ProfilerMarker s_Marker("DownloadHandlerBuffer.OnReceiveData", kProfilerNetwork);
    const ProfilerMarker::AutoSample sample(s_Marker);
    constexpr uint64_t kFirstCapacity = 1 << 20;

    Mutex::AutoLock lock(m_Mutex);
    const uint64_t needed = m_Data.size() + length;
    if (needed > m_Data.capacity())
    {
        // The length that the server has announced only counts once a part of it is there: announcing costs nothing.
        const uint64_t credible = std::max<uint64_t>(needed * 16, kFirstCapacity);
        // Without an announced length, the capacity is twice what is needed: 16384 bytes reserve
        // 32768. If 10 MiB are announced, the same bytes reserve 1 MiB, and once that is too
        // small, the full 10 MiB, since 16 times the needed size is then more.
        const uint64_t expected = m_ExpectedLength;
        const uint64_t capacity = expected >= needed ? std::min(expected, credible) : needed * 2;
        // Somebody may hold a pointer into the present block, so it moves to m_OldData instead of
        // being reallocated. The new block hasn't been given to anybody, so it may be reallocated
        // freely until the next GetData.
        if (m_IsInUse)
        {
            dynamic_array<uint8_t> larger(kMemWebRequest);
            larger.reserve(capacity);
            larger.assign(m_Data.begin(), m_Data.end());
            m_OldData.push_back(std::move(m_Data));
            m_Data = std::move(larger);
            m_IsInUse = false;
        }
        m_Data.reserve(capacity);
    }
    m_Data.insert(m_Data.end(), data, data + length);
    m_ReceivedBytes += length;
    return length;
}

const uint8_t* DownloadHandlerBuffer::GetData()
{
    Mutex::AutoLock lock(m_Mutex);
    m_IsInUse = true;
    return m_Data.data();
}

uint64_t DownloadHandlerBuffer::GetDataLength() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Data.size();
}

uint64_t DownloadHandlerBuffer::GetCapacity() const
{
    return std::max<uint64_t>(m_ExpectedLength, GetDataLength());
}

float DownloadHandlerBuffer::GetProgress() const
{
    return ComputeProgress(m_IsDone, GetDataLength(), m_ExpectedLength);
}
