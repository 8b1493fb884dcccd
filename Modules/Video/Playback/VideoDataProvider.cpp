#include "Modules/Video/Playback/VideoDataProvider.h"

#include "Host/UnescapeURL.h"
#include "Modules/WebRequest/Download.h"
#include "Modules/WebRequest/IWWWStream.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Thread.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr core::string_ref kFileScheme = "file://";

struct Stretch
{
    uint64_t start;
    uint64_t size;
};

/// Limits a stretch of bytes to those that are there.
Stretch ClampStretch(uint64_t offset, uint64_t size, uint64_t available)
{
    const uint64_t start = std::min(offset, available);
    const uint64_t rest = available - start;
    return {start, size == 0 ? rest : std::min(size, rest)};
}
} // namespace

std::unique_ptr<VideoDataProvider> OpenVideoData(const core::string& location, uint64_t offset, uint64_t size,
                                                 const std::atomic<bool>& isCancelled)
{
    const core::string path = ResolveMediaPath(location);
    if (core::HasURLScheme(path))
    {
        IWWWStream* const stream = StartDownload(path);
        if (!stream)
            return nullptr;
        auto download = std::make_unique<VideoDataDownloadProvider>();
        const bool hasCome = download->Download(*stream, offset, size, isCancelled);
        stream->Release();
        return hasCome ? std::move(download) : nullptr;
    }
    auto file = std::make_unique<VideoDataFileProvider>();
    return file->Open(path, offset, size) ? std::move(file) : nullptr;
}

bool VideoDataFileProvider::Open(core::string_ref path, uint64_t offset, uint64_t size)
{
    if (!m_File.Open(path, kFileModeRead))
        return false;
    const Stretch stretch = ClampStretch(offset, size, m_File.GetSize());
    m_Start = stretch.start;
    m_Size = stretch.size;
    if (m_Size < size)
        LogWarning("The file '%s' has been cut short: its film ends early.", core::string(path).c_str());
    return true;
}

uint64_t VideoDataFileProvider::ReadAt(uint64_t position, uint64_t count, void* buffer)
{
    if (position >= m_Size)
        return 0;
    uint64_t read = 0;
    m_File.ReadAt(m_Start + position, std::min(count, m_Size - position), buffer, read);
    return read;
}

bool VideoDataDownloadProvider::Download(IWWWStream& stream, uint64_t offset, uint64_t size,
                                         const std::atomic<bool>& isCancelled)
{
    while (!stream.IsDone() && !stream.HasFailed() && !isCancelled)
        Thread::Sleep(0.001);
    if (stream.HasFailed() || isCancelled)
        return false;
    stream.Lock();
    const Stretch stretch = ClampStretch(offset, size, stream.GetBytesReceived());
    const uint8_t* const first = stream.GetData() + stretch.start;
    m_Bytes.assign(first, first + stretch.size);
    stream.Unlock();
    return !m_Bytes.empty();
}

uint64_t VideoDataDownloadProvider::ReadAt(uint64_t position, uint64_t count, void* buffer)
{
    if (position >= m_Bytes.size())
        return 0;
    count = std::min(count, m_Bytes.size() - position);
    std::memcpy(buffer, m_Bytes.data() + position, count);
    return count;
}

core::string ResolveMediaPath(const core::string& location)
{
    if (core::BeginsWithCaseInsensitive(location, kFileScheme))
    {
        const core::string_ref path = core::string_ref(location).substr(kFileScheme.size());
        const bool isPlain = path.find('%') == core::string_ref::npos || IsFileCreated(path);
        return ResolvePath(isPlain ? core::string(path) : core::string(Host::UnescapeURL(path).c_str()));
    }
    return core::HasURLScheme(location) ? location : ResolvePath(location);
}

VideoMediaKind DetectVideoMediaKind(const core::string& location)
{
    static constexpr struct
    {
        const char* extension;
        VideoMediaKind kind;
    } kKinds[] = {{"mov", kVideoMediaPlatform}, {"dv", kVideoMediaPlatform},  {"mp4", kVideoMediaPlatform},
                  {"m4v", kVideoMediaPlatform}, {"mpg", kVideoMediaPlatform}, {"mpeg", kVideoMediaPlatform},
                  {"ogv", kVideoMediaOgg},      {"vp8", kVideoMediaWebM},     {"webm", kVideoMediaWebM},
                  {"resource", kVideoMediaWebM}};

    core::string_ref extension = GetPathNameExtension(location);
    extension = extension.substr(0, extension.rfind('?'));
    for (const auto& known : kKinds)
        if (core::EqualsIgnoringCase(extension, known.extension))
            return known.kind;
    const bool isInNetwork = core::HasURLScheme(location) && !core::BeginsWithCaseInsensitive(location, kFileScheme);
    return isInNetwork ? kVideoMediaPlatform : kVideoMediaUnknown;
}
