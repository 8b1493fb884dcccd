#pragma once

#include <span>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

/// Decodes pictures of a VP8 film, each of which builds on those before.
class VP8Decoder
{
public:
    VP8Decoder() = default;
    VP8Decoder(const VP8Decoder&) = delete;
    ~VP8Decoder() { Close(); }

    bool Open(unsigned width, unsigned height)
    {
        Close();
        const vpx_codec_dec_cfg_t settings = {1, width, height}; // one thread: others decode other films
        m_IsOpen = vpx_codec_dec_init(&m_Codec, vpx_codec_vp8_dx(), &settings, 0) == VPX_CODEC_OK;
        return m_IsOpen;
    }
    bool IsOpen() const { return m_IsOpen; }
    void Close()
    {
        if (m_IsOpen)
            vpx_codec_destroy(&m_Codec);
        m_IsOpen = false;
    }

    /// Decodes a picture. Returns null when the data are damaged. The result holds until the next call. The first row
    /// is the lowest: strides are negative.
    const vpx_image_t* Decode(std::span<const uint8_t> frame)
    {
        if (!CanHoldItsPicture(frame) ||
            vpx_codec_decode(&m_Codec, frame.data(), unsigned(frame.size()), nullptr, 0) != VPX_CODEC_OK)
            return nullptr;
        vpx_codec_iter_t iterator = nullptr;
        vpx_image_t* const picture = vpx_codec_get_frame(&m_Codec, &iterator);
        if (picture)
            vpx_img_flip(picture);
        return picture;
    }

private:
    /// Whether the size of a picture can be true. A picture that needs no other tells its size, and each 16 by 16
    /// pixels of it take some bits. A damaged size can be immense.
    static bool CanHoldItsPicture(std::span<const uint8_t> frame)
    {
        constexpr size_t kHeaderSize = 10;
        if (frame.size() < kHeaderSize || (frame[0] & 1))
            return true;
        const auto countBlocks = [&](size_t place)
        { return ((frame[place] | (frame[place + 1] & 63) << 8) + 15) / 16; };
        return size_t(countBlocks(6)) * size_t(countBlocks(8)) <= frame.size() * 8;
    }

    vpx_codec_ctx_t m_Codec;
    bool m_IsOpen = false;
};
