/*
 * Times property lookup by name in the engine's sheet and in boost's flat_map, then the reading of
 * a whole shader from its stored bytes and the LZ4 part of that work alone. MakeNames feeds both
 * lookups and MakeLargeShader both loading benchmarks, so the results within each pair can be set
 * side by side. Inputs come from fixed seeds and are built before the timed loops.
 */
#include "GameData/Shader.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/StreamedBinaryRead.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TestClass.h"

#include <benchmark/benchmark.h>
#include <boost/container/flat_map.hpp>
#include <lz4.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

// Values of 30 properties, asked for in no order, as programs do.

static std::vector<uint32_t> MakeNames()
{
    // Names are drawn from 0 to 4999 and may repeat. A repeat leaves fewer than 30 entries in the
    // flat_map, yet still counts as a lookup.
    std::vector<uint32_t> names(30);
    std::mt19937 random(1);
    std::generate(names.begin(), names.end(), [&] { return random() % 5000; });
    return names;
}

static void FindValueInSheet(benchmark::State& state)
{
    const std::vector<uint32_t> names = MakeNames();
    ShaderPropertySheet sheet(kMemShader);
    for (const uint32_t name : names)
        sheet.SetVector(FastPropertyName(name), Vector4f(1, 2, 3, 4));
    for (auto _ : state)
    {
        for (const uint32_t name : names)
        {
            uint32_t count;
            benchmark::DoNotOptimize(sheet.Find(FastPropertyName(name), kShaderPropVector, count));
        }
    }
    // An item is one lookup, so the reported rate does not depend on how many names there are.
    state.SetItemsProcessed(state.iterations() * names.size());
}
BENCHMARK(FindValueInSheet);

static void FindValueInFlatMap(benchmark::State& state)
{
    const std::vector<uint32_t> names = MakeNames();
    boost::container::flat_map<uint32_t, Vector4f> values;
    for (const uint32_t name : names)
        values[name] = Vector4f(1, 2, 3, 4);
    for (auto _ : state)
        for (const uint32_t name : names)
            benchmark::DoNotOptimize(values.find(name));
    state.SetItemsProcessed(state.iterations() * names.size());
}
BENCHMARK(FindValueInFlatMap);

// A shader with a thousand variants, from its bytes to its records.

TEST_CLASS(BenchmarkShader, Shader, 5390)

static GameData::StoredObject MakeLargeShader()
{
    GameData::ShaderPass pass = {.name = "Main"};
    std::mt19937 random(1);
    for (uint32_t variant = 0; variant < 1000; ++variant)
    {
        std::vector<std::string> keywords;
        // The bits of the variant number choose its keywords, which gives each variant a set of
        // its own: 5 is binary 101 and gets KEYWORD_0 and KEYWORD_2, while 0 gets none. Ten bits
        // are enough for numbers up to 1023.
        for (uint32_t bit = 0; bit < 10; ++bit)
            if (variant >> bit & 1)
                keywords.push_back("KEYWORD_" + std::to_string(bit));
        std::string text = "uniform vec4 _Color;\nuniform sampler2D _MainTex;\n";
        for (int line = 0; line < 100; ++line)
            text += "    u_xlat" + std::to_string(random() % 20) + " = u_xlat" + std::to_string(random() % 20) +
                    ".xyz * vec3(" + std::to_string(random() % 100) + ".0);\n";
        pass.variants.push_back({std::move(keywords), std::move(text)});
    }
    return GameData::Shader({.name = "Large", .passes = {std::move(pass)}});
}

static void LoadShader(benchmark::State& state)
{
    ObjectSystem system;
    const GameData::StoredObject stored = MakeLargeShader();
    const std::string bytes = StoredBytes(stored);
    for (auto _ : state)
    {
        // Each iteration reads from offset 0 with a new reader and deletes its shader again, so
        // deletion is part of the measured time.
        MemoryCacheReader source(bytes.data(), bytes.size());
        StreamedBinaryRead transfer(0);
        transfer.GetReader().InitRead(source, 0, bytes.size());
        auto* shader = MakeObject<BenchmarkShader>();
        shader->VirtualTransferStreamedRead(transfer);
        transfer.GetReader().End();
        DeleteObjectInternal(shader);
    }
}
BENCHMARK(LoadShader)->Unit(benchmark::kMillisecond)->Iterations(100);

/// Into new memory, as a shader is loaded.
static void DecompressItsBlob(benchmark::State& state)
{
    GameData::StoredObject stored = MakeLargeShader();
    // This refers into stored, which must therefore stay alive and unchanged during the loop.
    const std::string& compressed = stored["compressedBlob"].children[0].blob;
    // An LZ4 block does not hold its decompressed size, so the size comes from the shader's own
    // record.
    const size_t size = stored["decompressedLengths"][size_t(0)][size_t(0)].bits;
    for (auto _ : state)
    {
        // Plain new char[size] leaves the memory unset, where make_unique would first fill it with
        // zeros and add that to the time.
        const std::unique_ptr<char[]> blob(new char[size]);
        if (LZ4_decompress_safe(compressed.data(), blob.get(), int(compressed.size()), int(size)) <= 0)
            state.SkipWithError("damaged");
    }
}
BENCHMARK(DecompressItsBlob)->Unit(benchmark::kMillisecond)->Iterations(100);
