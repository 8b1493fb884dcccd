/*
 * Compares two steps of playing video, at 1280 by 720, with the libraries for them.
 * ConvertPictures hands the same three planes to either colour conversion. For decoding, FilmFile
 * writes a short WebM film: ReadFilm takes it through VideoMedia, from the file to planes, while
 * ReadFilm_libvpx collects the compressed frames beforehand and times the decoder alone.
 */
#include "GameData/Film.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/WebM/ConvertYUV420ToRGBA.h"
#include "Modules/Video/WebM/VP8Decoder.h"
#include "Modules/Video/WebM/WebMBlockCursor.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <benchmark/benchmark.h>
#include <fstream>
#include <libyuv.h>

static constexpr int kWidth = 1280, kHeight = 720;

// --- Colours of a picture ---

template <class Convert>
static void ConvertPictures(benchmark::State& state, Convert convert)
{
    // One value of u and of v serves two by two pixels: y has 921,600 bytes, u and v have 230,400
    // each.
    const std::vector<uint8_t> y(kWidth * kHeight, 100), u(kWidth * kHeight / 4, 90), v(kWidth * kHeight / 4, 150);
    Image image(kWidth, kHeight, kFormatRGBA8_UNorm);
    for (auto _ : state)
        convert(y.data(), u.data(), v.data(), image);
    state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}

static void ConvertFilmColors(benchmark::State& state)
{
    ConvertPictures(state,
                    [](const uint8_t* y, const uint8_t* u, const uint8_t* v, Image& image) {
                        ConvertYUV420ToRGBA({y, u, v, nullptr, kWidth, kWidth / 2, kWidth / 2, 0}, image);
                    });
}
BENCHMARK(ConvertFilmColors);

static void ConvertFilmColors_libyuv(benchmark::State& state)
{
    ConvertPictures(state,
                    [](const uint8_t* y, const uint8_t* u, const uint8_t* v, Image& image)
                    {
                        // libyuv names channels from the highest byte of a little-endian word
                        // downwards, so its ABGR lies in memory as R, G, B, A, which is the
                        // image's format.
                        libyuv::I420ToABGR(y, kWidth, u, kWidth / 2, v, kWidth / 2, image.GetPixels(),
                                           image.GetRowBytes(), kWidth, kHeight);
                    });
}
BENCHMARK(ConvertFilmColors_libyuv);

// --- Pictures of a film, as planes ---

struct FilmFile : TemporaryFileSystem
{
    FilmFile()
    {
        // The stream is a temporary, so the film is flushed and closed at the end of this
        // statement, before a benchmark opens it.
        std::ofstream(m_Folder.c_str() + std::string("/film.webm"))
            << GameData::Film({.width = kWidth, .height = kHeight, .frameCount = 30});
    }
};

static void ReadFilm(benchmark::State& state)
{
    const FilmFile file;
    const std::unique_ptr<VideoMedia> film = CreateVideoMedia(kVideoMediaWebM);
    film->OpenRange("film.webm", 0, 0, {});
    Image y(kWidth, kHeight, kFormatAlpha8_UNorm), u(kWidth / 2, kHeight / 2, kFormatAlpha8_UNorm),
        v(kWidth / 2, kHeight / 2, kFormatAlpha8_UNorm);
    VideoFrameInfo frame;
    // A round that gets no picture rewinds instead. If that happens just at the end of the 30
    // pictures, it is one round in 31.
    for (auto _ : state)
        if (!film->ReadVideoFramePlanes(y, u, v, frame))
            film->Rewind();
}
BENCHMARK(ReadFilm);

static void ReadFilm_libvpx(benchmark::State& state)
{
    const FilmFile file;
    WebMBlockCursor cursor(OpenVideoData("film.webm", 0, 0));
    cursor.Open();
    std::vector<std::vector<uint8_t>> frames;
    // The bytes are copied, as the cursor moves on to the next frame.
    while (cursor.ReadFrame())
        frames.emplace_back(cursor.GetFrame().begin(), cursor.GetFrame().end());
    VP8Decoder decoder;
    decoder.Open(kWidth, kHeight);
    size_t next = 0;
    // Frames are taken in order, since a VP8 frame may build on those before it. After the last
    // one the first comes again, which as the start of a stream needs no other.
    for (auto _ : state)
        benchmark::DoNotOptimize(decoder.Decode(frames[next++ % frames.size()]));
}
BENCHMARK(ReadFilm_libvpx);
