/*
 * Formats one message with the engine and with fmt, where fmt::runtime leaves the parsing to run
 * time; X4 and 04X both write 111 as 006F.
 */
#include "Runtime/Core/FormatIndexed.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>

static void FormatText(benchmark::State& state)
{
    int number = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            core::FormatIndexed("Socket: {0}, error: {1}({2:X4})", "connect failed", ++number, 111));
}
BENCHMARK(FormatText);

static void FormatText_fmt(benchmark::State& state)
{
    int number = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            fmt::format(fmt::runtime("Socket: {0}, error: {1}({2:04X})"), "connect failed", ++number, 111));
}
BENCHMARK(FormatText_fmt);
