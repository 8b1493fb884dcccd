/*
 * Times the finding of 64-byte keys by one thread and by eight, in the engine's cache and in an
 * Abseil map behind a shared mutex. Both wrappers offer the same Find, which adds a missing key
 * with its first word as the value, so one template drives both. Once the 300 keys are in, lookups
 * are hits.
 */
#include "Platform/Metal/Programs/StateObjectCache.h"

#include <absl/container/flat_hash_map.h>
#include <array>
#include <benchmark/benchmark.h>
#include <mutex>
#include <random>
#include <shared_mutex>

// Each draw looks for its pipeline, and several threads draw.

namespace
{
/// As large as the key of a pipeline.
struct Key
{
    std::array<uint64_t, 8> words;

    bool operator==(const Key&) const = default;
    template <class Hash>
    friend Hash AbslHashValue(Hash hash, const Key& key)
    {
        return Hash::combine(std::move(hash), key.words);
    }
};

struct StateObjectCacheMap
{
    uint64_t Find(const Key& key)
    {
        return cache.GetOrCreate(key, [](const Key& key) { return key.words[0]; });
    }
    StateObjectCache<Key, uint64_t> cache;
};

struct AbslMap
{
    uint64_t Find(const Key& key)
    {
        {
            const std::shared_lock lock(mutex);
            if (const auto found = map.find(key); found != map.end())
                return found->second;
        }
        // The shared lock is released first, since it cannot be upgraded. Another thread may add
        // the key in between; emplace then keeps that entry and returns it.
        const std::unique_lock lock(mutex);
        return map.emplace(key, key.words[0]).first->second;
    }
    std::shared_mutex mutex;
    absl::flat_hash_map<Key, uint64_t> map;
};

template <class Map>
void FindStateObjects(benchmark::State& state)
{
    // Static, so that all threads of a run share one map.
    static Map map;
    std::mt19937_64 random(1); // the same keys for all threads
    std::vector<Key> keys(300);
    for (Key& key : keys)
        for (uint64_t& word : key.words)
            word = 0x7f0000000000 + random() % 4096 * 64;
    // Threads start 37 keys apart, thread 7 at key 260.
    size_t next = size_t(state.thread_index()) * 37;
    for (auto _ : state)
        benchmark::DoNotOptimize(map.Find(keys[++next % keys.size()]));
    state.SetItemsProcessed(int64_t(state.iterations()));
}
} // namespace

BENCHMARK_TEMPLATE(FindStateObjects, StateObjectCacheMap)->Name("StateObjects/Engine")->Threads(1)->Threads(8);
BENCHMARK_TEMPLATE(FindStateObjects, AbslMap)->Name("StateObjects/Abseil")->Threads(1)->Threads(8);
