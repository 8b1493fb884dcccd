/*
 * Times two kinds of work on instance IDs: finding the object for an ID, and sorting a million
 * IDs. FindAll and SortIDs own the measured loops and take the lookup or the sort as an argument,
 * so the engine's way and the one from absl or the standard library get the same input.
 */
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Jobs/ParallelSortInstanceIDs.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ObjectSystem.h"

#include <absl/container/flat_hash_map.h>
#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>
#include <vector>

namespace
{
/// Objects, and their instance IDs in no order.
struct ManyObjects : ObjectSystem
{
    ManyObjects()
    {
        for (int32_t& instanceID : instanceIDs)
            instanceID = MakeObject<TagManager>()->GetInstanceID();
        // Lookups in the order of creation could profit from neighbours in memory. The fixed seed
        // repeats one order in each run.
        std::shuffle(instanceIDs.begin(), instanceIDs.end(), std::mt19937(1));
    }

    std::vector<int32_t> instanceIDs = std::vector<int32_t>(10'000);
};

template <class Find>
void FindAll(benchmark::State& state, const std::vector<int32_t>& instanceIDs, Find find)
{
    for (auto _ : state)
        for (const int32_t instanceID : instanceIDs)
            benchmark::DoNotOptimize(find(instanceID));
    state.SetItemsProcessed(state.iterations() * instanceIDs.size());
}
} // namespace

static void FindObjects(benchmark::State& state)
{
    const ManyObjects objects;
    FindAll(state, objects.instanceIDs, &Object::IDToPointer);
}
BENCHMARK(FindObjects);

static void FindObjects_absl(benchmark::State& state)
{
    const ManyObjects objects;
    absl::flat_hash_map<int32_t, Object*> map;
    for (const int32_t instanceID : objects.instanceIDs)
        map[instanceID] = Object::IDToPointer(instanceID);
    // The result is used without a check against end(), as the loop above has put each of these
    // IDs into the map.
    FindAll(state, objects.instanceIDs, [&](int32_t instanceID) { return map.find(instanceID)->second; });
}
BENCHMARK(FindObjects_absl);

template <class Sort>
static void SortIDs(benchmark::State& state, Sort sort)
{
    std::mt19937 random(1);
    std::vector<int32_t> unsorted(1'000'000), instanceIDs;
    std::generate(unsorted.begin(), unsorted.end(), std::ref(random));
    for (auto _ : state)
    {
        // The sorts work in place, so without a fresh copy later rounds would get sorted input.
        // The copy is part of the measured time.
        instanceIDs = unsorted;
        sort(instanceIDs.data(), instanceIDs.data() + instanceIDs.size());
    }
}

static void SortInstanceIDs(benchmark::State& state)
{
    const JobThreads jobs;
    SortIDs(state,
            [](int32_t* begin, int32_t* end)
            {
                JobFence fence;
                ParallelSortInstanceIDs(fence, begin, end);
                // The next round overwrites the same array, so the jobs must be done by here.
                SyncFence(fence);
            });
}
BENCHMARK(SortInstanceIDs)->UseRealTime();

static void SortInstanceIDs_std(benchmark::State& state)
{
    SortIDs(state, [](int32_t* begin, int32_t* end) { std::sort(begin, end); });
}
BENCHMARK(SortInstanceIDs_std)->UseRealTime();
