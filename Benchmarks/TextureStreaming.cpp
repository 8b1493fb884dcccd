/*
 * Times the update that fits streamed textures into a memory budget, on random textures and
 * renderers from a fixed seed. The job and its results are kept between iterations, so each update
 * starts from what the last one left.
 */
#include "Runtime/Graphics/TextureStreaming/TextureStreamingJobData.h"

#include <benchmark/benchmark.h>
#include <random>

/// A frame's job: 10,000 textures, 512 renderers with four each, and a budget for half of what they want.
static void TextureStreaming_Job(benchmark::State& state)
{
    constexpr int kTextureCount = 10000, kRendererCount = 512;
    std::mt19937 random(3);
    auto* const data = NewWithLabel<TextureStreamingData>(kMemTextureStreaming);
    for (int i = 0; i < kTextureCount; ++i)
    {
        StreamingTextureRecord texture{.texelCount = 1024 * 1024};
        texture.priority = int8_t(random() % 5);
        // Each level takes a quarter of the one before: 16 MiB, 4 MiB, 1 MiB and so on.
        for (int level = 0; level < StreamingTextureRecord::kLevelCount; ++level)
            texture.levelSizes[level] = (1 << 24) >> (2 * level);
        data->AddTexture(texture);
    }
    for (int i = 0; i < kRendererCount; ++i)
    {
        data->renderers.push_back({.bounds = AABB(Vector3f(random() % 1000, 0, random() % 1000), Vector3f::kOne)});
        StreamingTextureLink links[4];
        for (StreamingTextureLink& link : links)
            link = {int32_t(random() % kTextureCount), 1};
        data->SetLinks(data->renderers.back(), links);
    }
    TextureStreamingResults results;
    results.Resize(kTextureCount, kRendererCount, 4);
    TextureStreamingJobData job{.results = &results, .maxLevelReduction = 4, .maxLoadCount = 1024};
    job.cameras.push_back({.view = {.cameraPixelHeight = 1080}});
    for (auto _ : state)
    {
        job.data = SharedObjectRef<const TextureStreamingData>(data);
        job.Update();
        // Half of what this update found desirable becomes the limit for the next, so the first
        // iteration still runs with the job's initial budget.
        job.budget = job.memory.desired / 2;
    }
    data->Release();
}
BENCHMARK(TextureStreaming_Job)->Unit(benchmark::kMicrosecond);
