/*
 * Measures how long a canvas takes to bring its batches up to date after a change.
 * CanvasWithImages scatters images over a canvas and renders once, so the benchmarks start from a
 * finished state. Each round then makes a change and runs the same three steps: process the
 * changes, update the batches, and sync their output. BatchCanvas varies the number of images and
 * moves, ChangeCanvas the kind of change.
 */
#include "Modules/UI/Tests/CanvasScene.h"

#include <benchmark/benchmark.h>

#include <random>

// What a canvas with many images costs when one of them changes.

namespace
{
struct CanvasWithImages : CanvasScene
{
    explicit CanvasWithImages(int64_t count)
    {
        // A fixed seed: the layout is the same in every run.
        std::mt19937 random(1);
        const auto pick = [&](float size) { return std::uniform_real_distribution<float>(-size, size)(random); };
        Texture2D* textures[3];
        for (Texture2D*& texture : textures)
        {
            texture = Texture2D::Create();
            texture->InitTexture(2, 2, kTextureFormatRGBA32);
            texture->Apply();
        }
        canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
        // Positions spread over 1920 by 1080 units around the middle. With three textures at
        // random, neighbours in the order often differ in theirs.
        for (int64_t i = 0; i < count; ++i)
            MakeImage(canvas, {pick(960), pick(540)}, {30, 30}, ColorRGBAf(1, 1, 1, 1), textures[random() % 3]);
        RenderAll();
    }

    Canvas& canvas = MakeCanvas("canvas");
};
} // namespace

static void BatchCanvas(benchmark::State& state)
{
    CanvasWithImages scene(state.range(0));
    CanvasBatchData& data = scene.canvas.GetBatchData();
    std::mt19937 random(2);
    for (auto _ : state)
    {
        for (int64_t i = 0; i < state.range(1); ++i)
        {
            // The same image can be picked more than once, so 10,000 moves don't reach all of
            // 10,000 images.
            Transform& image = scene.canvas.GetTransform().GetChild(uint32_t(random() % state.range(0)));
            image.SetLocalPosition(image.GetLocalPosition() + Vector3f(random() % 2 == 0 ? 3 : -3, 0, 0));
        }
        Canvas::ProcessChanges();
        scene.canvas.UpdateBatches();
        // Inside the timed part, so that a round ends with complete output, from which the draws
        // are read after the loop.
        data.output.Sync();
    }
    state.counters["draws"] = data.output.usedSubBatchCount;
}
BENCHMARK(BatchCanvas)
    ->Args({100, 1})
    ->Args({10'000, 1})
    ->Args({10'000, 10'000})
    ->ArgNames({"images", "moved"})
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

// The values serve as the benchmark's argument and as index into kLabels. A new one needs a label
// in the same place, and kMoved must stay last, as it ends the range that is run.
enum Change
{
    kShown,      // an image comes and goes
    kMadeAnew,   // it is destroyed, and another one made
    kMovedBelow, // it changes places with its neighbour
    kFaded,      // all of them, by their group
    kMoved       // the canvas itself, with all that is on it
};

/// 10,000 images, of which one changes, or all fade.
static void ChangeCanvas(benchmark::State& state)
{
    CanvasWithImages scene(10'000);
    Transform& canvas = scene.canvas.GetTransform();
    if (state.range(0) == kMoved)
        scene.canvas.SetRenderMode(Canvas::kWorldSpace);
    // Added for every kind of change, so that all of them work on the same canvas.
    auto& group = static_cast<CanvasGroup&>(*AddComponentByName(canvas.GetGameObject(), "CanvasGroup"));
    for (auto _ : state)
    {
        // Looked up in each round, because kMadeAnew destroys the image that was here; the one
        // after it then moves up, and the new one keeps the number at 10,000.
        Transform& image = canvas.GetChild(5'000);
        switch (state.range(0))
        {
        case kShown:
            // Hides in one round and shows in the next.
            image.GetGameObject().SetActive(!image.GetGameObject().IsSelfActive());
            break;
        case kMadeAnew:
            DestroyObjectHighLevel(&image.GetGameObject());
            CanvasScene::MakeImage(scene.canvas, {100, 100}, {30, 30}, ColorRGBAf(1, 1, 1, 1));
            break;
        case kMovedBelow:
            // The neighbour slides to 5,000 and is moved in the next round, so the order really
            // changes each time.
            image.SetSiblingIndex(5'001);
            break;
        case kFaded:
            // Both 1 and 0.5 are exact as floats, so the comparison is reliable.
            group.SetAlpha(group.GetAlpha() == 1 ? 0.5F : 1);
            break;
        default:
            canvas.SetLocalPosition(canvas.GetLocalPosition() + Vector3f(1, 0, 0));
        }
        Canvas::ProcessChanges();
        scene.canvas.UpdateBatches();
        scene.canvas.GetBatchData().output.Sync();
    }
    constexpr const char* kLabels[] = {"shown or hidden", "made anew", "another order", "all fade", "the canvas moves"};
    state.SetLabel(kLabels[state.range(0)]);
}
BENCHMARK(ChangeCanvas)
    ->DenseRange(kShown, kMoved)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
