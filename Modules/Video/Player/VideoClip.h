#pragma once

#include "Modules/Video/Playback/VideoMediaPlayback.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Files/StreamedResource.h"

class Shader;

/// A film of the game. The asset has its place and its description, so that one knows them before the film is opened.
/// Main thread only.
class VideoClip final : public NamedObject
{
    DECLARE_NATIVE_CLASS(VideoClip, NamedObject, 329)
    DECLARE_OBJECT_TRANSFER()

public:
    VideoClip(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    VideoLocation GetLocation() const;
    const core::string& GetOriginalPath() const { return m_OriginalPath; } ///< in the project

    uint32_t GetWidth() const { return m_ProxyWidth; }
    uint32_t GetHeight() const { return m_ProxyHeight; }
    uint32_t GetPixelAspectRatioNumerator() const { return m_PixelAspecRatioNum; }
    uint32_t GetPixelAspectRatioDenominator() const { return m_PixelAspecRatioDen; }
    double GetFrameRate() const { return m_FrameRate; }
    uint64_t GetFrameCount() const { return m_FrameCount; }
    double GetLength() const { return m_FrameRate > 0 ? double(m_FrameCount) / m_FrameRate : 0; } ///< in seconds
    bool GetSRGB() const { return m_sRGB; }

    uint16_t GetAudioTrackCount() const { return uint16_t(m_AudioChannelCount.size()); }
    // These are 0 or empty when there is no such track.
    uint16_t GetAudioChannelCount(uint16_t track) const { return GetEntry(m_AudioChannelCount, track); }
    uint32_t GetAudioSampleRate(uint16_t track) const { return GetEntry(m_AudioSampleRate, track); }
    core::string GetAudioLanguage(uint16_t track) const { return GetEntry(m_AudioLanguage, track); }

private:
    ~VideoClip() override = default;

    template <class T>
    static T GetEntry(const dynamic_array<T>& list, uint16_t track)
    {
        return track < list.size() ? list[track] : T();
    }

    core::string m_OriginalPath{kMemVideo};
    uint32_t m_ProxyWidth = 0;
    uint32_t m_ProxyHeight = 0;
    uint32_t m_SourceWidth = 0; // before it was imported
    uint32_t m_SourceHeight = 0;
    uint32_t m_PixelAspecRatioNum = 1;
    uint32_t m_PixelAspecRatioDen = 1;
    double m_FrameRate = 0;
    uint64_t m_FrameCount = 0;
    int32_t m_Format = kVideoMediaUnknown;
    dynamic_array<uint16_t> m_AudioChannelCount{kMemVideo};
    dynamic_array<uint32_t> m_AudioSampleRate{kMemVideo};
    dynamic_array<core::string> m_AudioLanguage{kMemVideo};
    dynamic_array<PPtr<Shader>> m_VideoShaders{kMemVideo}; // until it awakes
    StreamedResource m_ExternalResources;
    bool m_HasSplitAlpha = false;
    bool m_sRGB = true;
};
