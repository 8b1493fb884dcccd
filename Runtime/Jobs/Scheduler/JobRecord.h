#pragma once

#include "Runtime/Jobs/JobFence.h"

#include <atomic>

/// One scheduled job. The records never move and are used again and again; the version in the state word tells the jobs
/// apart that lived in the same slot. A job is done as soon as the version has changed.
struct alignas(64) JobRecord
{
    // The state word. It decides alone who may run a job: everything else that refers to one may be out of date.
    static constexpr uint64_t kOneOpenPlace = uint64_t(1) << 32;   ///< participants that may still join
    static constexpr uint64_t kOneParticipant = uint64_t(1) << 40; ///< participants that have not finished
    static constexpr uint64_t kLocked = uint64_t(1) << 48;         ///< guards the dependents
    static constexpr uint64_t kParallelFor = uint64_t(1) << 56;
    static constexpr uint64_t kManual = uint64_t(2) << 56;
    static constexpr uint64_t kReleased = uint64_t(4) << 56;

    static uint32_t GetVersion(uint64_t state) { return uint32_t(state); }
    static uint32_t GetOpenPlaces(uint64_t state) { return uint8_t(state >> 32); }
    static uint32_t GetParticipants(uint64_t state) { return uint8_t(state >> 40); }

    static constexpr uint32_t kHeld = 0x80000000; ///< counts as dependencies until the job is released
    static constexpr uint32_t kInlineDependents = 4;

    std::atomic<uint64_t> state{1};
    std::atomic<uint32_t> remainingDependencies{0};
    uint16_t dependentCount = 0;
    uint8_t totalParticipants = 0;
    bool ownsRanges = false;
    uint16_t dependents[kInlineDependents]; ///< slots; with more of them they all stand in the DependentsBitmap
    JobRanges* ranges = nullptr;
    void* userData = nullptr;
    union
    {
        JobFunction function = nullptr;
        JobForEachFunction forEachFunction; ///< with kParallelFor
    };
    JobFunction readyFunction = nullptr;
    JobFunction completion = nullptr;
};
static_assert(sizeof(JobRecord) == 64);

constexpr uint32_t kJobRecordCount = 4096;

/// The dependents of a job that has many, a bit for each slot. Few jobs have: until then its memory is not touched.
struct DependentsBitmap
{
    static constexpr uint32_t kWords = kJobRecordCount / 64;

    uint64_t words[kWords];
    uint64_t usedWords; ///< a bit for each word that counts

    void Clear() { usedWords = 0; }

    /// Returns false when it was in already.
    bool Add(uint32_t slot)
    {
        uint64_t& word = words[slot / 64];
        const uint64_t bit = uint64_t(1) << slot % 64, use = uint64_t(1) << slot / 64;
        if (!(usedWords & use))
            word = 0;
        else if (word & bit)
            return false;
        word |= bit;
        usedWords |= use;
        return true;
    }

    /// Empties it, calling the function for each slot in ascending order.
    template <class Function>
    void TakeAll(Function function)
    {
        for (; usedWords; usedWords &= usedWords - 1)
        {
            const uint32_t index = __builtin_ctzll(usedWords);
            for (uint64_t& word = words[index]; word; word &= word - 1)
                function(index * 64 + __builtin_ctzll(word));
        }
    }
};
