/*
 * Times the updating of many script components and the filling of their fields from binary data
 * and from JSON, each beside a cheaper or a foreign way to do similar work. Travellers makes the
 * objects before the loop. One script is written out once, and the same bytes or text are then
 * read into every script, which works because they all have the same class. TransferFields is the
 * common path: the writer, the plain reader and the reader that follows a type tree all go through
 * it and differ in the transfer object alone. Garbage of the script runtime is collected between
 * rounds with the clock stopped where many scripts are read.
 */
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"
#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/RunningTypeTree.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <array>
#include <benchmark/benchmark.h>
#include <cereal/archives/binary.hpp>
#include <cereal/types/array.hpp>
#include <cereal/types/string.hpp>
#include <cereal/types/vector.hpp>
#include <rapidjson/document.h>
#include <sstream>

namespace
{
/// Many game objects with the script "Game.Traveller".
struct Travellers : JobThreads, ScriptingSystem
{
    // AddComponentInternal gets the native type and the script class apart, as the native type is
    // MonoBehaviour whichever script it carries. That makes the cast of its result valid.
    explicit Travellers(int64_t count)
    {
        const ScriptingClassPtr scriptClass = FindGameClass("Game.Traveller");
        for (int64_t i = 0; i < count; ++i)
            scripts.push_back(
                static_cast<MonoBehaviour*>(CreateActiveGameObjectWithComponents("traveller", {"Transform"})
                                                ->AddComponentInternal(&MonoBehaviour::GetClassType(), scriptClass)));
    }

    dynamic_array<MonoBehaviour*> scripts;
};

void UpdateScripts(benchmark::State& state)
{
    Travellers travellers(state.range(0));
    for (auto _ : state)
        GetBehaviourManager().Update();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(UpdateScripts)->Arg(10'000)->ArgName("scripts");

void UpdateScriptsThroughBareRuntime(benchmark::State& state)
{
    Travellers travellers(state.range(0));
    // One method serves for all instances, since they share a class. The instances are gathered
    // before the loop as well, so that only the calls are timed. At least one script is needed, as
    // the first is asked.
    const ScriptingMethodPtr update = travellers.scripts[0]->GetScriptHost().GetMethod(kScriptUpdate);
    dynamic_array<ScriptingObjectPtr> instances;
    for (const MonoBehaviour* script : travellers.scripts)
        instances.push_back(script->GetScriptHost().GetInstance());
    for (auto _ : state)
        for (const ScriptingObjectPtr instance : instances)
        {
            ScriptingObjectPtr exception = nullptr;
            trenox_runtime_invoke(update, instance, nullptr, &exception);
        }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(UpdateScriptsThroughBareRuntime)->Arg(10'000)->ArgName("scripts");

// The commands come from the cache and the references from the host, so the host has to be the one
// whose instance is transferred.
template <class TransferFunction>
void TransferFields(ScriptHost& host, TransferFunction& transfer)
{
    TransferManagedObject(transfer, host.GetInstance(), host.GetClass(), &host.GetCache()->commands,
                          &host.GetReferences());
}

dynamic_array<uint8_t> WriteFields(ScriptHost& host)
{
    dynamic_array<uint8_t> bytes;
    MemoryCacheWriter sink(bytes);
    StreamedBinaryWrite write(0);
    write.GetWriter().InitWrite(sink);
    TransferFields(host, write);
    // Has to come after the last field and before `bytes` is returned, since the writer works
    // through a sink that refers to `bytes`.
    write.GetWriter().CompleteWriting();
    return bytes;
}

void ReadFields(ScriptHost& host, const dynamic_array<uint8_t>& bytes)
{
    // The reader works on the caller's bytes, from offset 0 up to their full size, so they have to
    // stay unchanged until End.
    MemoryCacheReader source(bytes.data(), bytes.size());
    StreamedBinaryRead read(0);
    read.GetReader().InitRead(source, 0, bytes.size());
    TransferFields(host, read);
    read.GetReader().End();
}

void ReadScripts(benchmark::State& state)
{
    Travellers travellers(state.range(0));
    const dynamic_array<uint8_t> bytes = WriteFields(travellers.scripts[0]->GetScriptHost());
    for (auto _ : state)
    {
        for (MonoBehaviour* script : travellers.scripts)
            ReadFields(script->GetScriptHost(), bytes);
        state.PauseTiming(); // the strings and arrays of the round before
        scripting_gc_collect(0);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ReadScripts)->Arg(1000)->ArgName("scripts");

/// As from a file of the other byte order, or of an older version of the script.
void ReadScriptsOfOtherLayout(benchmark::State& state)
{
    Travellers travellers(state.range(0));
    ScriptHost& example = travellers.scripts[0]->GetScriptHost();
    const dynamic_array<uint8_t> bytes = WriteFields(example);
    // Made from the same object as the bytes, so the tree describes exactly what was written. The
    // reader still has to go by the tree, and that is the cost wanted here.
    TypeTree layout;
    GenerateTypeTreeForManagedObject(example.GetInstance(), 0, layout);
    for (auto _ : state)
    {
        for (MonoBehaviour* script : travellers.scripts)
        {
            MemoryCacheReader source(bytes.data(), bytes.size());
            // A new reader for each script, since each reads the bytes from their start. Setting
            // it up is therefore part of the time.
            SafeBinaryRead read(0, layout.Root(), 0);
            read.GetReader().InitRead(source, 0, bytes.size());
            // Opens the root of the tree, below which the fields are found; EndTransfer closes it
            // before the reader ends.
            read.BeginTransfer("Base", "Traveller");
            TransferFields(script->GetScriptHost(), read);
            read.EndTransfer();
            read.GetReader().End();
        }
        state.PauseTiming();
        scripting_gc_collect(0);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ReadScriptsOfOtherLayout)->Arg(1000)->ArgName("scripts");

void ReadScriptsFromJSON(benchmark::State& state)
{
    Travellers travellers(state.range(0));
    const core::string text = ToJson(travellers.scripts[0]->GetScriptHost().GetInstance(), false);
    for (auto _ : state)
    {
        ScriptingExceptionPtr exception = nullptr;
        for (MonoBehaviour* script : travellers.scripts)
            FromJson(text, script->GetScriptHost().GetInstance(), nullptr, exception);
        state.PauseTiming();
        scripting_gc_collect(0);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ReadScriptsFromJSON)->Arg(1000)->ArgName("scripts");

/// The text alone: nothing is filled.
void ReadScriptsFromJSON_RapidJSON(benchmark::State& state)
{
    // One script is enough, as it only provides the text. The inner loop parses that text as often
    // as ReadScriptsFromJSON does for the same argument, so the items compare.
    Travellers travellers(1);
    const core::string text = ToJson(travellers.scripts[0]->GetScriptHost().GetInstance(), false);
    for (auto _ : state)
        for (int64_t i = 0; i < state.range(0); ++i)
        {
            rapidjson::Document document;
            // Full precision makes RapidJSON round decimal numbers correctly, which takes longer
            // than its default.
            document.Parse<rapidjson::kParseFullPrecisionFlag>(text.c_str());
            benchmark::DoNotOptimize(document);
        }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ReadScriptsFromJSON_RapidJSON)->Arg(1000)->ArgName("scripts");

struct Traveller
{
    int32_t age, gold, level, steps;
    float speed, health, stamina, height;
    bool isHungry, isTired;
    uint8_t rank;
    int16_t luck;
    int64_t birthday;
    double distance;
    std::array<float, 3> home, goal;
    std::array<float, 4> heading, coat;
    std::vector<float> weights;
    std::string name;

    // Cereal calls this for writing and for reading, and its binary archives store no names, so
    // the order here is the format. Vectors and strings are preceded by a 64-bit length, fixed
    // arrays are not. The example below takes 210 bytes: 109 for the numbers and fixed arrays, 8 +
    // 64 for 16 weights and 8 + 21 for the name.
    template <class Archive>
    void serialize(Archive& archive)
    {
        archive(age, gold, level, steps, speed, health, stamina, height, isHungry, isTired, rank, luck, birthday,
                distance, home, goal, heading, coat, weights, name);
    }
};

/// Into new objects: scripts get new strings and arrays, too.
void ReadScripts_Cereal(benchmark::State& state)
{
    Traveller example = {.weights = std::vector<float>(16), .name = "a traveller from afar"};
    std::ostringstream written;
    // The objects are written one behind the other into a single stream. The call is spelled as
    // operator() because the statement would otherwise be read as the declaration of a new
    // variable `written`.
    for (int64_t i = 0; i < state.range(0); ++i)
        cereal::BinaryOutputArchive(written).operator()(example);
    std::istringstream stream(written.str());
    for (auto _ : state)
    {
        // The round before has left the stream at its end.
        stream.seekg(0);
        cereal::BinaryInputArchive archive(stream);
        for (int64_t i = 0; i < state.range(0); ++i)
        {
            Traveller traveller;
            archive(traveller);
            benchmark::DoNotOptimize(traveller);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ReadScripts_Cereal)->Arg(1000)->ArgName("scripts");

void ReadLongArray(benchmark::State& state)
{
    Travellers travellers(1);
    ScriptHost& host = travellers.scripts[0]->GetScriptHost();
    const ScriptingFieldPtr weights = scripting_class_get_field_from_name(host.GetClass(), "weights");
    // Puts a long array in the place of the script's own, at the address of the object plus the
    // offset of the field. This has to happen before WriteFields, so that the bytes hold the long
    // array: 1 << 20 floats are 4 MiB, beside which the other fields hardly count.
    StoreScriptingReference(reinterpret_cast<char*>(host.GetInstance()) + scripting_field_get_offset(weights),
                            scripting_array_new(GetCommonScriptingClasses().single, state.range(0)));
    const dynamic_array<uint8_t> bytes = WriteFields(host);
    for (auto _ : state)
        ReadFields(host, bytes);
    state.SetBytesProcessed(state.iterations() * bytes.size());
}
BENCHMARK(ReadLongArray)->Arg(1 << 20)->ArgName("floats");

// The lower bound for ReadLongArray, with as many floats. Both vectors are filled when they are
// made, so their memory has been touched before the clock starts.
void ReadLongArray_memcpy(benchmark::State& state)
{
    const std::vector<float> source(state.range(0), 1);
    std::vector<float> numbers(source.size());
    for (auto _ : state)
    {
        memcpy(numbers.data(), source.data(), source.size() * sizeof(float));
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * source.size() * sizeof(float));
}
BENCHMARK(ReadLongArray_memcpy)->Arg(1 << 20)->ArgName("floats");
} // namespace
