#include "Host/Sound/VoiceSource.h"

#include "Host/Sound/DSP.h"
#include "Host/Sound/Decoding/Stream.h"
#include "Host/Sound/Mixer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace SoundKit
{
namespace
{
/// A place in a sound that may loop, and be played backwards.
class Playhead
{
public:
    explicit Playhead(const SoundContent& content) : m_Content(content) {}

    void SetLoop(bool loops) { m_Loops = loops; }
    bool HasEnded() const { return m_HasEnded; }
    uint32_t Get() const { return m_Frame; }
    void Set(uint32_t frame)
    {
        m_Frame = std::min(frame, m_Content.m_Frames);
        m_HasEnded = false;
    }

    void End() { m_HasEnded = true; }

    /// How many frames there are before the next turn.
    uint32_t GetRun() const { return GetEnd() - m_Frame; }
    void Advance(uint32_t frames)
    {
        const uint32_t end = GetEnd();
        m_Frame += frames;
        if (m_Frame < end)
            return;
        if (IsLooping())
            m_Frame = m_Content.m_LoopStart;
        else
            m_HasEnded = true;
    }

    uint32_t GetBackwardRun() const { return m_Frame - GetStart(); }
    void Retreat(uint32_t frames)
    {
        const uint32_t start = GetStart();
        m_Frame -= frames;
        if (m_Frame > start)
            return;
        if (IsLooping())
            m_Frame = m_Content.m_LoopEnd;
        else
            m_HasEnded = true;
    }

    uint32_t GetEarlier(uint32_t frames) const
    {
        if (frames <= m_Frame)
            return m_Frame - frames;
        const uint32_t loop = m_Content.m_LoopEnd - m_Content.m_LoopStart;
        return IsLooping() ? m_Frame + loop - std::min(frames, loop) : 0;
    }

    void Skip(int64_t frames)
    {
        const int64_t target = int64_t(m_Frame) + frames;
        const int64_t start = GetStart(), end = GetEnd();
        if (target >= start && target < end)
        {
            m_Frame = uint32_t(target);
        }
        else if (IsLooping())
        {
            const int64_t length = end - start;
            m_Frame = uint32_t(start + ((target - start) % length + length) % length);
        }
        else
        {
            m_Frame = uint32_t(std::clamp(target, int64_t(0), end));
            m_HasEnded = true;
        }
    }

private:
    bool IsLooping() const { return m_Loops && m_Content.m_LoopEnd > m_Content.m_LoopStart; }
    /// A position behind the loop plays on to the end of the sound.
    uint32_t GetEnd() const
    {
        return IsLooping() && m_Frame < m_Content.m_LoopEnd ? m_Content.m_LoopEnd.load() : m_Content.m_Frames;
    }
    uint32_t GetStart() const
    {
        return IsLooping() && m_Frame > m_Content.m_LoopStart ? m_Content.m_LoopStart.load() : 0;
    }

    const SoundContent& m_Content;
    uint32_t m_Frame = 0;
    bool m_Loops = false;
    bool m_HasEnded = false;
};

class SampleSource final : public VoiceSource
{
public:
    explicit SampleSource(const SoundContent& content) : m_Content(content), m_Playhead(content) {}

    uint32_t Read(float* frames, uint32_t count) override
    {
        uint32_t done = 0;
        while (done < count && !m_Playhead.HasEnded())
        {
            const uint32_t run = m_IsBackwards ? m_Playhead.GetBackwardRun() : m_Playhead.GetRun();
            const uint32_t piece = std::min(count - done, run);
            float* out = frames + size_t(done) * size_t(m_Channels);
            if (m_IsBackwards)
            {
                Convert(m_Playhead.Get() - piece, piece, out);
                Turn(out, piece);
                m_Playhead.Retreat(piece);
            }
            else
            {
                Convert(m_Playhead.Get(), piece, out);
                m_Playhead.Advance(piece);
            }
            done += piece;
        }
        return done;
    }
    bool HasEnded() const override { return m_Playhead.HasEnded(); }
    void SetLoop(bool loops) override { m_Playhead.SetLoop(loops); }
    void SetBackwards(bool isBackwards) override { m_IsBackwards = isBackwards; }
    Result SetPosition(uint32_t frame) override
    {
        m_Playhead.Set(frame);
        return kOk;
    }
    uint32_t GetPosition(uint32_t behind) const override
    {
        return m_IsBackwards ? m_Playhead.Get() + behind : m_Playhead.GetEarlier(behind);
    }
    bool CanSkip() const override { return true; }
    void Skip(double frames) override
    {
        m_Skipped += frames;
        const double whole = std::trunc(m_Skipped);
        m_Playhead.Skip(int64_t(whole));
        m_Skipped -= whole;
    }

private:
    void Convert(uint32_t frame, uint32_t count, float* out) const
    {
        ConvertToFloat(m_Content.m_Samples.Data() + size_t(frame) * m_Content.GetFrameSize(), m_Content.m_Format,
                       size_t(count) * size_t(m_Channels), out);
    }
    void Turn(float* frames, uint32_t count) const
    {
        const auto channels = size_t(m_Channels);
        for (float *first = frames, *last = frames + (size_t(count) - 1) * channels; first < last;
             first += channels, last -= channels)
            std::swap_ranges(first, first + channels, last);
    }

    const SoundContent& m_Content;
    Playhead m_Playhead;
    bool m_IsBackwards = false;
    double m_Skipped = 0; // less than a frame
};

/// Decodes for itself what lies in memory.
class CompressedSource final : public VoiceSource
{
public:
    explicit CompressedSource(SoundContent& content)
        : m_Content(content), m_Decoder(content.TakeDecoder()), m_Playhead(content)
    {
    }
    ~CompressedSource() override { m_Content.ReturnDecoder(std::move(m_Decoder)); }

    uint32_t Read(float* frames, uint32_t count) override
    {
        uint32_t done = 0, emptyReads = 0;
        while (done < count && !m_Playhead.HasEnded())
        {
            if (m_Playhead.Get() != m_DecodedFrame)
                m_Decoder->Seek(m_DecodedFrame = m_Playhead.Get());
            const uint32_t wanted = std::min(count - done, m_Playhead.GetRun());
            const uint32_t got =
                m_Decoder->Read(frames + size_t(done) * size_t(m_Channels), wanted, SampleFormat::kPCMFloat);
            done += got;
            m_DecodedFrame += got;
            m_Playhead.Advance(got < wanted ? m_Playhead.GetRun() : got); // files may have less than they say
            emptyReads = got > 0 ? 0 : emptyReads + 1;
            if (emptyReads > 1)
                m_Playhead.End(); // a whole loop without a frame
        }
        return done;
    }
    bool HasEnded() const override { return m_Playhead.HasEnded(); }
    void SetLoop(bool loops) override { m_Playhead.SetLoop(loops); }
    Result SetPosition(uint32_t frame) override
    {
        m_Playhead.Set(frame);
        return kOk;
    }
    uint32_t GetPosition(uint32_t behind) const override { return m_Playhead.GetEarlier(behind); }
    bool CanSkip() const override { return true; }
    void Skip(double frames) override
    {
        m_Skipped += std::fabs(frames);
        m_Playhead.Skip(int64_t(m_Skipped));
        m_Skipped -= std::trunc(m_Skipped);
    }

private:
    SoundContent& m_Content;
    std::unique_ptr<Decoder> m_Decoder;
    Playhead m_Playhead;
    uint32_t m_DecodedFrame = 0;
    double m_Skipped = 0;
};

class StreamSource final : public VoiceSource
{
public:
    explicit StreamSource(SoundContent& content) : m_Stream(*content.m_Stream), m_Length(content.m_Frames) {}

    uint32_t Read(float* frames, uint32_t count) override { return m_Stream.Read(frames, count); }
    void Prepare() override
    {
        while (m_Stream.Decode())
        {
        }
    }
    bool HasEnded() const override { return m_Stream.HasEnded(); }
    void SetLoop(bool loops) override { m_Stream.SetLoop(loops); }
    Result SetPosition(uint32_t frame) override { return m_Stream.Seek(frame) ? kOk : kNotReady; }
    uint32_t GetPosition(uint32_t behind) const override
    {
        const uint32_t position = m_Stream.GetPosition();
        return behind <= position ? position - behind : position + m_Length - std::min(behind, m_Length);
    }

private:
    Stream& m_Stream;
    const uint32_t m_Length;
};

/// Plays the sound that a unit makes, a block at a time.
class UnitSource final : public VoiceSource
{
public:
    UnitSource(DSP& unit, Mixer& mixer) : m_Unit(unit), m_Mixer(mixer) {}

    uint32_t Read(float* frames, uint32_t count) override
    {
        const auto channels = size_t(m_Channels);
        for (uint32_t done = 0; done < count;)
        {
            if (m_Left == 0)
            {
                m_Block = m_Mixer.RunUnit(m_Unit, m_Channels);
                m_Left = m_Mixer.GetBlockFrames();
            }
            const uint32_t piece = std::min(count - done, m_Left);
            std::memcpy(frames + done * channels, m_Block + (m_Mixer.GetBlockFrames() - m_Left) * channels,
                        piece * channels * sizeof(float));
            done += piece;
            m_Left -= piece;
            m_Frame += piece;
        }
        return count;
    }
    bool HasEnded() const override { return false; }
    Result SetPosition(uint32_t frame) override
    {
        m_Frame = frame;
        m_Left = 0;
        m_Mixer.SetUnitPosition(m_Unit, frame);
        return kOk;
    }
    uint32_t GetPosition(uint32_t behind) const override { return m_Frame - std::min(behind, m_Frame); }

private:
    DSP& m_Unit;
    Mixer& m_Mixer;
    const float* m_Block = nullptr;
    uint32_t m_Left = 0;
    uint32_t m_Frame = 0;
};
} // namespace

std::unique_ptr<VoiceSource> VoiceSource::Create(SoundContent& content)
{
    std::unique_ptr<VoiceSource> source;
    if (content.m_Stream)
        source = std::make_unique<StreamSource>(content);
    else if (content.m_Format == kCompressed)
        source = std::make_unique<CompressedSource>(content);
    else
        source = std::make_unique<SampleSource>(content);
    source->m_Channels = content.m_Channels;
    return source;
}

std::unique_ptr<VoiceSource> VoiceSource::Create(DSP& unit, Mixer& mixer)
{
    auto source = std::make_unique<UnitSource>(unit, mixer);
    source->m_Channels = mixer.GetUnitChannels(unit);
    return source;
}
} // namespace SoundKit
