#include "Runtime/Core/HashMap.h"

#include <absl/container/flat_hash_map.h>
#include <benchmark/benchmark.h>
#include <random>
#include <vector>

static std::vector<uint32_t> MakeKeys(int64_t count)
{
    std::mt19937 random(1);
    std::vector<uint32_t> keys(count);
    for (uint32_t& key : keys)
        key = random();
    return keys;
}

/// Half of the look-ups find nothing.
template <class Map>
static void FindInMap(benchmark::State& state)
{
    const std::vector<uint32_t> keys = MakeKeys(state.range(0) * 2);
    Map map;
    for (size_t i = 0; i < keys.size(); i += 2)
        map.insert({keys[i], uint32_t(i)});
    for (auto _ : state)
    {
        size_t found = 0;
        for (const uint32_t key : keys)
            found += map.find(key) != map.end();
        benchmark::DoNotOptimize(found);
    }
    state.SetItemsProcessed(state.iterations() * keys.size());
}
BENCHMARK_TEMPLATE(FindInMap, core::hash_map<uint32_t, uint32_t>)->Arg(1000)->Arg(100'000);
BENCHMARK_TEMPLATE(FindInMap, absl::flat_hash_map<uint32_t, uint32_t>)->Arg(1000)->Arg(100'000);

template <class Map>
static void FillMap(benchmark::State& state)
{
    const std::vector<uint32_t> keys = MakeKeys(state.range(0));
    for (auto _ : state)
    {
        Map map;
        for (const uint32_t key : keys)
            map.insert({key, key});
        benchmark::DoNotOptimize(map);
    }
    state.SetItemsProcessed(state.iterations() * keys.size());
}
BENCHMARK_TEMPLATE(FillMap, core::hash_map<uint32_t, uint32_t>)->Arg(1000)->Arg(100'000);
BENCHMARK_TEMPLATE(FillMap, absl::flat_hash_map<uint32_t, uint32_t>)->Arg(1000)->Arg(100'000);
