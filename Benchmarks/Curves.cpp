#include "Runtime/Math/AnimationCurve.h"

#include <benchmark/benchmark.h>
#include <vector>

/// Ten seconds of an animation. Mostly a frame lies between the same two keys as the one before it.
static void EvaluateCurve(benchmark::State& state)
{
    AnimationCurve curve;
    for (int i = 0; i <= 10; ++i)
        curve.AddKeyWithTangents(i, i % 3);
    std::vector<float> times;
    for (int frame = 0; frame < 600; ++frame)
        times.push_back(frame / 60.0F);
    for (auto _ : state)
        for (const float time : times)
            benchmark::DoNotOptimize(curve.Evaluate(time));
    state.SetItemsProcessed(state.iterations() * times.size());
}
BENCHMARK(EvaluateCurve);
