/*
 * Times look-ups and insertions of random 32-bit keys in core::hash_map and in
 * absl::flat_hash_map. Both benchmarks are templates over the map, so the two maps go through the
 * same code. MakeKeys starts from a fixed seed, so each run and each map gets the same numbers.
 */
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

/// In an order too long for the processor to learn. Either all look-ups find something, or half of them.
template <class Map>
static void FindInMap(benchmark::State& state)
{
    // Twice as many keys as entries: those at even places go into the map, those at odd places are
    // for look-ups that fail.
    const std::vector<uint32_t> keys = MakeKeys(state.range(0) * 2);
    const size_t keyStep = state.range(1) ? 2 : 1;
    Map map;
    for (size_t i = 0; i < keys.size(); i += 2)
        map.insert({keys[i], uint32_t(i)});
    std::vector<uint32_t> wanted = MakeKeys(100'000);
    // Turns random numbers into keys of the list. With 1000 entries there are 2000 keys: step 2
    // picks places 0, 2 and so on to 1998, which were inserted, while step 1 picks from 0 to 1999.
    for (uint32_t& key : wanted)
        key = keys[key % (keys.size() / keyStep) * keyStep];
    for (auto _ : state)
    {
        size_t sum = 0;
        for (const uint32_t key : wanted)
            if (const auto found = map.find(key); found != map.end())
                sum += found->second;
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * wanted.size());
}
BENCHMARK_TEMPLATE(FindInMap, core::hash_map<uint32_t, uint32_t>)
    ->ArgsProduct({{1000, 100'000}, {false, true}})
    ->ArgNames({"entries", "all"});
BENCHMARK_TEMPLATE(FindInMap, absl::flat_hash_map<uint32_t, uint32_t>)
    ->ArgsProduct({{1000, 100'000}, {false, true}})
    ->ArgNames({"entries", "all"});

template <class Map>
static void FillMap(benchmark::State& state)
{
    const std::vector<uint32_t> keys = MakeKeys(state.range(0));
    for (auto _ : state)
    {
        // Made anew in each round and without reserving, so growing and destroying it are part of
        // the time.
        Map map;
        for (const uint32_t key : keys)
            map.insert({key, key});
        benchmark::DoNotOptimize(map);
    }
    state.SetItemsProcessed(state.iterations() * keys.size());
}
BENCHMARK_TEMPLATE(FillMap, core::hash_map<uint32_t, uint32_t>)->Arg(1000)->Arg(100'000);
BENCHMARK_TEMPLATE(FillMap, absl::flat_hash_map<uint32_t, uint32_t>)->Arg(1000)->Arg(100'000);
