/*
 * Times parts of the particle system: whole frames, births, noise and sorting by distance, the
 * last two also with libnoise and Boost. ParticleWorld sets up one system that emits nothing by
 * itself, so Emit alone decides how many particles there are. RunFrame then advances the time and
 * updates the systems through the global managers. The sorts share their input through
 * SortDistances.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/Noise/NoiseField.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <bit>
#include <boost/sort/spreadsort/spreadsort.hpp>
#include <libnoise/noisegen.h>
#include <random>
#include <vector>

static constexpr float kFrame = 0.02F;
// At 0.02 a frame, this lasts for 50,000 frames.
static constexpr float kLifetime = 1000; // nobody dies

namespace
{
struct ParticleWorld : JobThreads, GameObjectSystem
{
    ParticleWorld()
    {
        // A fixed step makes each frame simulate the same span, however long the real one took.
        GetTimeManager().SetCaptureDeltaTime(kFrame);
        system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kAlwaysSimulate;
        ParticleSystemModules& modules = system.GetModules();
        modules.initial.maxNumParticles = 1000000;
        modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, kLifetime);
        // With a rate of zero the number of particles stays what Emit was asked for, up to the
        // maximum above.
        modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, 0);
        system.Play(true);
    }
    void Emit(uint64_t count)
    {
        // The steps run on a prepared context, so Prepare comes before EmitStep. The births end at
        // the system's present time.
        const auto context = ParticleSystemUpdateContext::Create(system, 0, 0);
        context->Prepare();
        EmitStep(*context, {.count = count, .endTime = system.GetState().time});
    }
    static void RunFrame()
    {
        GetTimeManager().Update(0);
        // The update is split into a beginning and an end. Particles are read after the end, as
        // Particles_Frame does with their colors.
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
    }

    ParticleSystem& system = Add<ParticleSystem>(MakeGameObject("Sparks", Vector3f::kZero));
};
} // namespace

// --- A frame: they fall, grow and fade ---

static void Particles_Frame(benchmark::State& state)
{
    ParticleWorld world;
    ParticleSystemModules& modules = world.system.GetModules();
    modules.initial.gravityModifier.Reset(MinMaxCurve::kConstant, 1);
    modules.size.enabled = true;
    modules.size.curve.Reset(MinMaxCurve::kCurve, 1);
    modules.color.enabled = true;
    modules.color.gradient.Reset(MinMaxGradient::kGradient);
    world.Emit(uint64_t(state.range()));
    std::vector<ColorRGBA32> colors(size_t(state.range()) + 3);
    for (auto _ : state)
    {
        ParticleWorld::RunFrame();
        ComputeRenderColors(modules, world.system.GetParticles(), false, colors.data());
    }
    state.SetItemsProcessed(state.iterations() * int64_t(world.system.GetParticles().GetCount()));
}
BENCHMARK(Particles_Frame)->Arg(16000)->Arg(100000)->Unit(benchmark::kMicrosecond);

// --- Births, from a cone ---

static constexpr uint32_t kBirthCount = 10000;

static void Particles_Emit(benchmark::State& state)
{
    ParticleWorld world;
    world.Emit(kBirthCount);
    for (auto _ : state)
    {
        // Without this the particles would pile up: at 10,000 a round, the maximum of 1,000,000
        // would be reached within a hundred rounds and later births would have no room.
        world.system.Clear();
        world.Emit(kBirthCount);
    }
    state.SetItemsProcessed(state.iterations() * kBirthCount);
}
BENCHMARK(Particles_Emit)->Unit(benchmark::kMicrosecond);

// --- Noise in three dimensions, for four particles: how three fields rise along two axes, or the values of one ---

static void Particles_Noise(benchmark::State& state)
{
    Float4 x = {0.1F, 1.7F, 2.3F, 9.9F};
    for (auto _ : state)
    {
        x += Splat(0.37F);
        // The four lanes of x are four particles. Each field reads the noise at a place 100
        // further on, so a round takes 3 * 4 = 12 samples.
        for (const float field : {0.0F, 100.0F, 200.0F})
            benchmark::DoNotOptimize(SampleNoiseGradient3D(x + Splat(field), x + Splat(3), x + Splat(5), 1));
    }
}
BENCHMARK(Particles_Noise);

static void Particles_Noise_Libnoise(benchmark::State& state)
{
    double x = 0.1;
    for (auto _ : state)
    {
        x += 0.37;
        // One call for each particle, at the offsets of the four lanes above: 0.1 + 1.6 = 1.7, the
        // second lane's start. This makes 4 values a round, against the 12 gradients of
        // Particles_Noise.
        for (const double particle : {0.0, 1.6, 2.2, 9.8})
            benchmark::DoNotOptimize(noise::GradientCoherentNoise3D(x + particle, x + particle + 3, x + particle + 5));
    }
}
BENCHMARK(Particles_Noise_Libnoise);

// --- The farthest first ---

static constexpr uint32_t kSortedCount = 100000;

template <class Function>
static void SortDistances(benchmark::State& state, Function sort)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> distances(1, 10000);
    dynamic_array<ParticleSortEntry> entries;
    // The bits of positive floats, read as unsigned integers, are ordered like the floats.
    // Inverting them turns the order round, so an ascending sort puts the farthest first: 1.0 is
    // 0x3F800000 and becomes 0xC07FFFFF, while 2.0 is 0x40000000 and becomes the smaller
    // 0xBFFFFFFF.
    for (uint32_t i = 0; i < kSortedCount; ++i)
        entries.push_back({~std::bit_cast<uint32_t>(distances(random)), i});
    dynamic_array<ParticleSortEntry> sorted;
    for (auto _ : state)
    {
        // The sort changes its argument, so each round needs the unsorted entries again. This copy
        // is measured too, for both sorts alike.
        sorted = entries;
        sort(sorted);
    }
    state.SetItemsProcessed(state.iterations() * kSortedCount);
}

static void Particles_Sort(benchmark::State& state)
{
    SortDistances(state, SortParticles);
}
BENCHMARK(Particles_Sort)->Unit(benchmark::kMicrosecond);

static void Particles_Sort_Boost(benchmark::State& state)
{
    SortDistances(state,
                  [](dynamic_array<ParticleSortEntry>& entries)
                  {
                      // The radix passes read the key through the shift, and small ranges fall
                      // back to the comparison, so both must give the same order.
                      boost::sort::spreadsort::integer_sort(
                          entries.begin(), entries.end(),
                          [](const ParticleSortEntry& entry, unsigned shift) { return entry.key >> shift; },
                          [](const ParticleSortEntry& a, const ParticleSortEntry& b) { return a.key < b.key; });
                  });
}
BENCHMARK(Particles_Sort_Boost)->Unit(benchmark::kMicrosecond);
