/*
 * Times two things a game does to report on itself: turning an analytics event into a line of
 * JSON, and keeping a log message for a later crash report. Each has a counterpart that does
 * similar work with a common library, RapidJSON and spdlog. The pairs share the number 12345 and
 * the text of kMessage.
 */
#include "Modules/Analytics/Events/CustomEventData.h"
#include "Modules/CrashReporting/CrashLogBuffer.h"

#include <benchmark/benchmark.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <spdlog/sinks/ringbuffer_sink.h>
#include <spdlog/spdlog.h>

constexpr char kMessage[] = "The lamp in the third street has no oil left, and nobody comes to fill it";

/// An event of eight fields, up to the line of text that is stored and sent.
static void WriteEvent(benchmark::State& state)
{
    for (auto _ : state)
    {
        // The event is made anew in each iteration, so the time covers filling it in as well as
        // writing it out.
        ParamsEventRecord event("lampLit", 0);
        JSONWrite& parameters = event.GetParameters();
        const core::string street = "Baker Street";
        const int64_t number = state.range(0);
        parameters.Transfer(street, "street");
        for (const char* name : {"number", "height", "oil", "wick", "glass", "age", "watts"})
            parameters.Transfer(number, name);
        event.ts = 1700000000000;
        event.tSinceStart = 123456789;
        core::string type, line;
        SerializeEvent(event, &type, line, 1, "analytics");
        benchmark::DoNotOptimize(line);
    }
}
BENCHMARK(WriteEvent)->Arg(12345);

static void WriteEventRapidJSON(benchmark::State& state)
{
    for (auto _ : state)
    {
        rapidjson::StringBuffer buffer;
        rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
        writer.StartObject();
        writer.Key("type");
        // Written as one finished string, while WriteEvent hands over the name, the version and
        // the prefix separately.
        writer.String("analytics.lampLit.v1");
        writer.Key("msg");
        writer.StartObject();
        writer.Key("street");
        writer.String("Baker Street");
        for (const char* name : {"number", "height", "oil", "wick", "glass", "age", "watts"})
        {
            writer.Key(name);
            writer.Int64(state.range(0));
        }
        writer.Key("ts");
        writer.Uint64(1700000000000);
        writer.Key("t_since_start");
        writer.Uint64(123456789);
        writer.EndObject();
        writer.EndObject();
        benchmark::DoNotOptimize(buffer.GetString());
    }
}
BENCHMARK(WriteEventRapidJSON)->Arg(12345);

/// Each message of the log passes here while a game reports its crashes.
static void KeepLogMessage(benchmark::State& state)
{
    // The library may call this function several times to find its number of iterations. The
    // buffer stays from call to call and is never destroyed, so later calls append to one that
    // already holds messages.
    static CrashLogBuffer& s_Buffer = *new CrashLogBuffer;
    for (auto _ : state)
        s_Buffer.Append(kMessage, 1700000000000, 5, 3);
}
BENCHMARK(KeepLogMessage);

static void KeepLogMessageSpdlog(benchmark::State& state)
{
    // Keeps the last 10 messages behind a mutex. The sink is called directly, so a logger's level
    // check and formatting are not part of the time.
    spdlog::sinks::ringbuffer_sink_mt sink(10);
    const spdlog::details::log_msg message("game", spdlog::level::info, kMessage);
    for (auto _ : state)
        sink.log(message);
}
BENCHMARK(KeepLogMessageSpdlog);
