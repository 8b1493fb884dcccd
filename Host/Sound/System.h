#pragma once

#include "Host/Sound/DSP.h"
#include "Host/Sound/Reverb.h"
#include "Host/Sound/SoundKit.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

union SDL_Event;

namespace SoundKit
{
class LoadingThread;
class MixerThread;
class Recorder;
class SoundContent;
class StreamThread;

enum OutputType : int32_t
{
    kAutomaticOutput = 0,
    kNoSound = 2 ///< keeps time like a device
};

struct DriverInfo
{
    std::string name;
    uint8_t guid[16];
};

struct DriverCaps
{
    int32_t sampleRate;
    int32_t speakerMode;
};

struct RecordDriverCaps
{
    uint32_t formats; ///< a bit for each SampleFormat
    int32_t minimumFrequency;
    int32_t maximumFrequency;
};

/// The format of the mix. Samples are floats, the channels of a frame side by side.
struct SoftwareFormat
{
    int32_t sampleRate;
    int32_t outputChannels;
    int32_t maxInputChannels; ///< of sounds and units
};

/// Reads files for the kit. Any of its threads may call, for one file one at a time.
struct FileFunctions
{
    Result (*open)(const char* name, uint64_t* size, void** handle);
    Result (*close)(void* handle);
    /// Reads bytes. kEndOfFile may come with the last ones. After kNotReady, or without any bytes, the kit tries again.
    Result (*read)(void* handle, void* buffer, uint32_t size, uint32_t* bytesRead);
    Result (*seek)(void* handle, uint64_t position); ///< kCannotSeek: the file still arrives
};

/// Tells System::CreateSound about a sound, besides its name and mode. All zero is right for common files.
struct SoundDescription
{
    uint64_t fileOffset = 0;
    uint32_t length = 0; ///< in bytes, of the file's part or of the samples to be made; 0: all there is
    /// The file has to be of this type, or the sound is refused with kWrongFormat.
    SoundType suggestedType = kUnknownType;
    const FileFunctions* files = nullptr; ///< others than the system's

    // For kOpenUser and kOpenRaw
    SampleFormat format = kNoFormat;
    int32_t channels = 0;
    int32_t frequency = 0;

    // For kOpenUser. A stream calls them on the stream thread, others only while the sound is created. Without them
    // there is silence, to be written over.
    Result (*readSamples)(Sound& sound, void* data, uint32_t size) = nullptr;
    Result (*setSamplePosition)(Sound& sound, uint32_t frame) = nullptr;
    void* userData = nullptr; ///< the sound's, from the first call on
};

/// The numbers are part of the interface.
enum SystemEvent : int32_t
{
    kDevicesChanged = 0, ///< those that play
    kThreadEnds = 9,     ///< one of the kit's own; from that thread
    kMixBegins = 14,     ///< with the number of samples, all channels; from the mixer thread
    kMixCompletes = 15,  ///< with the samples, to be changed
    kMicrophonesChanged = 16
};
using EventFunction = Result (*)(System& system, int32_t event, void* data, uint32_t size, void* userData);

/// Where 3D sounds are heard. The three directions are at right angles, and have length 1.
struct Listener
{
    Vector position;
    Vector velocity;
    Vector right = {1, 0, 0};
    Vector up = {0, 1, 0};
    Vector forward = {0, 0, 1};
    float dopplerScale = 1;
    float distanceFactor = 1;
    float rolloffScale = 1;
};

/// One output device, and all that plays on it.
///
/// Set up the output first, then call Init; after Close, everything can be set up differently. Release all sounds,
/// groups, units and reverbs before Close. The clock never goes back: after the next Init it goes on where it stood,
/// and counts the same seconds even if the sample rate has changed.
class System
{
public:
    System();
    System(const System&) = delete;
    ~System();

    // --- Before Init ---

    void SetFileSystem(const FileFunctions& functions) { m_Files = functions; }
    void SetCallback(EventFunction function, void* userData);

    /// Chooses the kind of output, also while the system runs: then everything goes on there, or, with kOutputFailed,
    /// where it was. Without a device, only kNoSound has a driver.
    Result SetOutput(int32_t type);
    int32_t GetNumDrivers() const;
    int32_t GetDriver() const { return m_Driver; }
    Result GetDriverInfo(int32_t driver, DriverInfo* info) const;
    Result GetDriverCaps(int32_t driver, DriverCaps* caps) const;
    /// Chooses the driver, also while the system runs: kOutputFailed leaves it without a device until another call. The
    /// first driver never fails then: it plays as soon as there is a device.
    Result SetDriver(int32_t driver);

    Result SetSpeakerMode(int32_t mode);
    void GetDSPBufferSize(uint32_t* frames, int32_t* count) const;
    Result SetDSPBufferSize(uint32_t frames, int32_t count);
    SoftwareFormat GetSoftwareFormat() const; ///< from any thread, without waiting
    Result SetSampleRate(int32_t rate);
    /// Sets how many channels are mixed at once. If there are more, the most important ones are heard.
    void SetSoftwareChannels(int32_t count) { m_SoftwareChannels = count; }

    Result Init(int32_t maxChannels);
    void Close();
    bool IsInitialized() const { return m_Mixer != nullptr; }

    // --- While it runs ---

    /// Tells of channels that have ended, and of devices. Call it once a frame.
    Result Update();
    /// Stops the mixing until the lock goes. What is changed together is thus heard together.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> LockMix();
    uint64_t GetDSPClock() const { return m_Clock.load(std::memory_order_relaxed); } ///< from any thread

    ChannelGroup* GetMasterChannelGroup() const;
    Result CreateChannelGroup(const char* name, ChannelGroup** group); ///< under the master group
    Result CreateDSP(const DSPDescription& description, DSP** unit);
    Result CreateDSPByType(int32_t type, DSP** unit);
    Result CreateReverb(Reverb** reverb);

    /// Makes a sound. The name is a file's, or memory: see Mode.
    Result CreateSound(const char* nameOrData, uint32_t mode, const SoundDescription& description, Sound** sound);
    /// Plays a sound on a channel, which is paused, or begins with the next block. kNotReady means that the stream has
    /// to begin again first.
    Result PlaySound(Sound& sound, bool isPaused, Channel** channel);
    /// Plays a unit that needs no input.
    Result PlayDSP(DSP& unit, bool isPaused, Channel** channel);

    void Set3DListenerAttributes(const Vector& position, const Vector& velocity, const Vector& forward,
                                 const Vector& up);
    void Set3DSettings(float dopplerScale, float distanceFactor, float rolloffScale);
    /// Returns how loud a 3D sound is at a distance. Without a function, it has its full volume up to its minimum
    /// distance. From there to its maximum distance, the volume falls in inverse proportion to the distance.
    using RolloffFunction = float (*)(Channel& channel, float distance);
    void Set3DRolloffCallback(RolloffFunction function) { m_Rolloff = function; }

    // --- Recording. While one device records, all keep their numbers, whatever is plugged in or out. ---

    int32_t GetRecordNumDrivers() const; ///< with those that have been pulled out
    Result GetRecordDriverInfo(int32_t driver, DriverInfo* info) const;
    Result GetRecordDriverCaps(int32_t driver, RecordDriverCaps* caps) const;
    /// Records into a sound that was made with kOpenUser. Recording ends with the sound, or when it is full.
    Result RecordStart(int32_t driver, Sound& sound, bool loops);
    void RecordStop(int32_t driver);
    bool IsRecording(int32_t driver) const;
    uint32_t GetRecordPosition(int32_t driver) const; ///< in sample frames

    // --- Capture: nothing is mixed but what the caller asks for, and the device is silent. ---

    Result StartCapture();
    Result StopCapture();
    /// Mixes one block.
    Result Render(float* samples);

    /// How many sounds, groups, units and reverbs somebody still has to release.
    int32_t GetNumObjects() const { return m_ObjectCount; }

private:
    friend class Channel;
    friend class ChannelGroup;
    friend class DSP;
    friend class Mixer;
    friend class MixerThread;
    friend class Recorder;
    friend class Reverb;
    friend class Sound;
    friend class SoundContent;
    friend class StreamThread;
    friend class LoadingThread;

    int32_t CountDevices(bool isForRecording) const;
    void LookForSoundServer();
    void LeaveDevices();
    Result StartOutput(bool mayComeLater);
    void StopOutput();
    Channel* TakeFreeChannel();
    void FinishChannel(Channel& channel);
    void StopSound(const Sound& sound);
    int32_t FindRecordDevice(int32_t driver) const;
    const Recorder* FindRecorder(int32_t driver) const;
    void StopRecordingInto(const SoundContent& content);
    void SendEvent(int32_t event, void* data = nullptr, uint32_t size = 0);
    void ApplyReverbs();
    static int OnDeviceEvent(void* self, SDL_Event* event);

    FileFunctions m_Files;
    EventFunction m_Event = nullptr;
    void* m_EventData = nullptr;
    RolloffFunction m_Rolloff = nullptr;
    Listener m_Listener;

    int32_t m_OutputType = kAutomaticOutput;
    int32_t m_Driver = 0;
    mutable bool m_UsesDevices = false; // SDL's part for sound is there
    bool m_HasSoundServer = false;      // when it was last looked for
    std::atomic<bool> m_DevicesChanged{false};
    std::atomic<bool> m_MicrophonesChanged{false};
    int32_t m_SpeakerMode = kStereo;
    std::atomic<int32_t> m_SampleRate{0}; // 0: the driver's
    std::atomic<uint32_t> m_BlockFrames{1024};
    int32_t m_BlockCount = 4;
    int32_t m_SoftwareChannels = 64;

    std::atomic<uint64_t> m_Clock{0};
    int32_t m_ClockRate = 0; // that it counted in until the last Close
    std::atomic<int32_t> m_ObjectCount{0};

    std::unique_ptr<Mixer> m_Mixer;
    std::unique_ptr<StreamThread> m_Streams;
    std::unique_ptr<LoadingThread> m_Loading;
    std::unique_ptr<MixerThread> m_MixerThread;
    std::vector<std::unique_ptr<Recorder>> m_Recorders;
    mutable std::vector<std::string> m_RecordDrivers; // names, by number
    std::vector<Reverb*> m_Reverbs;
};
} // namespace SoundKit
