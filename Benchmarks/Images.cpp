/*
 * Times image work of the engine beside a library that does the same: reordering channels,
 * scaling, unpacking DXT5, writing PNG and JPG, and packing rectangles. Inputs are made from fixed
 * seeds, so both sides of a pair get the same data. Most benchmarks share the one picture from
 * GetPicture and report pixels per second through CountPixels.
 */
#include "Modules/ImageConversion/ImageEncoders.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/Image/BlockDecompression.h"
#include "Runtime/Graphics/Packing/TextureAtlas.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <random>
#include <vector>

#include <jpeglib.h>
#include <libyuv.h>
#include <pixman.h>
#include <png.h>
#include <squish.h>
#define STB_RECT_PACK_IMPLEMENTATION
#include <stb/stb_rect_pack.h>

namespace
{
constexpr int kWidth = 1920, kHeight = 1080, kRowBytes = kWidth * 4;
constexpr int kSmallWidth = 1000, kSmallHeight = 600;

/// Smooth, with some noise, as games look.
const Image& GetPicture()
{
    // Only the Image object is const; its pixels are still written through GetRowPtr. Both statics
    // are set up on the first call, in this order, so the drawing finds the image already made.
    static const Image s_Picture(kWidth, kHeight, kFormatRGBA8_UNorm);
    static const bool s_IsDrawn = []
    {
        std::minstd_rand random;
        // x counts bytes: x / 4 is the pixel and x % 4 the channel, which shifts the wave so that
        // the channels differ. The sum stays between 128 - 100 = 28 and 128 + 100 + 7 = 235, so
        // the cast to uint8_t never wraps.
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kRowBytes; ++x)
                s_Picture.GetRowPtr(y)[x] =
                    uint8_t(128 + 100 * std::sin(float(x / 4) * 0.01F + float(x % 4)) * std::cos(float(y) * 0.02F) +
                            float(random() % 8));
        return true;
    }();
    benchmark::DoNotOptimize(s_IsDrawn);
    return s_Picture;
}

void CountPixels(benchmark::State& state, int width, int height)
{
    state.SetItemsProcessed(int64_t(state.iterations()) * width * height);
}

void ConvertImageToARGB(benchmark::State& state)
{
    const Image converted(kWidth, kHeight, kFormatARGB8_UNorm);
    for (auto _ : state)
        BlitImage(GetPicture(), converted, kBlitCopy);
    CountPixels(state, kWidth, kHeight);
}
BENCHMARK(ConvertImageToARGB);

void ConvertImageToARGBWithYUV(benchmark::State& state)
{
    const Image converted(kWidth, kHeight, kFormatARGB8_UNorm);
    // libyuv names its formats by the 32-bit word on little-endian machines, so ARGBToRGBA moves
    // the fourth byte in memory to the front: R, G, B, A becomes A, R, G, B.
    for (auto _ : state)
        libyuv::ARGBToRGBA(GetPicture().GetPixels(), kRowBytes, converted.GetPixels(), kRowBytes, kWidth, kHeight);
    CountPixels(state, kWidth, kHeight);
}
BENCHMARK(ConvertImageToARGBWithYUV);

void ScaleImage(benchmark::State& state)
{
    const Image scaled(kSmallWidth, kSmallHeight, kFormatRGBA8_UNorm);
    for (auto _ : state)
        BlitImage(GetPicture(), scaled, kBlitScaleBilinear);
    CountPixels(state, kSmallWidth, kSmallHeight);
}
BENCHMARK(ScaleImage);

void ScaleImageWithPixman(benchmark::State& state)
{
    const Image scaled(kSmallWidth, kSmallHeight, kFormatRGBA8_UNorm);
    // pixman works on the pixels of the Image without copying them, so unref later frees the
    // wrapper alone. Calling RGBA data a8r8g8b8 makes no difference, as both images share the
    // order and all channels are filtered alike.
    const auto wrap = [](const Image& image)
    {
        return pixman_image_create_bits(PIXMAN_a8r8g8b8, image.GetWidth(), image.GetHeight(),
                                        reinterpret_cast<uint32_t*>(image.GetPixels()), image.GetRowBytes());
    };
    pixman_image_t *from = wrap(GetPicture()), *to = wrap(scaled);
    pixman_transform_t transform;
    // The transform leads from target to source, hence the large size over the small one: 1920 /
    // 1000 = 1.92 across and 1080 / 600 = 1.8 down. Target column 500 reads near source column
    // 960.
    pixman_transform_init_scale(&transform, pixman_double_to_fixed(double(kWidth) / kSmallWidth),
                                pixman_double_to_fixed(double(kHeight) / kSmallHeight));
    pixman_image_set_transform(from, &transform);
    pixman_image_set_filter(from, PIXMAN_FILTER_BILINEAR, nullptr, 0);
    pixman_image_set_repeat(from, PIXMAN_REPEAT_PAD);
    for (auto _ : state)
        pixman_image_composite32(PIXMAN_OP_SRC, from, nullptr, to, 0, 0, 0, 0, 0, 0, kSmallWidth, kSmallHeight);
    pixman_image_unref(from);
    pixman_image_unref(to);
    CountPixels(state, kSmallWidth, kSmallHeight);
}
BENCHMARK(ScaleImageWithPixman);

constexpr int kBlockImageSize = 512;

// DXT5 keeps 4 x 4 pixels in 16 bytes, one byte per pixel, so 512 x 512 bytes are the 128 x 128
// blocks of the image. Any 16 bytes form a valid block, so random ones will do.
std::vector<uint8_t> MakeBlocks()
{
    std::minstd_rand random;
    std::vector<uint8_t> blocks(size_t(kBlockImageSize) * kBlockImageSize);
    for (uint8_t& byte : blocks)
        byte = uint8_t(random() >> 8);
    return blocks;
}

void UnpackDXT5(benchmark::State& state)
{
    const std::vector<uint8_t> blocks = MakeBlocks();
    const Image image(kBlockImageSize, kBlockImageSize, kFormatRGBA8_UNorm);
    for (auto _ : state)
        DecompressBlockCompressedImage(kFormatBC3_UNorm, kFormatRGBA8_UNorm, kBlockImageSize, kBlockImageSize,
                                       blocks.data(), kBlockImageSize, image.GetPixels());
    CountPixels(state, kBlockImageSize, kBlockImageSize);
}
BENCHMARK(UnpackDXT5);

void UnpackDXT5WithSquish(benchmark::State& state)
{
    const std::vector<uint8_t> blocks = MakeBlocks();
    const Image image(kBlockImageSize, kBlockImageSize, kFormatRGBA8_UNorm);
    for (auto _ : state)
        squish::DecompressImage(image.GetPixels(), kBlockImageSize, kBlockImageSize, blocks.data(), squish::kDxt5);
    CountPixels(state, kBlockImageSize, kBlockImageSize);
}
BENCHMARK(UnpackDXT5WithSquish);

// --- Files ---

template <TextureEncodeFormat kFormat>
void EncodePicture(benchmark::State& state)
{
    for (auto _ : state)
    {
        dynamic_array<uint8_t> file;
        EncodeImage(GetPicture(), kFormat, 75, file);
    }
    CountPixels(state, kWidth, kHeight);
}
BENCHMARK(EncodePicture<kEncodePNG>)->Name("EncodePNG");

void EncodePNGWithoutEngine(benchmark::State& state)
{
    for (auto _ : state)
    {
        std::vector<uint8_t> file;
        png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        png_infop info = png_create_info_struct(png);
        // Captures nothing, since libpng takes a plain function pointer; the vector comes back
        // through png_get_io_ptr.
        const auto append = [](png_structp p, png_bytep data, png_size_t size)
        {
            auto& out = *static_cast<std::vector<uint8_t>*>(png_get_io_ptr(p));
            out.insert(out.end(), data, data + size);
        };
        png_set_write_fn(png, &file, append, nullptr);
        png_set_compression_level(png, 1);
        png_set_IHDR(png, info, kWidth, kHeight, 8, PNG_COLOR_TYPE_RGBA, 0, 0, 0);
        png_write_info(png, info);
        for (int y = 0; y < kHeight; ++y)
            png_write_row(png, GetPicture().GetRowPtr(y));
        png_write_end(png, nullptr);
        png_destroy_write_struct(&png, &info);
    }
    CountPixels(state, kWidth, kHeight);
}
BENCHMARK(EncodePNGWithoutEngine);

BENCHMARK(EncodePicture<kEncodeJPG>)->Name("EncodeJPG");

void EncodeJPGWithoutEngine(benchmark::State& state)
{
    for (auto _ : state)
    {
        jpeg_compress_struct jpg;
        jpeg_error_mgr errors;
        // Has to be set before jpeg_create_compress, which may already report an error through it.
        jpg.err = jpeg_std_error(&errors);
        jpeg_create_compress(&jpg);
        // Given null and 0, jpeg_mem_dest allocates the buffer itself and may replace it as the
        // data grows. The final address is in file after jpeg_finish_compress, and the caller has
        // to free it.
        unsigned char* file = nullptr;
        unsigned long size = 0;
        jpeg_mem_dest(&jpg, &file, &size);
        jpg.image_width = kWidth;
        jpg.image_height = kHeight;
        jpg.input_components = 4;
        jpg.in_color_space = JCS_EXT_RGBX;
        // Reads in_color_space, so it comes after that is set. It also chooses quality 75, the
        // number that EncodePicture passes.
        jpeg_set_defaults(&jpg);
        jpeg_start_compress(&jpg, TRUE);
        for (int y = 0; y < kHeight; ++y)
        {
            JSAMPROW row = GetPicture().GetRowPtr(y);
            jpeg_write_scanlines(&jpg, &row, 1);
        }
        jpeg_finish_compress(&jpg);
        jpeg_destroy_compress(&jpg);
        free(file);
    }
    CountPixels(state, kWidth, kHeight);
}
BENCHMARK(EncodeJPGWithoutEngine);

// --- Atlases ---

constexpr int kRectCount = 1000, kPageSize = 4096;

std::vector<Vector2f> MakeSizes()
{
    std::minstd_rand random;
    std::vector<Vector2f> sizes;
    // Sides are whole numbers from 8 to 127. On average a rectangle covers about 67.5 x 67.5, so
    // all 1,000 need some 4.6 of the 16.8 million pixels of a page.
    for (int i = 0; i < kRectCount; ++i)
        sizes.push_back(Vector2f(float(8 + random() % 120), float(8 + random() % 120)));
    return sizes;
}

void PackRectangles(benchmark::State& state)
{
    const std::vector<Vector2f> sizes = MakeSizes();
    for (auto _ : state)
    {
        dynamic_array<Vector2f> packedSizes(sizes.data(), sizes.data() + sizes.size());
        PackedRects packed;
        PackRectsIntoPages(packedSizes, kPageSize, kPageSize, 0, packed);
    }
}
BENCHMARK(PackRectangles);

void PackRectanglesWithStb(benchmark::State& state)
{
    const std::vector<Vector2f> sizes = MakeSizes();
    // As many nodes as the page is wide: with fewer, stb could run out of them or would have to
    // round widths up.
    std::vector<stbrp_node> nodes(kPageSize);
    for (auto _ : state)
    {
        std::vector<stbrp_rect> rects;
        for (const Vector2f& size : sizes)
            rects.push_back({0, int(size.x), int(size.y), 0, 0, 0});
        stbrp_context context;
        stbrp_init_target(&context, kPageSize, kPageSize, nodes.data(), int(nodes.size()));
        stbrp_pack_rects(&context, rects.data(), int(rects.size()));
    }
}
BENCHMARK(PackRectanglesWithStb);
} // namespace
