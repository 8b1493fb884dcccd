#pragma once

#include <cstdint>

/// The machine's sound: opens sounds, mixes those that play, and sends the mix to a device.
///
///     SoundKit::System system;
///     system.SetOutput(SoundKit::kAutomaticOutput);
///     system.Init(512);
///     system.CreateSound("Rain.ogg", SoundKit::kCreateSample, {}, &sound);
///     system.PlaySound(*sound, false, &channel);
///
/// A sound plays on a channel; channels belong to groups, which form a tree; each group may have effects ("units") that
/// change what comes out of it. See System, Sound, Channel, ChannelGroup and DSP.
///
/// One thread, the main thread, makes all calls, except where a function says otherwise. Of the kit's own threads, the
/// mixer thread calls what custom units and the system's event function do, the stream thread and the loading thread
/// call what reads files and makes samples. What they have to tell the main thread comes in System::Update.
namespace SoundKit
{
class Channel;
class ChannelGroup;
class DSP;
class DSPConnection;
class Reverb;
class Sound;
class System;

/// The callers test, and pass on, some of these numbers.
enum Result : int32_t
{
    kOk = 0,
    kNoFreeChannel = 10,
    kBadFile = 19,
    kCannotSeek = 20,
    kEndOfFile = 22,
    kFileNotFound = 23,
    kWrongFormat = 25, ///< the file is not what it was said to be
    kTimedOut = 30,
    kInternalError = 33,
    kInvalidNumber = 35, ///< infinite, or not a number
    kInvalidHandle = 36,
    kInvalidParameter = 37,
    kNotReady = 54, ///< try again later
    kOutputFailed = 60,
    kTooManyChannels = 77,
    kNotInitialized = 79,
    kUnsupported = 80
};
const char* GetResultText(int32_t result);

/// How a sound is opened and played: bits, which stored data and scripts know.
enum Mode : uint32_t
{
    kLoopOff = 0x1,
    kLoopNormal = 0x2,
    k2D = 0x8,
    k3D = 0x10,
    kCreateStream = 0x80,            ///< decoded while it plays; plays once at a time
    kCreateSample = 0x100,           ///< decoded when it is opened
    kCreateCompressedSample = 0x200, ///< held in memory as it is, decoded while it plays
    kOpenUser = 0x400,               ///< its samples come from functions, or are written into it
    kOpenRaw = 0x1000,               ///< nothing but samples, as described
    kNonBlocking = 0x10000,          ///< opened on the loading thread
    kOpenMemoryPoint = 0x10000000,   ///< the name is the file itself, which outlives the sound
};

/// How samples lie in memory: signed, little-endian, the channels of a frame side by side.
enum SampleFormat : int32_t
{
    kNoFormat = 0,
    kPCM8 = 1,
    kPCM16 = 2,
    kPCM24 = 3,
    kPCM32 = 4,
    kPCMFloat = 5,
    kCompressed = 13 ///< decoded, it has 16 bits
};
constexpr uint32_t GetBytesPerSample(SampleFormat format)
{
    return format == kPCMFloat ? 4 : format == kCompressed ? 2 : uint32_t(format);
}

enum SoundType : int32_t
{
    kUnknownType = 0,
    kAIFF = 2,
    kFLAC = 7,
    kBank = 8, ///< a WAV, FLAC or Ogg file that answers as a bank, whose sub-sound 0 plays
    kIT = 10,
    kMOD = 12,
    kMPEG = 13,
    kOgg = 14,
    kRaw = 16,
    kS3M = 17,
    kUserType = 19,
    kWAV = 20,
    kXM = 21
};

enum SpeakerMode : int32_t
{
    kRawSpeakers = 0,
    kMono = 1,
    kStereo = 2,
    kQuad = 3,
    kSurround = 4,
    k5Point1 = 5,
    k7Point1 = 6,
    kPrologic = 7 ///< stereo
};
int32_t GetSpeakerCount(int32_t mode); ///< 0 for modes that there are not
constexpr int32_t kMaxChannels = 8;    ///< of a sound, a unit, or the mix

struct Vector
{
    float x = 0, y = 0, z = 0;
};
} // namespace SoundKit
