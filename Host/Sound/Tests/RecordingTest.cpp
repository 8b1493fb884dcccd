/*
 * Defining SDL's audio functions here makes calls to them from the sound system land in this
 * program first, so tests can decide which devices exist and when samples flow. State shared by
 * these functions, a list of microphones and a pointer to a loudspeaker, determines whether a call
 * is answered here or passed on to SDL. Opening a device keeps the caller's spec, and tests later
 * call the callback in it by hand. Tests must therefore set this state before the system opens a
 * device, and reset it afterwards.
 */
#include "Host/Sound/Tests/SoundKitTest.h"
#include "Tests/Support/TemporaryFolder.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <dlfcn.h>
#include <thread>

using namespace SoundKit;

namespace
{
/// A machine with these microphones, the system's own choice first. It has none while the list is empty.
struct Microphones
{
    struct Device
    {
        std::string name;
        SDL_AudioSpec heard; ///< what whoever has opened it wants
        bool isOpen;
    };

    // Goes by the opened devices and not by the names plugged in, so a microphone that was pulled
    // out can still deliver until it is closed. The callback runs on the caller's thread and has
    // returned when this returns.
    void Speak(const std::string& name, size_t frames)
    {
        // One 16-bit value per frame, so the byte count fits only devices opened as mono 16-bit.
        const std::vector<int16_t> samples(frames, 1000);
        for (Device& device : opened)
            if (device.name == name && device.isOpen)
                device.heard.callback(device.heard.userdata,
                                      const_cast<Uint8*>(reinterpret_cast<const Uint8*>(samples.data())),
                                      int(frames * sizeof(int16_t)));
    }

    std::vector<std::string> names;
    // Closed devices keep their entries, as removing one would shift the numbers of those after
    // it.
    std::vector<Device> opened; ///< by their numbers, from kFirst on
    static constexpr SDL_AudioDeviceID kFirst = 1000;
} s_Microphones;

/// Takes samples only when a test calls its callback.
struct Loudspeaker
{
    static constexpr SDL_AudioDeviceID kID = 999;

    SDL_AudioSpec played = {}; ///< what whoever has opened it wants
};
// While this is null, playback devices are opened by SDL itself.
Loudspeaker* s_Loudspeaker;

/// The machine's own, for all else.
template <class Function>
Function* FindNext(Function*, const char* name)
{
    // RTLD_NEXT skips this program's own definition. A plain call by name would come back to the
    // replacement and recurse without end.
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}
// The function's address serves only to deduce the type of the pointer returned.
#define NEXT(function) FindNext(&function, #function)

Microphones::Device* FindOpened(SDL_AudioDeviceID id)
{
    // With two devices opened, 1001 gives index 1. An id below kFirst wraps round to a huge index,
    // and the comparison with kFirst rejects it as well. The pointer returned holds only until the
    // next device is opened, since the vector may move.
    const size_t index = id - Microphones::kFirst;
    return id >= Microphones::kFirst && index < s_Microphones.opened.size() ? &s_Microphones.opened[index] : nullptr;
}
} // namespace

// They stand before those of the library.

int SDL_GetNumAudioDevices(int isForRecording)
{
    return isForRecording && !s_Microphones.names.empty() ? int(s_Microphones.names.size())
                                                          : NEXT(SDL_GetNumAudioDevices)(isForRecording);
}

const char* SDL_GetAudioDeviceName(int index, int isForRecording)
{
    return isForRecording && !s_Microphones.names.empty() ? s_Microphones.names[size_t(index)].c_str()
                                                          : NEXT(SDL_GetAudioDeviceName)(index, isForRecording);
}

int SDL_GetDefaultAudioInfo(char** name, SDL_AudioSpec* spec, int isForRecording)
{
    if (!isForRecording || s_Microphones.names.empty())
        return NEXT(SDL_GetDefaultAudioInfo)(name, spec, isForRecording);
    *name = SDL_strdup(s_Microphones.names[0].c_str());
    return 0;
}

SDL_AudioDeviceID SDL_OpenAudioDevice(const char* name, int isForRecording, const SDL_AudioSpec* wanted,
                                      SDL_AudioSpec* obtained, int changes)
{
    if (!isForRecording && s_Loudspeaker)
    {
        s_Loudspeaker->played = *wanted;
        return Loudspeaker::kID;
    }
    if (!isForRecording || s_Microphones.names.empty())
        return NEXT(SDL_OpenAudioDevice)(name, isForRecording, wanted, obtained, changes);
    // A null name means the system's choice, which is the first in the list at this moment. Later
    // changes to the list don't rename the device.
    s_Microphones.opened.push_back({name ? name : s_Microphones.names[0], *wanted, true});
    // The entry is already counted, so the first device gets 1000 + 1 - 1 = 1000.
    return Microphones::kFirst + SDL_AudioDeviceID(s_Microphones.opened.size()) - 1;
}

void SDL_PauseAudioDevice(SDL_AudioDeviceID id, int isPaused)
{
    // Pausing has no effect on these microphones, because samples come only from Speak.
    if (!FindOpened(id))
        NEXT(SDL_PauseAudioDevice)(id, isPaused);
}

void SDL_CloseAudioDevice(SDL_AudioDeviceID id)
{
    if (Microphones::Device* device = FindOpened(id))
        device->isOpen = false;
    else
        NEXT(SDL_CloseAudioDevice)(id);
}

SDL_AudioStatus SDL_GetAudioDeviceStatus(SDL_AudioDeviceID id)
{
    if (id == Loudspeaker::kID)
        return SDL_AUDIO_PLAYING;
    const Microphones::Device* device = FindOpened(id);
    // A device counts as stopped once its name has left the list, which is how pulling it out
    // becomes visible to whoever opened it.
    return !device                                                 ? NEXT(SDL_GetAudioDeviceStatus)(id)
           : std::ranges::count(s_Microphones.names, device->name) ? SDL_AUDIO_PLAYING
                                                                   : SDL_AUDIO_STOPPED;
}

struct RecordingTest : SoundKitTest
{
    RecordingTest() { s_Microphones = {{"Red", "Green", "Blue"}, {}}; }
    // This runs before the base class is destroyed, so from then on ids of these microphones are
    // no longer found.
    ~RecordingTest() { s_Microphones = {}; }

    Sound* StartRecording(int32_t driver)
    {
        Sound* sound = nullptr;
        const SoundDescription description = {.length = 2000, .format = kPCM16, .channels = 1, .frequency = 44100};
        // EXPECT and not ASSERT, which can't be used in a function that returns a value.
        EXPECT_EQ(system.CreateSound("song", kOpenUser, description, &sound), kOk);
        EXPECT_EQ(system.RecordStart(driver, *sound, false), kOk);
        return sound;
    }
    /// The names of the microphones by their numbers. Those of microphones that were pulled out are empty.
    std::vector<std::string> ListNames() const
    {
        std::vector<std::string> names(size_t(system.GetRecordNumDrivers()));
        for (size_t i = 0; i < names.size(); ++i)
        {
            DriverInfo info;
            if (system.GetRecordDriverInfo(int32_t(i), &info) == kOk)
                names[i] = info.name;
        }
        return names;
    }
};

/// Several people sing.
TEST_F(RecordingTest, MicrophonesComeAndGoBesideOthersThatRecord)
{
    using Names = std::vector<std::string>;
    EXPECT_EQ(ListNames(), (Names{"Red", "Green", "Blue"}));
    Sound* const green = StartRecording(1);
    Sound* const blue = StartRecording(2);
    s_Microphones.names = {"Yellow", "Green", "Blue"}; // another is the system's choice, too
    // Green and Blue must keep numbers 1 and 2 while they record. Red's number 0 stays as a gap,
    // and Yellow goes to the end although it is first in the system's list.
    EXPECT_EQ(ListNames(), (Names{"", "Green", "Blue", "Yellow"}));
    s_Microphones.Speak("Green", 100);
    s_Microphones.Speak("Blue", 200);
    EXPECT_EQ(system.GetRecordPosition(1), 100);
    EXPECT_EQ(system.GetRecordPosition(2), 200);

    s_Microphones.names = {"Green"};
    s_Microphones.Speak("Blue", 50); // the lost device goes on in silence
    EXPECT_TRUE(system.IsRecording(1));
    EXPECT_FALSE(system.IsRecording(2));
    EXPECT_EQ(system.GetRecordPosition(2), 200);
    green->Release();
    blue->Release();
    // With both sounds released the gaps may go, and Green moves from number 1 to 0.
    EXPECT_EQ(ListNames(), (Names{"Green"})) << "nobody records";
}

/// If they were, a new microphone would make all sounds begin anew.
TEST(MicrophonesTest, AreNoLoudspeakers)
{
    const TemporaryFolder folder;
    const SoundDeviceRecorder device(folder / "output.raw");
    // Declared before the system, so it outlives the callback's pointer to it.
    std::vector<int32_t> events;
    System system;
    system.SetCallback(
        [](System&, int32_t event, void*, uint32_t, void* told)
        {
            if (event == kDevicesChanged || event == kMicrophonesChanged)
                static_cast<std::vector<int32_t>*>(told)->push_back(event);
            return kOk;
        },
        &events);
    ASSERT_EQ(system.Init(8), kOk);
    for (const uint32_t isForRecording : {1, 0})
    {
        SDL_Event event = {.adevice = {.type = SDL_AUDIODEVICEADDED, .iscapture = uint8_t(isForRecording)}};
        SDL_PushEvent(&event);
        // Updating after each push keeps the two events apart, so the order checked below shows
        // which one caused which notification.
        system.Update();
    }
    EXPECT_EQ(events, (std::vector<int32_t>{kMicrophonesChanged, kDevicesChanged}));
}

/// A shot is heard as late as the mixer is ahead of the device.
TEST(LoudspeakerTest, HearsSoundsSoon)
{
    Loudspeaker device;
    // Set before Init, so that the device is already there when the system opens its output.
    s_Loudspeaker = &device;
    System system;
    ASSERT_EQ(system.Init(8), kOk);
    uint32_t block;
    system.GetDSPBufferSize(&block, nullptr);
    std::vector<float> samples(size_t(device.played.samples) * device.played.channels);
    for (uint32_t taken = 0; taken < 20 * block; taken += device.played.samples)
    {
        // With blocks of 1024 frames, the clock must reach 2048 before the device first takes
        // anything.
        while (system.GetDSPClock() < taken + 2 * block) // so much is ready, whenever the device comes
            std::this_thread::yield();
        // The wait above shows that enough was mixed. This pause gives the mixer time to run too
        // far ahead, which the exact comparison would catch.
        std::this_thread::sleep_for(std::chrono::milliseconds(1)); // more would come now
        EXPECT_EQ(system.GetDSPClock(), taken + 2 * block);
        device.played.callback(device.played.userdata, reinterpret_cast<Uint8*>(samples.data()),
                               int(samples.size() * sizeof(float)));
    }
    system.Close();
    // Later tests in this process would otherwise write their spec into a local that no longer
    // exists.
    s_Loudspeaker = nullptr;
}
