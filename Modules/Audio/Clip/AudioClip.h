#pragma once

#include "Modules/Audio/Clip/ClipOwnerRef.h"
#include "Modules/Audio/Clip/SampleClip.h"
#include "Modules/Audio/Sound/SoundChannel.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Files/StreamedResource.h"

#include <memory>

class IWWWStream;
struct LegacyClipData;
struct SoundStretch;
struct WebAudioClipOptions;

/// The ways to hold a clip's data. Files know the numbers.
enum AudioClipLoadType : int32_t
{
    kDecompressOnLoad = 0,
    kCompressedInMemory = 1,
    kStreaming = 2
};

/// A sound that sources can play. Its data lies in a resource file, and is loaded with the clip or when somebody first
/// wants it.
///
///     SoundChannel channel = clip.CreateChannel(true);
///     if (channel)
///         channel->SetChannelGroup(group);
///
/// Clips may also come from scripts, from a microphone or from a download: see LegacyClipData.h.
///
/// Main thread only, except for loading.
class AudioClip final : public SampleClip
{
    DECLARE_NATIVE_CLASS(AudioClip, SampleClip, 83)
    DECLARE_OBJECT_TRANSFER()

public:
    AudioClip(MemLabelId label, ObjectCreationMode mode);
    static AudioClip* Create(); ///< empty, and registered

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override;
    uint32_t GetLoadState() const override;
    void ScriptReleaseHook() override;

    /// Makes a channel, and loads the data if need be. Returns an empty one when the clip cannot be played now. A start
    /// time is one of the mixer's clock; 0 is at once.
    SoundChannel CreateChannel(bool paused, uint64_t startTime = 0);

    // --- Its data. Always true: the kit tells later what went wrong. ---

    bool LoadAudioData();
    bool UnloadAudioData();
    bool IsReadyToPlay();
    void EnsureLoaded();

    /// Reads samples from -1 to 1, the channels of a frame side by side. Returns false when they cannot be had, with
    /// the reason in the log.
    bool GetData(float* samples, uint32_t frameCount, uint32_t frameOffset);
    bool SetData(const float* samples, uint32_t frameCount, uint32_t frameOffset);

    // --- What it is like ---

    uint32_t GetSampleCount() const; ///< in frames
    int32_t GetChannelCount() const;
    int32_t GetBitsPerSample() const;
    int32_t GetFrequency() const;
    float GetLength() const; ///< in seconds
    int32_t GetLoadType() const { return m_LoadType; }
    bool GetPreloadAudioData() const { return m_PreloadAudioData; }
    bool GetLoadInBackground() const { return m_LoadInBackground; }
    bool GetAmbisonic() const { return m_Ambisonic; }
    bool IsLegacy3D() const { return m_Legacy3D; }
    int32_t GetCompressionFormat() const { return m_CompressionFormat; }
    const StreamedResource& GetResource() const { return m_Resource; }
    int32_t GetStoredFrequency() const { return m_Frequency; }
    float GetStoredLength() const { return m_Length; }
    bool CanPlayBackwards() const; ///< its samples lie in memory
    bool IsLegacy() const { return m_Legacy != nullptr; }
    /// The flags with which the sound kit has to open the clip.
    uint32_t GetMode() const;

    // --- Clips without a file ---

    /// Makes a clip of empty samples, or of those that the script's callbacks make.
    bool CreateUserSound(core::string_ref name, uint32_t frames, int32_t channels, int32_t frequency, bool stream);
    bool AdoptRecordingSound(const SoundHandle& sound);
    bool InitWebStream(IWWWStream& stream, core::string_ref url, const WebAudioClipOptions& options);

    /// Makes a stream of the clip's samples for others than sources. Returns the number of an AudioSampleProvider,
    /// which the caller removes, or 0 with an exception for scripts when that is not possible.
    uint32_t CreateAudioClipSampleProvider(const SoundStretch& stretch, ScriptingObjectPtr* exception);

    // --- For the sound layer ---

    const SharedObjectRef<ClipOwnerRef>& GetOwnerRef() const { return m_OwnerRef; }
    const SoundHandle& GetSound() const { return m_Sound; }
    bool ReloadSound();
    /// Called before the sound system restarts. Keeps samples that no file and no download can give again, for
    /// ReloadSound.
    void KeepSamples();
    void UnloadSound();
    void ReloadFromDisk();
    /// Releases a sound that has been played to its end, and is of no more use.
    void ReleaseSoundIfCurrent(const SoundHandle& sound);
    void LeaveClipList() { m_ClipListNode.Unlink(); }

private:
    ~AudioClip() override;

    uint32_t CreateLoadedSampleProvider(const SoundStretch& stretch, ScriptingObjectPtr* exception);
    void LoadSound(bool waits = false); // even if it is loaded in the background otherwise
    void JoinClipList();
    uint32_t GetSoundFlags(uint32_t mode) const;
    LegacyClipData& EnsureLegacyRecord();
    SoundHandle CreateLegacySound();
    SoundHandle CreateScriptSound();
    SoundHandle CreateWebSound();
    void BindScriptCallbacks();
    static SoundKit::Result ScriptPCMReadCallback(SoundKit::Sound& sound, void* data, uint32_t size);
    static SoundKit::Result ScriptPCMSetPositionCallback(SoundKit::Sound& sound, uint32_t frame);

    int32_t m_Frequency = 0;
    int32_t m_Channels = 0;
    int32_t m_BitsPerSample = 0;
    bool m_IsTrackerFormat = false;
    bool m_Ambisonic = false;
    float m_Length = 0;
    int32_t m_LoadType = kDecompressOnLoad;
    int32_t m_SubsoundIndex = 0;
    bool m_PreloadAudioData = true;
    bool m_LoadInBackground = false;
    bool m_Legacy3D = false;
    StreamedResource m_Resource;
    int32_t m_CompressionFormat = 0; // 0 is PCM; only those who built the data know the rest

    SoundHandle m_Sound;
    dynamic_array<float> m_KeptSamples; // while the sound system restarts
    SharedObjectRef<ClipOwnerRef> m_OwnerRef;
    ListNode<AudioClip> m_ClipListNode{this}; // in the sound manager
    const uint32_t m_ID;
    std::unique_ptr<LegacyClipData> m_Legacy;          // null for clips from files
    SoundHandle::Instance* m_PendingPreload = nullptr; // made on the loading thread
    bool m_IsPreloadMissed = false;                    // since the sound system was being started anew
};
