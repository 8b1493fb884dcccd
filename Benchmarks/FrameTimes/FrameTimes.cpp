#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>
#include <set>
#include <string_view>
#include <thread>
#include <vector>

// A native plug-in that listens to the profiler, and tells of frames that take long: what the main thread did in them,
// as far as markers say. It writes to the standard error, which is the log. "frames" in tools/gdb.py loads it.

namespace
{
using Clock = std::chrono::steady_clock;

/// All samples of a marker within those of another.
struct Part
{
    double milliseconds = 0;
    int count = 0;
    std::map<const char*, Part> parts; // by the marker's name
};

struct OpenSample
{
    const char* name;
    Part* part;
    Clock::time_point start;
};

struct
{
    double limit;
    std::thread::id mainThread;
    int number = 0;
    Clock::time_point start = Clock::now();
    Part part;
    std::vector<OpenSample> openSamples; // the innermost last
} s_Frame;

double GetMillisecondsSince(Clock::time_point start)
{
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

void OnSample(ProfilerMarker* marker, uint16_t event, uint16_t, const void*, void*)
{
    if (std::this_thread::get_id() != s_Frame.mainThread)
        return;
    std::vector<OpenSample>& open = s_Frame.openSamples;
    if (event == kProfilerBegin)
    {
        Part& around = open.empty() ? s_Frame.part : *open.back().part;
        open.push_back({marker->GetName(), &around.parts[marker->GetName()], Clock::now()});
    }
    else if (event == kProfilerEnd && !open.empty() && open.back().name == marker->GetName()) // begun in this frame
    {
        open.back().part->milliseconds += GetMillisecondsSince(open.back().start);
        ++open.back().part->count;
        open.pop_back();
    }
}

/// The longest first, without those that hardly count.
void PrintParts(const Part& part, int depth)
{
    std::vector<std::pair<const char*, const Part*>> parts;
    for (const auto& [name, inner] : part.parts)
        if (inner.milliseconds >= s_Frame.limit / 20)
            parts.emplace_back(name, &inner);
    std::ranges::sort(parts, std::greater(), [](const auto& entry) { return entry.second->milliseconds; });
    for (const auto& [name, inner] : parts)
    {
        fprintf(stderr, "%*s%7.1f  %s", 2 * depth, "", inner->milliseconds, name);
        fprintf(stderr, inner->count > 1 ? " (%d times)\n" : "\n", inner->count);
        PrintParts(*inner, depth + 1);
    }
}

void OnFrame(void*)
{
    const double milliseconds = GetMillisecondsSince(s_Frame.start);
    if (s_Frame.number > 0 && milliseconds > s_Frame.limit) // the first one was stopped by the debugger
    {
        fprintf(stderr, "%7.1f ms in frame %d\n", milliseconds, s_Frame.number);
        PrintParts(s_Frame.part, 1);
        double rest = milliseconds;
        for (const auto& [name, part] : s_Frame.part.parts)
            rest -= part.milliseconds;
        fprintf(stderr, "  %7.1f  scripts, and whatever has no marker\n", rest);
    }
    ++s_Frame.number;
    s_Frame.openSamples.clear();
    s_Frame.part = {};
    s_Frame.start = Clock::now();
}

/// The engine's interface for those who listen to the profiler.
struct ProfilerCallbacks
{
    void* categories[2];
    int32_t (*addMarkerCallback)(void (*callback)(ProfilerMarker* marker, void* userData), void* userData);
    void* removeMarkerCallback;
    int32_t (*addSampleCallback)(ProfilerMarker* marker, decltype(&OnSample) callback, void* userData);
    void* removeSampleCallback;
    int32_t (*addFrameCallback)(void (*callback)(void* userData), void* userData);
};

void OnMarker(ProfilerMarker* marker, void* callbacks)
{
    const std::string_view name = marker->GetName();
    const bool isWholeFrame = name == "Main Thread" || name == "PlayerLoop";
    static std::set<const ProfilerMarker*> s_Known; // it may come again, with a description
    if (!isWholeFrame && s_Known.insert(marker).second)
        static_cast<const ProfilerCallbacks*>(callbacks)->addSampleCallback(marker, &OnSample, nullptr);
}
} // namespace

/// On the main thread, between two frames.
extern "C" void TellLongFrames(PluginInterfaceRegistry* interfaces, double milliseconds)
{
    auto* const callbacks =
        static_cast<ProfilerCallbacks*>(interfaces->getInterfaceByHalves(0x572FDB38CE3C4B1F, 0xA6071A9A7C4F52D8));
    s_Frame.limit = milliseconds;
    s_Frame.mainThread = std::this_thread::get_id();
    callbacks->addMarkerCallback(&OnMarker, callbacks);
    callbacks->addFrameCallback(&OnFrame, nullptr);
}
