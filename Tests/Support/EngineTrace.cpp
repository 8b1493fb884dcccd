/*
 * Receives the calls that the compiler puts into instrumented code, and keeps them in fixed
 * tables. Branches are counted in s_Counts, which FindNewWays empties into s_Seen; unequal
 * comparisons go into a ring of the latest 256. Without such a build the tables stay zero, so
 * nothing is new and each comparison has width 0.
 */
#include "Tests/Support/EngineTrace.h"

#include <bit>
#include <utility>

// Threads write here side by side, and may lose a count.
static uint8_t s_Counts[1 << 16], s_Seen[1 << 16];
static EngineTrace::Comparison s_Comparisons[256];
static uint32_t s_Next;

bool EngineTrace::FindNewWays()
{
    bool isNew = false;
    for (size_t i = 0; i < sizeof(s_Counts); ++i)
        if (const uint8_t count = s_Counts[i])
        {
            // Each magnitude from 1 to 128 has its own bit in s_Seen, so a loop that runs 8 times
            // is new after one that ran 4 times.
            const auto magnitude = uint8_t(std::bit_floor(count)); // 5 times are as good as 4
            isNew |= !(s_Seen[i] & magnitude);
            s_Seen[i] |= magnitude;
            s_Counts[i] = 0;
        }
    return isNew;
}

EngineTrace::Comparison EngineTrace::GetComparison(uint32_t number)
{
    return s_Comparisons[number % 256];
}

template <class T>
static void Compare(T left, T right)
{
    if (left == right)
        return;
    // Nobody knows which side came from the data, so every second comparison is stored the other
    // way round.
    const uint32_t place = s_Next++;
    if (place % 2)
        std::swap(left, right);
    s_Comparisons[place % 256] = {left, right, sizeof(T)};
}

// The compiler adds calls of these to each branch and comparison.
extern "C"
{
    void __sanitizer_cov_trace_pc()
    {
        const auto place = reinterpret_cast<uint64_t>(__builtin_return_address(0));
        // The upper 16 bits of the product spread the addresses over all 65536 counters. Two
        // places may share one, and then a new way can go unnoticed.
        ++s_Counts[place * 0x9E3779B97F4A7C15 >> 48];
    }
#define COMPARE(name, Type)                                                                                            \
    void __sanitizer_cov_trace_##name(Type left, Type right)                                                           \
    {                                                                                                                  \
        Compare(left, right);                                                                                          \
    }
    COMPARE(cmp2, uint16_t)
    COMPARE(cmp4, uint32_t)
    COMPARE(cmp8, uint64_t)
    COMPARE(const_cmp2, uint16_t)
    COMPARE(const_cmp4, uint32_t)
    COMPARE(const_cmp8, uint64_t)
#undef COMPARE
    // A byte, or a float, is found by chance.
    void __sanitizer_cov_trace_cmp1(uint8_t, uint8_t) {}
    void __sanitizer_cov_trace_const_cmp1(uint8_t, uint8_t) {}
    void __sanitizer_cov_trace_cmpf(float, float) {}
    void __sanitizer_cov_trace_cmpd(double, double) {}
    void __sanitizer_cov_trace_switch(uint64_t, void*) {}
}
