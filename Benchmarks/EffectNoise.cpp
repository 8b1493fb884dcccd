/*
 * Times Perlin noise at 1000 places along a slanted line, with the engine's PerlinNoise3D and with
 * libnoise. Both benchmarks walk through the same places, the first in single and the second in
 * double precision.
 */
#include "Modules/VFX/Expressions/VFXNoise.h"

#include <benchmark/benchmark.h>
#include <libnoise/noisegen.h>

// What moves the particles of visual effects. Ours tells the slopes besides.

constexpr int kPlaceCount = 1000;

static void MakePerlinNoise(benchmark::State& state)
{
    // A single octave, to match libnoise's function, which computes just one.
    constexpr VFXNoiseOctaves kOctaves = {.frequency = 1, .roughness = 0.5F, .lacunarity = 2, .count = 1};
    for (auto _ : state)
        for (int i = 0; i < kPlaceCount; ++i)
        {
            const float x = float(i) * 0.13F;
            benchmark::DoNotOptimize(PerlinNoise3D({x, x * 0.7F, x * 0.3F}, kOctaves));
        }
    state.SetItemsProcessed(state.iterations() * kPlaceCount);
}
BENCHMARK(MakePerlinNoise);

static void MakePerlinNoise_Libnoise(benchmark::State& state)
{
    for (auto _ : state)
        for (int i = 0; i < kPlaceCount; ++i)
        {
            const double x = i * 0.13;
            benchmark::DoNotOptimize(noise::GradientCoherentNoise3D(x, x * 0.7, x * 0.3, 0, noise::QUALITY_BEST));
        }
    state.SetItemsProcessed(state.iterations() * kPlaceCount);
}
BENCHMARK(MakePerlinNoise_Libnoise);
