/*
 * Checks profiler markers, recorders and counters by calling the engine's internal functions
 * directly. Handles are opaque pointers: a marker or counter is made or looked up by name, a
 * recorder is created on its handle, and samples are read back through the recorder.
 * CheckRecorders times a marker on the current thread, while CheckCounters starts a recorder
 * before its counter exists.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

// Scripts that measure themselves, and read what the player measures.

using namespace QuarnEngine;

namespace
{
#define UTILITY "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::"
#define HANDLE "Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle::"
#define RECORDER "Quarn.Profiling.ProfilerRecorder::"

using Handle = void*;

struct Sample
{
    int64_t value, count, reserved;
};
// The engine fills this through a pointer, so the order and width of the fields must stay as they
// are.
struct Description
{
    uint16_t category, flags;
    uint8_t dataType, unit;
    int32_t reserved, nameLength;
    const char* name;
};

constexpr uint16_t kScripts = 1;
constexpr uint16_t kInPlayer = 8;
constexpr int32_t kStartAtOnce = 1, kOnlyThisThread = 4;

InternalCall<Handle(String*, uint16_t, uint16_t, int32_t)> s_CreateMarker(UTILITY "CreateMarker");
InternalCall<void(Handle)> s_Begin(UTILITY "BeginSample"), s_End(UTILITY "EndSample");
InternalCall<void(uint16_t, const char16_t*, int32_t, Handle*)> s_GetByName(HANDLE "GetByName_Unsafe_Injected");
InternalCall<void(Handle*, int32_t, int32_t, Handle*)> s_Create(RECORDER "Create_Injected");
InternalCall<void(Handle*, int32_t)> s_Control(RECORDER "Control_Injected");
InternalCall<int64_t(Handle*)> s_GetCurrentValue(RECORDER "GetCurrentValue_Injected");
InternalCall<int64_t(Handle*, int32_t)> s_GetCount(RECORDER "GetCount_Injected");
InternalCall<uint8_t(Handle*)> s_GetValid(RECORDER "GetValid_Injected");

// The length is passed in UTF-16 units, so the name needs no terminator.
Handle Find(std::u16string_view name)
{
    Handle found;
    s_GetByName(kScripts, name.data(), int32_t(name.size()), &found);
    return found;
}

void CheckRecorders()
{
    // Without the kInPlayer flag no marker is made and the handle is null.
    Expect(!s_CreateMarker(String::New("Chase"), kScripts, 0, 0));
    Handle marker = s_CreateMarker(String::New("Chase"), kScripts, kInPlayer, 0);
    Expect(Find(u"Chase") == marker);

    Handle recorder;
    // Recording a marker over all threads is refused, so the same call succeeds below once
    // kOnlyThisThread is added.
    ExpectThrows<System::NotSupportedException>([&] { s_Create(&marker, 2, kStartAtOnce, &recorder); });
    s_Create(&marker, 2, kStartAtOnce | kOnlyThisThread, &recorder);
    s_Begin(marker);
    s_End(marker);
    // A null marker is accepted and records nothing: the count below is still 1.
    s_Begin(nullptr);
    s_End(nullptr);

    static InternalCall<void(Handle*, int32_t, Sample*)> s_GetSample(RECORDER "GetSampleInternal_Injected");
    Sample sample;
    s_GetSample(&recorder, 0, &sample);
    Expect(s_GetValid(&recorder) && s_GetCount(&recorder, 0) == 1 && sample.value > 0 && sample.count == 1);
    Sample missing;
    // One sample was taken, so index 1 is out of range although the recorder has room for two.
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_GetSample(&recorder, 1, &missing); });

    static InternalCall<int32_t(Handle*, Sample*, int32_t, uint8_t)> s_CopyTo(RECORDER "CopyTo_Pointer_Injected");
    Sample samples[2];
    Expect(s_CopyTo(&recorder, samples, 2, true) == 1 && samples[0].value == sample.value);
    // The last argument of the copy made it empty the recorder, so count 0, the samples held,
    // falls from 1 to 0. Count 1 gives the capacity of 2 passed at creation.
    Expect(s_GetCount(&recorder, 0) == 0 && s_GetCount(&recorder, 1) == 2);
    s_Control(&recorder, 4);

    Handle none = nullptr;
    Expect(!s_GetValid(&none) && s_GetCurrentValue(&none) == 0);
}

void CheckCounters()
{
    // Looking up a name that nobody has registered still gives a handle a recorder can wait on.
    // The recorder turns valid once the counter of that name is created.
    Handle wanted = Find(u"Møøse");
    Handle recorder;
    s_Create(&wanted, 1, kStartAtOnce, &recorder);
    Expect(!s_GetValid(&recorder)); // not yet

    static InternalCall<int32_t*(int32_t**, String*, uint16_t, uint16_t, uint8_t, uint8_t, int32_t, uint16_t)>
        s_CreateCounter(UTILITY "CreateCounterValue");
    // The engine hands out the address of the counter's value. Writing to it is enough for the
    // recorder to see -7, with no further call.
    int32_t* counter;
    s_CreateCounter(&counter, String::New("Møøse"), kScripts, kInPlayer, 2, 3, 4, 0);
    *counter = -7;
    Expect(s_GetValid(&recorder) && s_GetCurrentValue(&recorder) == -7);
    s_Control(&recorder, 4);

    static InternalCall<void(Handle*, Description*)> s_Describe(HANDLE "GetDescriptionInternal_Injected");
    Description description;
    s_Describe(&wanted, &description);
    // The length counts UTF-8 bytes, not letters: this name has 5 letters and takes 7 bytes.
    Expect(std::string_view(description.name, size_t(description.nameLength)) == "Møøse");
    Expect(description.category == kScripts && description.dataType == 2 && description.unit == 3);
}

const auto s_Class = Class<void>("Game.ProfilerCalls")
                         .StaticMethod("CheckRecorders", &CheckRecorders)
                         .StaticMethod("CheckCounters", &CheckCounters);
} // namespace
