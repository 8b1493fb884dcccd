#include "Modules/UI/Tests/CanvasScene.h"

#include <benchmark/benchmark.h>

#include <random>

// What a canvas with many images costs when one of them changes.

namespace
{
constexpr uint32_t kImageCount = 10'000;

struct CanvasWithImages : CanvasScene
{
    CanvasWithImages()
    {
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
        for (uint32_t i = 0; i < kImageCount; ++i)
            MakeImage(canvas, {pick(960), pick(540)}, {30, 30}, ColorRGBAf(1, 1, 1, 1), textures[random() % 3]);
        RenderAll();
    }

    Canvas& canvas = MakeCanvas("canvas");
};
} // namespace

/// 1: one image has moved. 10,000: all have.
static void BatchCanvas(benchmark::State& state)
{
    CanvasWithImages scene;
    CanvasBatchData& data = scene.canvas.GetBatchData();
    std::mt19937 random(2);
    for (auto _ : state)
    {
        for (int64_t i = 0; i < state.range(); ++i)
        {
            Transform& image = scene.canvas.GetTransform().GetChild(random() % kImageCount);
            image.SetLocalPosition(image.GetLocalPosition() + Vector3f(random() % 2 == 0 ? 3 : -3, 0, 0));
        }
        Canvas::ProcessChanges();
        scene.canvas.UpdateBatches();
        data.output.Sync();
    }
    state.counters["draws"] = data.output.usedSubBatchCount;
}
BENCHMARK(BatchCanvas)
    ->Arg(1)
    ->Arg(kImageCount)
    ->ArgName("moved")
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
