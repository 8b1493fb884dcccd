/*
 * Records a long run of small commands into the engine's command buffer, and the same values as
 * FlatBuffers tables for comparison. Each round clears the buffer and fills it again; nothing is
 * played back or read.
 */
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"

#include <benchmark/benchmark.h>
#include <flatbuffers/flatbuffers.h>

// A million rendering commands of two kinds: a number, and a matrix. The memory is that of the round before.

static constexpr uint32_t kCommands = 1'000'000;

static void RecordCommands(benchmark::State& state)
{
    auto* const buffer = NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
    for (auto _ : state)
    {
        buffer->Clear();
        // Steps by two because each pass adds two commands, so the total is kCommands.
        for (uint32_t i = 0; i < kCommands; i += 2)
        {
            buffer->AddSetGlobalFloat(FastPropertyName(i), 1);
            buffer->AddSetGlobalMatrix(FastPropertyName(i), Matrix4x4f::identity);
        }
    }
    state.SetItemsProcessed(state.iterations() * kCommands);
    buffer->Release();
}
BENCHMARK(RecordCommands);

static void RecordFlatBuffers(benchmark::State& state)
{
    // Offsets into a table's vtable, whose first four bytes hold two sizes. Fields follow in steps
    // of two.
    constexpr flatbuffers::voffset_t kName = 4, kValue = 6;
    flatbuffers::FlatBufferBuilder builder;
    for (auto _ : state)
    {
        builder.Clear();
        for (uint32_t i = 0; i < kCommands; i += 2)
        {
            auto table = builder.StartTable();
            builder.AddElement<float>(kValue, 1, 0);
            // FlatBuffers leaves out a value that equals its default. kCommands is never reached
            // by i, so the name is always written.
            builder.AddElement<uint32_t>(kName, i, kCommands);
            builder.EndTable(table);
            table = builder.StartTable();
            // Stored inline in the table, as a copy of the matrix's bytes.
            builder.AddStruct(kValue, &Matrix4x4f::identity);
            builder.AddElement<uint32_t>(kName, i, kCommands);
            builder.EndTable(table);
        }
    }
    state.SetItemsProcessed(state.iterations() * kCommands);
}
BENCHMARK(RecordFlatBuffers);
