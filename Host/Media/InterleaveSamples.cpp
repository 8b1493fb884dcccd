/*
 * Picks the sample type, range and midpoint by the frame's format, and lets one template write the
 * channels in turn. Integers are scaled to the range of -1 to 1, while floating-point samples keep
 * their values, even beyond it.
 */
#include "Host/Media/InterleaveSamples.h"

template <class T>
static bool Interleave(const AVFrame& frame, bool isPlanar, double scale, double middle, std::vector<float>& out)
{
    const auto channels = size_t(frame.ch_layout.nb_channels);
    const auto count = size_t(frame.nb_samples);
    out.resize(channels * count);
    for (size_t channel = 0; channel < channels; ++channel)
    {
        // Planar frames have a plane for each channel, others have all in plane 0. Unlike data,
        // extended_data also covers more than 8 channels.
        const T* source = reinterpret_cast<const T*>(frame.extended_data[isPlanar ? channel : 0]);
        source += isPlanar ? 0 : channel;
        const size_t step = isPlanar ? 1 : channels;
        // With two channels, sample 2 of channel 1 goes to out[5].
        for (size_t i = 0; i < count; ++i)
            out[i * channels + channel] = float((double(source[i * step]) - middle) * scale);
    }
    return true;
}

bool Host::InterleaveSamples(const AVFrame& frame, std::vector<float>& out)
{
    switch (frame.format)
    {
    case AV_SAMPLE_FMT_U8:
    case AV_SAMPLE_FMT_U8P:
        // Unsigned samples have their silence at 128: 0 becomes -1, 128 becomes 0 and 255 about
        // 0.992.
        return Interleave<uint8_t>(frame, frame.format == AV_SAMPLE_FMT_U8P, 1.0 / 128, 128, out);
    case AV_SAMPLE_FMT_S16:
    case AV_SAMPLE_FMT_S16P:
        return Interleave<int16_t>(frame, frame.format == AV_SAMPLE_FMT_S16P, 1.0 / 32768, 0, out);
    case AV_SAMPLE_FMT_S32:
    case AV_SAMPLE_FMT_S32P:
        return Interleave<int32_t>(frame, frame.format == AV_SAMPLE_FMT_S32P, 1.0 / 2147483648, 0, out);
    case AV_SAMPLE_FMT_FLT:
    case AV_SAMPLE_FMT_FLTP:
        return Interleave<float>(frame, frame.format == AV_SAMPLE_FMT_FLTP, 1, 0, out);
    case AV_SAMPLE_FMT_DBL:
    case AV_SAMPLE_FMT_DBLP:
        return Interleave<double>(frame, frame.format == AV_SAMPLE_FMT_DBLP, 1, 0, out);
    default:
        // The output stays untouched.
        return false;
    }
}
