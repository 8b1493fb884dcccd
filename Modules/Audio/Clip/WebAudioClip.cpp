#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Clip/AudioTypes.h"
#include "Modules/Audio/Clip/LegacyClipData.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/WebRequest/IWWWStream.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>

SoundKit::SoundType AudioTypeFromExtension(core::string_ref extension)
{
    constexpr struct
    {
        const char* extension;
        SoundKit::SoundType type;
    } kTypes[] = {{"ogg", SoundKit::kOgg},   {"mp2", SoundKit::kMPEG}, {"mp3", SoundKit::kMPEG},
                  {"wav", SoundKit::kWAV},   {"it", SoundKit::kIT},    {"xm", SoundKit::kXM},
                  {"s3m", SoundKit::kS3M},   {"mod", SoundKit::kMOD},  {"aif", SoundKit::kAIFF},
                  {"aiff", SoundKit::kAIFF}, {"flac", SoundKit::kFLAC}};
    for (const auto& known : kTypes)
        if (extension.size() == std::strlen(known.extension) && EndsWithCaseInsensitive(extension, known.extension))
            return known.type;
    return SoundKit::kUnknownType;
}

bool IsKnownNonMPEGType(core::string_ref path)
{
    const SoundKit::SoundType type = AudioTypeFromExtension(GetPathNameExtension(path));
    return type != SoundKit::kUnknownType && type != SoundKit::kMPEG;
}

static bool IsTrackerType(SoundKit::SoundType type)
{
    return type == SoundKit::kIT || type == SoundKit::kMOD || type == SoundKit::kS3M || type == SoundKit::kXM;
}

// --- How the sound kit reads a download ---

namespace
{
class StreamLock
{
public:
    explicit StreamLock(IWWWStream& stream) : m_Stream(stream) { m_Stream.Lock(); }
    StreamLock(const StreamLock&) = delete;
    ~StreamLock() { m_Stream.Unlock(); }

private:
    IWWWStream& m_Stream;
};

/// One reader of a download. It holds the stream, which its clip may let go.
struct WebFile
{
    IWWWStream& stream;
    uint32_t position;
    uint32_t size;
};

/// Waits for the size.
SoundKit::Result OpenWebFile(const char* name, uint64_t* size, void** handle)
{
    constexpr double kPatience = 5; // seconds
    void* address = nullptr;
    if (std::sscanf(name, "0x%p", &address) != 1 || !address)
    {
        LogError("Error obtaining IWWWStream from formatted string: %s", name);
        return SoundKit::kInvalidParameter;
    }
    auto& stream = *static_cast<IWWWStream*>(address);
    const double start = GetTimeSinceStartup();
    while (!stream.IsTotalSizeKnown())
    {
        if (stream.HasFailed())
            return SoundKit::kEndOfFile;
        if (GetTimeSinceStartup() - start > kPatience)
        {
            LogWarning(
                "Playback of audio clip not yet possible; headers are %sdone, %d/? (%.2f%%) bytes downloaded but "
                "size is still not known",
                stream.HasReceivedHeaders() ? "" : "not ", int32_t(stream.GetBytesReceived()),
                double(stream.GetProgress()) * 100);
            return SoundKit::kTimedOut;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    if (stream.HasFailed())
        return SoundKit::kEndOfFile;
    const StreamLock lock(stream);
    *size = stream.GetTotalSize();
    stream.AddRef();
    *handle = NewWithLabel<WebFile>(kMemAudio, WebFile{stream, 0, uint32_t(*size)});
    return SoundKit::kOk;
}

SoundKit::Result CloseWebFile(void* handle)
{
    if (!handle)
        return SoundKit::kInvalidParameter;
    auto* file = static_cast<WebFile*>(handle);
    file->stream.Release();
    DeleteWithLabel(file, kMemAudio);
    return SoundKit::kOk;
}

SoundKit::Result ReadWebFile(void* handle, void* buffer, uint32_t size, uint32_t* bytesRead)
{
    if (!handle)
        return SoundKit::kInvalidParameter;
    auto& file = *static_cast<WebFile*>(handle);
    if (file.position >= file.size)
        return SoundKit::kEndOfFile;
    const StreamLock lock(file.stream);
    const uint32_t received = file.stream.GetBytesReceived();
    if (file.position > received || (file.position == received && file.stream.HasFailed()))
        return file.stream.HasFailed() ? SoundKit::kEndOfFile : SoundKit::kNotReady;
    *bytesRead = std::min(received - file.position, size);
    std::memcpy(buffer, file.stream.GetData() + file.position, *bytesRead);
    file.position += *bytesRead;
    return SoundKit::kOk;
}

SoundKit::Result SeekWebFile(void* handle, uint64_t position)
{
    if (!handle)
        return SoundKit::kInvalidParameter;
    auto& file = *static_cast<WebFile*>(handle);
    const StreamLock lock(file.stream);
    if (file.stream.GetBytesReceived() != file.stream.GetTotalSize())
        return SoundKit::kCannotSeek;
    if (position > file.size)
        return SoundKit::kEndOfFile;
    file.position = uint32_t(position);
    return SoundKit::kOk;
}

constexpr SoundKit::FileFunctions kWebFiles = {&OpenWebFile, &CloseWebFile, &ReadWebFile, &SeekWebFile};
} // namespace

// --- The clip ---

bool AudioClip::InitWebStream(IWWWStream& stream, core::string_ref url, const WebAudioClipOptions& options)
{
    LegacyClipData& legacy = EnsureLegacyRecord();
    legacy.audioType = options.audioType != 0 ? SoundKit::SoundType(options.audioType)
                                              : AudioTypeFromExtension(GetPathNameExtension(url));
    if (legacy.audioType == SoundKit::kUnknownType)
    {
        LogErrorObject(GetInstanceID(),
                       "Unable to determine the audio type from the URL (%s). Please specify the type.",
                       core::string(url).c_str());
        return false;
    }
    if (options.streamsInRealtime && IsTrackerType(legacy.audioType))
    {
        LogErrorObject(GetInstanceID(),
                       "Tracker files (XM/IT/MOD/S3M) cannot be streamed in realtime but must be fully "
                       "downloaded before they can play.");
        return false;
    }
    stream.AddRef();
    legacy.stream = &stream;
    legacy.isWebClip = true;
    legacy.streamsInRealtime = options.streamsInRealtime;
    legacy.isCompressed = options.isCompressed;
    legacy.hasSound = ReloadSound();
    if (!options.streamsInRealtime && !options.isCompressed) // all has been read, and can be asked of the sound
        std::exchange(legacy.stream, nullptr)->Release();
    return true;
}

SoundHandle AudioClip::CreateWebSound()
{
    IWWWStream* stream = m_Legacy->stream;
    if (!stream)
        return m_Sound;
    SoundManager* manager = GetSoundManager();
    if (!manager || (!m_Legacy->streamsInRealtime && !stream->IsDone()))
        return {};
    const SoundKit::SoundDescription description = {.suggestedType = m_Legacy->audioType, .files = &kWebFiles};
    const uint32_t mode = SoundKit::k3D | SoundKit::kLoopOff |
                          (m_Legacy->streamsInRealtime ? SoundKit::kCreateStream
                           : m_Legacy->isCompressed    ? SoundKit::kCreateCompressedSample
                                                       : SoundKit::kCreateSample);
    SoundHandle sound;
    manager->CreateSoundInternal(core::Format("0x%p", static_cast<void*>(stream)).c_str(), mode, description, sound, 0,
                                 this);
    return sound;
}
