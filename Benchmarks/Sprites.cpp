/*
 * Sets the engine's sprite drawing, outline tracing and line simplification beside SDL, potrace
 * and Boost, and times the sorting of renderers after a small change. The two benchmarks of a pair
 * work on the same layout or on input from the same generator, MakeStar or MakeLine. Scenes and
 * inputs are made before the timed loops. The drawing loops wait for the frame to be finished, so
 * that they measure rendering and not just the queueing of commands.
 */
#include "Runtime/Math/LineUtility.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Sprites/Outline/SpriteMeshGenerator.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"

#include <SDL2/SDL.h>
#include <benchmark/benchmark.h>
#include <boost/geometry.hpp>
#include <potracelib.h>

#include <cmath>
#include <random>
#include <vector>

// --- Small turned sprites with one texture, beside SDL on the same driver ---

namespace
{
constexpr int kSpriteCount = 50'000;
// The window has the proportions of the 4 by 3 units over which the engine's sprites are spread.
constexpr int kWidth = 200, kHeight = 150;

void DrawManySprites(benchmark::State& state)
{
    SpriteScene scene;
    // Four texels at 50 to the unit make a sprite 0.08 units wide, a fiftieth of the 4 units. The
    // SDL sprites, 4 pixels of 200, cover the same share.
    Sprite& sprite = SpriteScene::AddSprite(
        {.texture = &SpriteScene::AddTexture(4, "wwwwwrrwwrrwwwww"), .rect = Rectf(0, 0, 4, 4), .pixelsToUnits = 50});
    // A grid of 250 columns and 200 rows, where i / 250 is meant to drop the remainder. Sprite 251
    // is in column 1 of row 1, at x = -1.984 and y = -1.485.
    for (int i = 0; i < kSpriteCount; ++i)
        SpriteScene::Show(sprite, {float(i % 250) / 250 * 4 - 2, float(i / 250) / 200 * 3 - 1.5F})
            .GetGameObject()
            .GetTransform()
            ->SetRotation(EulerToQuaternion({0, 0, float(i)}));
    for (auto _ : state)
    {
        SpriteScene::RenderFrame();
        scene.window.device.FinishRendering();
    }
    state.SetItemsProcessed(state.iterations() * kSpriteCount);
}
// Real time also counts the waiting for the driver, which the CPU time of this thread would leave
// out.
BENCHMARK(DrawManySprites)->Unit(benchmark::kMillisecond)->UseRealTime();

void DrawManySpritesSDL(benchmark::State& state)
{
    // Hints take effect only if they are set before SDL picks its video driver and renderer.
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    SDL_SetHint(SDL_HINT_RENDER_DRIVER, "opengl");
    SDL_Init(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("", 0, 0, kWidth, kHeight, SDL_WINDOW_OPENGL);
    SDL_Renderer* renderer = SDL_CreateRenderer(window, -1, SDL_RENDERER_ACCELERATED);
    SDL_Texture* texture = SDL_CreateTexture(renderer, SDL_PIXELFORMAT_RGBA32, SDL_TEXTUREACCESS_STATIC, 4, 4);
    // One check covers the steps before it too: without a window there is no renderer, and without
    // a renderer no texture. After the error the loop runs no iterations.
    if (!texture)
        state.SkipWithError("SDL has no OpenGL here");
    // Sixteen opaque white pixels. The pitch given below is in bytes: 4 pixels of 4 bytes make 16.
    const std::vector<uint32_t> pixels(16, 0xFFFFFFFF);
    SDL_UpdateTexture(texture, nullptr, pixels.data(), 16);
    SDL_SetTextureBlendMode(texture, SDL_BLENDMODE_BLEND);
    uint32_t pixel;
    // Reading back a single pixel is enough to make SDL send its queued draws, and costs little
    // copying.
    const SDL_Rect corner = {0, 0, 1, 1};
    for (auto _ : state)
    {
        SDL_RenderClear(renderer);
        for (int i = 0; i < kSpriteCount; ++i)
        {
            // The same grid in pixels. SDL takes degrees, so i * 57.3 is a turn of about i
            // radians.
            const SDL_FRect place = {float(i % 250) / 250 * kWidth, float(i / 250) / 200 * kHeight, 4, 4};
            SDL_RenderCopyExF(renderer, texture, nullptr, &place, i * 57.3, nullptr, SDL_FLIP_NONE);
        }
        SDL_RenderReadPixels(renderer, &corner, SDL_PIXELFORMAT_RGBA32, &pixel, 4); // waits for it
    }
    state.SetItemsProcessed(state.iterations() * kSpriteCount);
    SDL_DestroyTexture(texture);
    SDL_DestroyRenderer(renderer);
    SDL_DestroyWindow(window);
    SDL_Quit();
}
BENCHMARK(DrawManySpritesSDL)->Unit(benchmark::kMillisecond)->UseRealTime();

/// One renderer among 4,000 in 100 groups gets another order.
void SortChangedGroup(benchmark::State& state)
{
    SpriteScene scene;
    std::vector<SpriteRenderer*> renderers;
    for (int i = 0; i < 100; ++i)
    {
        GameObject& group = *CreateActiveGameObjectWithComponents("group", {"Transform", "SortingGroup"});
        for (int j = 0; j < 40; ++j)
        {
            GameObject& member = *CreateActiveGameObjectWithComponents("member", {"Transform", "SpriteRenderer"});
            member.GetTransform()->SetParent(group.GetTransform());
            renderers.push_back(member.GetComponent<SpriteRenderer>());
        }
    }
    // Sorts the new groups before timing starts, so that the loop measures only what one change
    // costs.
    GetSortingGroupManager().Update();
    int16_t order = 0;
    for (auto _ : state)
    {
        ++order;
        // The mask keeps the index from being negative once order wraps to -32768. Steps of 37
        // move to another group nearly each time: order 1 picks renderer 37 in group 0, order 2
        // picks 74 in group 1, and order 109 wraps round to 33.
        renderers[size_t(order & 0x7FFF) * 37 % renderers.size()]->SetSortingOrder(order);
        GetSortingGroupManager().Update();
    }
}
BENCHMARK(SortChangedGroup);

// --- Outlines of pictures, beside potrace ---

constexpr int kEdge = 1024;

/// A star, with so many specks around it.
std::vector<ColorRGBA32> MakeStar(int speckCount)
{
    std::vector<ColorRGBA32> pixels(size_t(kEdge) * kEdge, ColorRGBA32(0, 0, 0, 0));
    for (int y = 0; y < kEdge; ++y)
        for (int x = 0; x < kEdge; ++x)
        {
            // Measured from the centre, the edge lies between 150 and 450 pixels away and swings
            // five times in a full turn, which makes five points. As 450 is less than 512, the
            // star never touches the border.
            const float u = float(x) - kEdge / 2, v = float(y) - kEdge / 2;
            if (std::hypot(u, v) < 300 + 150 * std::cos(5 * std::atan2(v, u)))
                pixels[size_t(y) * kEdge + x].a = 255;
        }
    std::mt19937 random(1);
    for (int i = 0; i < speckCount; ++i)
    {
        // A speck is 3 by 3 pixels. Its corner is at most 1020, so its last pixel is at 1022,
        // inside the picture. Specks may overlap one another or the star, so fewer may be seen
        // than were asked for.
        const int x = int(random() % (kEdge - 3)), y = int(random() % (kEdge - 3));
        for (int j = 0; j < 9; ++j)
            pixels[size_t(y + j / 3) * kEdge + x + j % 3].a = 255;
    }
    return pixels;
}

void TraceOutlines(benchmark::State& state)
{
    const std::vector<ColorRGBA32> pixels = MakeStar(int(state.range(0)));
    for (auto _ : state)
    {
        SpriteMeshGenerator generator(kEdge, kEdge);
        generator.MakeShape(pixels.data(), {.detail = 0.25F});
        benchmark::DoNotOptimize(generator.GetPathCount());
    }
}
BENCHMARK(TraceOutlines)->Arg(0)->Arg(6000)->ArgName("specks")->Unit(benchmark::kMillisecond);

/// It gets a bit for each pixel; making those is part of the work.
void TraceOutlinesPotrace(benchmark::State& state)
{
    const std::vector<ColorRGBA32> pixels = MakeStar(int(state.range(0)));
    constexpr int kWordBits = int(sizeof(potrace_word)) * 8;
    potrace_param_t* parameters = potrace_param_default();
    for (auto _ : state)
    {
        // The words must start as zero, because bits are only ever added to them.
        std::vector<potrace_word> words(size_t(kEdge) * kEdge / kWordBits);
        // potrace wants the leftmost pixel in the highest bit. With 64-bit words, pixel 0 is bit
        // 63 of word 0 and pixel 65 is bit 62 of word 1. A row of 1024 pixels fills its words
        // exactly, so i can run on across rows without padding.
        for (size_t i = 0; i < pixels.size(); ++i)
            words[i / kWordBits] |= potrace_word(pixels[i].a > 0) << (kWordBits - 1 - i % kWordBits);
        const potrace_bitmap_t bitmap = {kEdge, kEdge, kEdge / kWordBits, words.data()};
        potrace_state_free(potrace_trace(parameters, &bitmap));
    }
    potrace_param_free(parameters);
}
BENCHMARK(TraceOutlinesPotrace)->Arg(0)->Arg(6000)->ArgName("specks")->Unit(benchmark::kMillisecond);

// --- Lines with fewer points, beside Boost ---

std::vector<Vector2f> MakeLine()
{
    std::mt19937 random(1);
    std::vector<Vector2f> points;
    // A sine of height 100, with noise that stays below the tolerance of 1 given to both
    // simplifiers.
    for (int i = 0; i < 100'000; ++i)
        points.emplace_back(float(i) * 0.1F, 100 * std::sin(float(i) * 0.001F) + float(random() % 1000) * 0.001F);
    return points;
}

void SimplifyLine(benchmark::State& state)
{
    const std::vector<Vector2f> points = MakeLine();
    dynamic_array<int32_t> kept;
    for (auto _ : state)
        LineUtility::GeneratePointsToKeep2D(points.data(), points.size(), 1, kept);
    // How many points were left, to be compared with Boost's count: a faster run that keeps far
    // more points has done a different job.
    state.counters["kept"] = double(kept.size());
}
BENCHMARK(SimplifyLine)->Unit(benchmark::kMillisecond);

void SimplifyLineBoost(benchmark::State& state)
{
    using Point = boost::geometry::model::d2::point_xy<float>;
    boost::geometry::model::linestring<Point> line, simplified;
    for (const Vector2f& point : MakeLine())
        line.emplace_back(point.x, point.y);
    for (auto _ : state)
    {
        // Clearing keeps the memory, so later iterations seldom allocate.
        simplified.clear();
        boost::geometry::simplify(line, simplified, 1.0F);
    }
    state.counters["kept"] = double(simplified.size());
}
BENCHMARK(SimplifyLineBoost)->Unit(benchmark::kMillisecond);
} // namespace
