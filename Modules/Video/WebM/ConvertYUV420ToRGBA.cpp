/*
 * Turns planar YUV pictures into RGBA rows. ConvertYUV420ToRGBA gathers the plane pointers of a
 * row into a PlaneRow. Where the processor has AVX2, ConvertWithWideVectors does as many groups of
 * 32 pixels as fit and ConvertPixels finishes the row; elsewhere ConvertPixels does the whole row.
 * Both must round alike, or a seam would show where one takes over from the other.
 */
#include "Modules/Video/WebM/ConvertYUV420ToRGBA.h"

#include <algorithm>
#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace
{
struct PlaneRow
{
    const uint8_t* y;
    const uint8_t* u;
    const uint8_t* v;
    const uint8_t* a; // or null
};

// The factors have 6 fractional bits. The offsets of luma and colour are subtracted together with the colour's share,
// and not in the end: so all sums fit into 16 bits, except those that are cut to 255 anyway.

void ConvertPixels(const PlaneRow& row, uint8_t* out, int begin, int end)
{
    // The shift rounds down, also below zero, just as _mm256_srai_epi16 does, and the clamp
    // matches _mm256_packus_epi16.
    const auto toByte = [](int value) { return uint8_t(std::clamp(value >> 6, 0, 255)); };
    for (int x = begin; x < end; ++x)
    {
        const int light = 74 * row.y[x];
        const int u = row.u[x / 2];
        const int v = row.v[x / 2];
        uint8_t* const pixel = out + 4 * ptrdiff_t(x);
        // 14240 is 16 * 74 + 128 * 102, the offsets of luma and V. With u = v = 128, y = 16 gives
        // 0 in the three colours, and y = 235 gives (17390 - 1184) >> 6 = 253.
        pixel[0] = toByte(light + (102 * v - 14240));
        pixel[1] = toByte(light + (8672 - 25 * u - 52 * v));
        pixel[2] = toByte(light + (127 * u - 17440));
        pixel[3] = row.a ? row.a[x] : 255;
    }
}

#ifdef __x86_64__
#pragma GCC push_options
#pragma GCC target("avx2")
/// Makes factors for two neighbouring bytes, whose products `_mm256_maddubs_epi16` adds up.
__m256i MakeFactors(int even, int odd)
{
    // The mask keeps the sign bits of a negative even factor out of the odd one's byte: -25 and
    // -52 become 0xE7 and 0xCC, together 0xCCE7. Factors are signed bytes, so 127 is the largest.
    return _mm256_set1_epi16(short((even & 255) | odd * 256));
}

struct Light
{
    // Vectors have two halves that don't mix: one has pixels 0 to 7 and 16 to 23, the other the rest.
    __m256i pixels0, pixels8;
};

// `uv` has 16 pairs of U and V, and unpacking a sum with itself gives it to two neighbouring
// pixels. Blue needs the saturating addition: y = u = 255 makes 18870 + 14945 = 33815, which is
// held at 32767 and packed to 255 instead of wrapping below zero. Packing also works within
// halves, so the bytes come back in the order of the pixels.
__m256i MixColor(const Light& light, __m256i uv, __m256i factors, int constant)
{
    const __m256i color = _mm256_add_epi16(_mm256_maddubs_epi16(uv, factors), _mm256_set1_epi16(short(constant)));
    const __m256i sum0 = _mm256_adds_epi16(light.pixels0, _mm256_unpacklo_epi16(color, color));
    const __m256i sum8 = _mm256_adds_epi16(light.pixels8, _mm256_unpackhi_epi16(color, color));
    return _mm256_packus_epi16(_mm256_srai_epi16(sum0, 6), _mm256_srai_epi16(sum8, 6));
}

/// 32 pixels at a time. Returns how many it has done.
int ConvertWithWideVectors(const PlaneRow& row, uint8_t* out, int width)
{
    const auto load16 = [](const uint8_t* bytes) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes)); };
    int x = 0;
    for (; x + 32 <= width; x += 32)
    {
        const __m256i y = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(row.y + x));
        const __m256i zero = _mm256_setzero_si256();
        const Light light = {_mm256_maddubs_epi16(_mm256_unpacklo_epi8(y, zero), MakeFactors(74, 0)),
                             _mm256_maddubs_epi16(_mm256_unpackhi_epi8(y, zero), MakeFactors(74, 0))};
        const __m128i u = load16(row.u + x / 2), v = load16(row.v + x / 2);
        // Colours 0 to 7 must lie in the lower half and 8 to 15 in the upper, because MixColor
        // unpacks within halves.
        const __m256i uv = _mm256_set_m128i(_mm_unpackhi_epi8(u, v), _mm_unpacklo_epi8(u, v));
        const __m256i red = MixColor(light, uv, MakeFactors(0, 102), -14240);
        const __m256i green = MixColor(light, uv, MakeFactors(-25, -52), 8672);
        const __m256i blue = MixColor(light, uv, MakeFactors(127, 0), -17440);
        const __m256i alpha =
            row.a ? _mm256_loadu_si256(reinterpret_cast<const __m256i*>(row.a + x)) : _mm256_set1_epi8(-1);

        const __m256i redGreen0 = _mm256_unpacklo_epi8(red, green), redGreen1 = _mm256_unpackhi_epi8(red, green);
        const __m256i blueAlpha0 = _mm256_unpacklo_epi8(blue, alpha), blueAlpha1 = _mm256_unpackhi_epi8(blue, alpha);
        const __m256i pixels0 = _mm256_unpacklo_epi16(redGreen0, blueAlpha0); // 0 to 3, 16 to 19
        const __m256i pixels1 = _mm256_unpackhi_epi16(redGreen0, blueAlpha0);
        const __m256i pixels2 = _mm256_unpacklo_epi16(redGreen1, blueAlpha1);
        const __m256i pixels3 = _mm256_unpackhi_epi16(redGreen1, blueAlpha1);
        auto* const place = reinterpret_cast<__m256i*>(out + 4 * ptrdiff_t(x));
        // 0x20 joins the lower halves, which hold pixels 0 to 15, and 0x31 the upper ones with 16
        // to 31.
        _mm256_storeu_si256(place, _mm256_permute2x128_si256(pixels0, pixels1, 0x20));
        _mm256_storeu_si256(place + 1, _mm256_permute2x128_si256(pixels2, pixels3, 0x20));
        _mm256_storeu_si256(place + 2, _mm256_permute2x128_si256(pixels0, pixels1, 0x31));
        _mm256_storeu_si256(place + 3, _mm256_permute2x128_si256(pixels2, pixels3, 0x31));
    }
    return x;
}
#pragma GCC pop_options
#endif
} // namespace

void ConvertYUV420ToRGBA(const YUV420PlaneSet& planes, const ImageReference& image)
{
    for (int y = 0; y < image.GetHeight(); ++y)
    {
        const PlaneRow row = {planes.planeY + ptrdiff_t(y) * planes.strideY,
                              planes.planeU + ptrdiff_t(y / 2) * planes.strideU,
                              planes.planeV + ptrdiff_t(y / 2) * planes.strideV,
                              planes.planeA ? planes.planeA + ptrdiff_t(y) * planes.strideA : nullptr};
        int done = 0;
#ifdef __x86_64__
        static const bool s_HasWideVectors = __builtin_cpu_supports("avx2");
        if (s_HasWideVectors)
            done = ConvertWithWideVectors(row, image.GetRowPtr(y), image.GetWidth());
#endif
        ConvertPixels(row, image.GetRowPtr(y), done, image.GetWidth());
    }
}
