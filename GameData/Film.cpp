/*
 * Builds a WebM film in memory as byte strings, and reads the number off a picture again. Film has
 * PictureTrack and then SoundTrack encode their streams; both return a track description and
 * append their packets as Blocks to one shared vector. Sorted by time, the blocks are grouped into
 * clusters, and Element and its relatives wrap the bytes from the inside out, since a size stands
 * before its contents. IsFilmNumberWhite and ReadFilmNumber share one grid and one set of digit
 * patterns, so the two have to agree.
 */
#include "GameData/Film.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <vorbis/vorbisenc.h>
#include <vpx/vp8cx.h>
#include <vpx/vpx_encoder.h>

namespace GameData
{
namespace
{
// --- The numbers: three digits of 3 by 5 squares, with a square between them and around them ---

constexpr int kDigitCount = 3;
constexpr int kColumns = kDigitCount * 4 + 1;
constexpr int kRows = 7;
// From the uppermost row on, three bits each.
constexpr int kDigits[10] = {075557, 026227, 071747, 071717, 055711, 074717, 074757, 071111, 075757, 075717};

// Row 0 is the uppermost one, in the highest octal digit. For the 7, 071111, it shifts by 12 and
// gives 7, all three squares; row 1 gives 1, the right square alone.
int GetDigitRow(int digit, int row)
{
    return kDigits[digit] >> (3 * (4 - row)) & 7;
}

bool IsNumberWhite(int number, int column, int row)
{
    const int place = column / 4;
    const int digitColumn = column % 4 - 1;
    if (row < 1 || row > 5 || digitColumn < 0 || place >= kDigitCount)
        return false;
    // For 42 at place 1 this is 42 / 10 % 10 = 4. Higher digits fall away, so 1000 looks like 000.
    // The rounding guards against a std::pow that comes out slightly below the power of ten.
    const int digit = number / int(std::lround(std::pow(10, kDigitCount - 1 - place))) % 10;
    return GetDigitRow(digit, row - 1) >> (2 - digitColumn) & 1;
}

// --- Pictures ---

constexpr uint8_t kWhite = 235;
constexpr uint8_t kGround[] = {81, 90, 150}; // Y, U, V: brown

// A single VP8 stream: a picture that is no key frame builds on earlier ones, so pictures have to
// come in order. It owns the memory of codec and picture, which a copy would free twice.
class PictureEncoder
{
public:
    explicit PictureEncoder(const FilmDescription& film)
    {
        vpx_codec_enc_cfg_t settings;
        vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &settings, 0);
        settings.g_w = unsigned(film.width);
        settings.g_h = unsigned(film.height);
        settings.g_timebase = {1, 1000};
        // Without lag, a picture's packet comes out right after the picture went in, so Encode can
        // return it and nothing is left to flush at the end.
        settings.g_lag_in_frames = 0;
        settings.rc_target_bitrate = 1000000; // whatever is needed
        settings.rc_max_quantizer = 12;
        // The encoder sets no key frames by itself after the first, so the flag in Encode decides,
        // and isKeyFrame in the blocks agrees with the stream.
        settings.kf_mode = VPX_KF_DISABLED;
        if (vpx_codec_enc_init(&m_Codec, vpx_codec_vp8_cx(), &settings, 0) != VPX_CODEC_OK ||
            !vpx_img_alloc(&m_Picture, VPX_IMG_FMT_I420, settings.g_w, settings.g_h, 16))
            throw std::runtime_error("cannot make pictures");
        vpx_codec_control(&m_Codec, VP8E_SET_CPUUSED, -8); // the same films, however busy the machine is
    }
    PictureEncoder(const PictureEncoder&) = delete;
    ~PictureEncoder()
    {
        vpx_img_free(&m_Picture);
        vpx_codec_destroy(&m_Codec);
    }

    /// `luma` gets the column and the row of a pixel.
    template <class Luma>
    std::string Encode(int number, bool isKeyFrame, const uint8_t* chroma, const Luma& luma)
    {
        for (unsigned y = 0; y < m_Picture.d_h; ++y)
            for (unsigned x = 0; x < m_Picture.d_w; ++x)
                m_Picture.planes[0][ptrdiff_t(y) * m_Picture.stride[0] + x] = luma(int(x), int(y));
        // Chroma has half the width and height, rounded up: 5 pixels need 3. It is filled row by
        // row because a stride may be longer than a row.
        for (int plane = 1; plane < 3; ++plane)
            for (unsigned y = 0; y < (m_Picture.d_h + 1) / 2; ++y)
                std::memset(m_Picture.planes[plane] + ptrdiff_t(y) * m_Picture.stride[plane], chroma[plane - 1],
                            (m_Picture.d_w + 1) / 2);
        vpx_codec_encode(&m_Codec, &m_Picture, number, 1, isKeyFrame ? VPX_EFLAG_FORCE_KF : 0, VPX_DL_REALTIME);
        std::string bytes;
        vpx_codec_iter_t iterator = nullptr;
        while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(&m_Codec, &iterator))
            if (packet->kind == VPX_CODEC_CX_FRAME_PKT)
                bytes.append(static_cast<const char*>(packet->data.frame.buf), packet->data.frame.sz);
        return bytes;
    }

private:
    vpx_codec_ctx_t m_Codec;
    vpx_image_t m_Picture;
};

// --- The container: elements of an identifier, a size and their contents ---

std::string BigEndian(uint64_t value, int width)
{
    std::string bytes;
    for (int i = width - 1; i >= 0; --i)
        bytes += char(value >> (8 * i));
    return bytes;
}

// Identifiers already carry the mark of their length in their first bits, so they are written as
// they are: 0xA3 in one byte, 0x53C0 in two.
std::string Identifier(uint32_t id)
{
    return BigEndian(id, id > 0xFFFFFF ? 4 : id > 0xFFFF ? 3 : id > 0xFF ? 2 : 1);
}

/// The size always takes eight bytes.
std::string Element(uint32_t id, const std::string& contents)
{
    // Bit 56 makes the first byte 01, which announces a size of eight bytes: 5 becomes 01 00 00 00
    // 00 00 00 05. The contents must stay below 2^56 bytes.
    return Identifier(id) + BigEndian(contents.size() | uint64_t(1) << 56, 8) + contents;
}

std::string EndlessElement(uint32_t id, const std::string& contents)
{
    // All 56 bits of the size are set, which means "unknown" in this format; a reader finds the
    // end by the element that follows.
    return Identifier(id) + BigEndian(~uint64_t(0) >> 7, 8) + contents;
}

std::string Number(uint32_t id, uint64_t value)
{
    return Element(id, BigEndian(value, 8));
}

std::string Float(uint32_t id, double value)
{
    uint64_t bits;
    std::memcpy(&bits, &value, 8);
    return Number(id, bits);
}

struct Block
{
    int64_t time; // in milliseconds
    int track;
    bool isKeyFrame;
    std::string data;
    std::string alpha;
};

// The time is relative to the cluster, in 16 signed bits, so a block may lie at most 32767 ms
// after the cluster's start. The 0x80 marks a track number of one byte, which has room for tracks
// up to 126.
std::string WriteBlock(const Block& block, int64_t clusterTime)
{
    std::string head = BigEndian(uint64_t(block.track) | 0x80, 1) + BigEndian(uint64_t(block.time - clusterTime), 2);
    if (block.alpha.empty())
        return Element(0xA3, head + char(block.isKeyFrame ? 0x80 : 0) + block.data);
    // A simple block has no room for alpha, so a group carries both. A group has no key frame flag
    // either: a reference to an earlier block, here the signed byte -1, marks a picture that needs
    // others.
    const std::string addition = Element(0xA6, Number(0xEE, 1) + Element(0xA5, block.alpha));
    const std::string reference = block.isKeyFrame ? "" : Element(0xFB, "\xFF");
    return Element(0xA0, Element(0xA1, head + '\0' + block.data) + Element(0x75A1, addition) + reference);
}

// --- Sounds ---

/// Appends the sound's packets. Returns its three headers, packed as the container wants them.
std::string EncodeSound(const FilmSound& sound, int track, std::vector<Block>& blocks)
{
    vorbis_info info;
    vorbis_info_init(&info);
    if (vorbis_encode_init_vbr(&info, sound.channels, sound.frequency, 0.4F) != 0)
        throw std::runtime_error("cannot make sounds of this kind");
    vorbis_comment comment;
    vorbis_comment_init(&comment);
    if (!sound.comment.empty())
        vorbis_comment_add_tag(&comment, "COMMENT", sound.comment.c_str());
    vorbis_dsp_state state;
    vorbis_analysis_init(&state, &info);
    vorbis_block block;
    vorbis_block_init(&state, &block);

    ogg_packet headers[3];
    vorbis_analysis_headerout(&state, &comment, &headers[0], &headers[1], &headers[2]);
    // The first byte is the number of packets less one. The sizes of the first two follow as runs
    // of 255 and a rest, so 600 becomes FF FF 5A; the third size is what remains.
    std::string packed(1, 2);
    for (int i = 0; i < 2; ++i)
        packed += std::string(size_t(headers[i].bytes / 255), '\xFF') + char(headers[i].bytes % 255);
    for (const ogg_packet& header : headers)
        packed.append(reinterpret_cast<const char*>(header.packet), size_t(header.bytes));

    const auto channels = size_t(sound.channels);
    const size_t frameCount = sound.samples.size() / channels;
    constexpr size_t kPiece = 1024;
    int64_t done = 0; // frames that the packets so far give
    // 2500 frames go in as 1024, 1024, 452 and 0. An empty sound still makes the pass with 0,
    // after which Vorbis hands out what it held back.
    for (size_t begin = 0, count = kPiece; count > 0; begin += count)
    {
        count = std::min(kPiece, frameCount - begin); // the last 0 ends the sound
        float** const buffer = vorbis_analysis_buffer(&state, kPiece);
        for (size_t i = 0; i < count * channels; ++i)
            buffer[i % channels][i / channels] = sound.samples[begin * channels + i];
        vorbis_analysis_wrote(&state, int(count));
        while (vorbis_analysis_blockout(&state, &block) == 1)
        {
            vorbis_analysis(&block, nullptr);
            vorbis_bitrate_addblock(&block);
            ogg_packet packet;
            while (vorbis_bitrate_flushpacket(&state, &packet))
            {
                // A packet starts where those before it ended: after 960 frames at 48000 Hz, that
                // is 20 ms. Its granulepos is its end, so `done` changes only after the block is
                // made.
                blocks.push_back({done * 1000 / sound.frequency,
                                  track,
                                  true,
                                  std::string(reinterpret_cast<const char*>(packet.packet), size_t(packet.bytes)),
                                  {}});
                done = std::max<int64_t>(done, packet.granulepos);
            }
        }
    }
    // The state refers to `info`, which is therefore cleared last.
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
    return packed;
}

std::string SoundTrack(const FilmSound& sound, int track, std::vector<Block>& blocks)
{
    const std::string headers = EncodeSound(sound, track, blocks);
    return Element(0xAE, Number(0xD7, uint64_t(track)) + Number(0x73C5, uint64_t(track)) + Number(0x83, 2) +
                             Element(0x86, sound.codec) + Element(0x22B59C, sound.language) + Element(0x63A2, headers) +
                             Element(0xE1, Float(0xB5, sound.frequency) + Number(0x9F, uint64_t(sound.channels))));
}

std::string PictureTrack(const FilmDescription& film, std::vector<Block>& blocks)
{
    // Alpha travels as the luma of a second VP8 stream, which needs an encoder whose earlier
    // pictures are alphas too.
    PictureEncoder pictures(film), alphas(film);
    const uint8_t kGrey[] = {128, 128};
    for (int i = 0; i < film.frameCount; ++i)
    {
        // Picture 0 is a key frame at any distance, but the distance must not be 0.
        const bool isKeyFrame = i % film.keyFrameDistance == 0;
        const auto number = [&](int x, int y)
        { return IsFilmNumberWhite(i, double(x) / film.width, double(y) / film.height) ? kWhite : kGround[0]; };
        Block block{std::lround(i * 1000 / film.frameRate),
                    1,
                    isKeyFrame,
                    pictures.Encode(i, isKeyFrame, kGround + 1, number),
                    {}};
        if (film.hasAlpha)
            block.alpha = alphas.Encode(i, isKeyFrame, kGrey,
                                        [&](int, int y) { return uint8_t(y < film.height / 2 ? 255 : 128); });
        blocks.push_back(std::move(block));
    }
    const int width = film.statedWidth ? film.statedWidth : film.width;
    std::string video = Number(0xB0, uint64_t(width)) + Number(0xBA, uint64_t(film.height));
    if (film.hasAlpha)
        video += Number(0x53C0, 1);
    std::string track = Number(0xD7, 1) + Number(0x73C5, 1) + Number(0x83, 1) + Element(0x86, film.codec);
    if (film.tellsFrameRate)
        track += Number(0x23E383, uint64_t(std::lround(1e9 / film.frameRate)));
    return Element(0xAE, track + Element(0xE0, video));
}
} // namespace

std::string Film(const FilmDescription& film)
{
    std::vector<Block> blocks;
    std::string tracks = PictureTrack(film, blocks);
    for (size_t i = 0; i < film.sounds.size(); ++i)
        tracks += SoundTrack(film.sounds[i], int(i) + 2, blocks);
    // At equal times a picture must stay before the sounds, as it was put in, because clusters
    // begin at key pictures. A plain sort could also swap packets of one track that have the same
    // time.
    std::stable_sort(blocks.begin(), blocks.end(), [](const Block& a, const Block& b) { return a.time < b.time; });

    const std::string head =
        Element(0x1A45DFA3, Number(0x4286, 1) + Number(0x42F7, 1) + Number(0x42F2, 4) + Number(0x42F3, 8) +
                                Element(0x4282, "webm") + Number(0x4287, 4) + Number(0x4285, 2));
    std::string info = Number(0x2AD7B1, 1000000) + Element(0x4D80, "GameData") + Element(0x5741, "GameData");
    if (!film.isRecording)
        info += Float(0x4489, film.frameCount * 1000 / film.frameRate);
    const std::string description = Element(0x1549A966, info) + Element(0x1654AE6B, tracks);

    // Where the cues lie, which come last. All sizes are known: numbers always take the same room.
    const auto seekHead = [](uint64_t cues)
    { return Element(0x114D9B74, Element(0x4DBB, Element(0x53AB, "\x1C\x53\xBB\x6B") + Number(0x53AC, cues))); };
    std::string segment = film.isRecording ? description : seekHead(0) + description;

    // A cluster begins with each picture that needs no other.
    std::string cues;
    // 25 pictures at 25 a second with a distance of 10 give clusters at 0, 400 and 800 ms. Without
    // pictures, all sounds share one cluster, which gets no cue.
    for (size_t begin = 0, end; begin < blocks.size(); begin = end)
    {
        end = begin + 1;
        while (end < blocks.size() && !(blocks[end].track == 1 && blocks[end].isKeyFrame))
            ++end;
        const int64_t time = blocks[begin].time;
        // The cue has to be made before the cluster is appended: segment.size() is then where the
        // cluster will start, counted from the start of the segment's contents.
        if (blocks[begin].track == 1)
            cues += Element(0xBB, Number(0xB3, uint64_t(time)) +
                                      Element(0xB7, Number(0xF7, 1) + Number(0xF1, segment.size())));
        std::string cluster = Number(0xE7, uint64_t(time));
        for (size_t i = begin; i < end; ++i)
            cluster += WriteBlock(blocks[i], time);
        segment += film.isRecording ? EndlessElement(0x1F43B675, cluster) : Element(0x1F43B675, cluster);
    }
    if (film.isRecording)
        return head + EndlessElement(0x18538067, segment);
    // The cues follow directly, so they start at the present end. The new seek head is as long as
    // the placeholder, so no cluster moves and the places in the cues stay right.
    const std::string seek = seekHead(segment.size());
    segment.replace(0, seek.size(), seek);
    return head + Element(0x18538067, segment + Element(0x1C53BB6B, cues));
}

bool IsFilmNumberWhite(int number, double x, double y)
{
    return IsNumberWhite(number, int(x * kColumns), int(y * kRows));
}

int ReadFilmNumber(const std::function<bool(double x, double y)>& isWhite)
{
    int number = 0;
    for (int place = 0; place < kDigitCount; ++place)
    {
        // Squares are probed at their middles and collected row by row, the first as the highest
        // bit, which is the layout of kDigits. A single wrong square need not give -1: 0 and 8
        // differ in the middle square alone.
        int seen = 0;
        for (int row = 1; row <= 5; ++row)
            for (int column = 1; column <= 3; ++column)
                seen = seen * 2 + isWhite((place * 4 + column + 0.5) / kColumns, (row + 0.5) / kRows);
        const int* const digit = std::find(std::begin(kDigits), std::end(kDigits), seen);
        if (digit == std::end(kDigits))
            return -1;
        number = number * 10 + int(digit - kDigits);
    }
    return number;
}

} // namespace GameData
