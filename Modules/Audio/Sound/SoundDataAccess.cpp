#include "Host/Sound/Sound.h"
#include "Modules/Audio/Sound/SampleFormats.h"
#include "Modules/Audio/Sound/SoundInstance.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

static constexpr char kSource[] = "./Modules/Audio/Public/sound/SoundManager.cpp";

bool SoundHandle::Instance::CanAccessSamples(const char* streamError, const char* formatError) const
{
    if (!m_Sound)
        return false;
    if (m_Mode & SoundKit::kCreateStream)
    {
        LogError(streamError, GetOwnerName());
        return false;
    }
    const SoundKit::SampleFormat format = m_Sound->GetFormat();
    if (format == SoundKit::kPCM8 || format == SoundKit::kPCM16 || format == SoundKit::kPCM24 ||
        format == SoundKit::kPCMFloat)
        return true;
    LogError(formatError, GetOwnerName());
    return false;
}

/// `function` gets the bytes, of which there may be a second part, the number of samples and the format.
template <class Function>
bool SoundHandle::Instance::AccessSamples(uint32_t frameCount, uint32_t frameOffset, Function function) const
{
    int32_t channels, bits;
    const SoundKit::SampleFormat format = m_Sound->GetFormat(&channels, &bits);
    const auto sampleSize = uint32_t(bits / 8);
    const uint32_t frameSize = sampleSize * uint32_t(channels);
    void *first, *second;
    uint32_t firstSize, secondSize;
    if (!CheckSoundCall(
            m_Sound->Lock(frameOffset * frameSize, frameCount * frameSize, &first, &second, &firstSize, &secondSize),
            kSource, "result = instance->m_Sound->lock(offsetBytes, lengthBytes, &ptr1, &ptr2, &len1, &len2)"))
        return false;
    function(static_cast<uint8_t*>(first), firstSize / sampleSize, format, sampleSize);
    function(static_cast<uint8_t*>(second), secondSize / sampleSize, format, sampleSize);
    return true;
}

bool SoundHandle::Instance::GetData(float* samples, uint32_t frameCount, uint32_t frameOffset) const
{
    if (!CanAccessSamples(
            "Can't get data from streamed samples for audio clip \"%s\". If you created the audio clip with "
            "AudioClip.Create, set the 'stream' argument to false, so you can access the data with "
            "'AudioClip.GetData'. For a disk-based audio clip, change the load type to 'DecompressOnLoad', so you can "
            "access the data with 'AudioClip.GetData'.",
            "Cannot get data on compressed samples for audio clip \"%s\". Changing the load type to DecompressOnLoad "
            "on the audio clip will fix this."))
        return false;
    const uint32_t length = m_Sound->GetLength();
    if (frameCount > length)
        LogWarning("Data longer than the AudioClip: %s. %i sample(s) copied",
                   m_Owner && m_Owner->clip ? m_OwnerName.c_str() : "[UNLOADED]", int32_t(length));
    const auto convert = [&](const uint8_t* bytes, uint32_t count, SoundKit::SampleFormat format, uint32_t size)
    {
        const auto convertWith = [&](auto converter)
        {
            for (uint32_t i = 0; i < count; ++i, bytes += size)
                *samples++ = converter.Get(bytes);
        };
        WithSampleFormat(format, convertWith);
    };
    return AccessSamples(std::min(frameCount, length), frameOffset, convert);
}

bool SoundHandle::Instance::SetData(const float* samples, uint32_t frameCount, uint32_t frameOffset)
{
    if (m_Sound && !(m_Mode & SoundKit::kCreateStream) && m_Flags & kNotShareable)
    {
        LogError("Cannot set data on shared sample for audio clip \"%s\"", GetOwnerName());
        return false;
    }
    if (!CanAccessSamples(
            "Cannot set data on streamed samples for audio clip \"%s\". If the AudioClip was created via "
            "AudioClip.Create and no PCM read callback was provided, the 'stream' argument must be false. For a "
            "disk-based AudioClip changing the load type to DecompressOnLoad on the AudioClip will allow modification "
            "of the data.",
            "Cannot set data on compressed samples for audio clip \"%s\". Changing the load type to DecompressOnLoad "
            "on the audio clip will fix this."))
        return false;
    const uint32_t length = m_Sound->GetLength();
    if (frameCount > length)
        LogWarning("Data too long to fit the audioclip: %s. %i sample(s) discarded",
                   m_Owner && m_Owner->clip ? m_OwnerName.c_str() : "[UNLOADED]", int32_t(frameCount - length));
    const auto convert = [&](uint8_t* bytes, uint32_t count, SoundKit::SampleFormat format, uint32_t size)
    {
        const auto convertWith = [&](auto converter)
        {
            for (uint32_t i = 0; i < count; ++i, bytes += size)
                converter.Set(bytes, *samples++);
        };
        WithSampleFormat(format, convertWith);
    };
    if (!AccessSamples(std::min(frameCount, length), frameOffset, convert))
        return false;
    m_Flags |= kChanged;
    return true;
}
