/*
 * Lets plug-ins create markers, categories and counters in the engine's profiler and emit events
 * on them, through two tables registered under separate GUIDs. The functions are thin: they check
 * the arguments, find the profiler and pass the call on. Markers and counters go out as plain
 * pointers, which the plug-in hands back in later calls. Without a profiler, marker calls still
 * succeed, while creating categories or counters fails.
 */
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Profiler/ProfilerManager.h"

// The profiler as native plug-ins see it: they name and sample markers of their own, and publish counters. There are
// two versions, whose functions have a fixed order. 0 is success, -1 failure.

namespace
{
constexpr int32_t kSuccess = 0, kFailure = -1;

using CounterCallback = void (*)(void* userData);

struct ProfilerInterface1
{
    void (*emitEvent)(ProfilerMarker* marker, uint16_t event, uint16_t count, const ProfilerMetadataValue* data);
    int32_t (*isEnabled)();
    int32_t (*isAvailable)();
    int32_t (*createMarker)(ProfilerMarker** marker, const char* name, uint16_t category, uint16_t flags);
    int32_t (*setMarkerMetadataName)(ProfilerMarker* marker, int32_t index, const char* name, uint8_t type,
                                     uint8_t unit);
    int32_t (*registerThread)(uint64_t* thread, const char* group, const char* name);
    int32_t (*unregisterThread)(uint64_t thread);
};

// Not simply a longer first version: createCategory stands before registerThread, so positions
// differ from the sixth function on and each version needs its own table. The decltype members
// keep the shared signatures equal, so the same functions can fill both.
struct ProfilerInterface2
{
    decltype(ProfilerInterface1::emitEvent) emitEvent;
    decltype(ProfilerInterface1::isEnabled) isEnabled;
    decltype(ProfilerInterface1::isAvailable) isAvailable;
    decltype(ProfilerInterface1::createMarker) createMarker;
    decltype(ProfilerInterface1::setMarkerMetadataName) setMarkerMetadataName;
    int32_t (*createCategory)(uint16_t* category, const char* name, uint32_t color);
    decltype(ProfilerInterface1::registerThread) registerThread;
    decltype(ProfilerInterface1::unregisterThread) unregisterThread;
    void* (*createCounterValue)(uint16_t category, const char* name, uint16_t flags, uint8_t type, uint8_t unit,
                                size_t size, uint16_t counterFlags, CounterCallback activate,
                                CounterCallback deactivate, void* userData);
    void (*flushCounterValue)(void* counter);
};

void EmitEvent(ProfilerMarker* marker, uint16_t event, uint16_t count, const ProfilerMetadataValue* data)
{
    // A null marker is ignored, so plug-ins may emit without checking.
    if (marker)
        marker->Emit(event, count, data);
}

/// Nothing is recorded here: markers only have listeners.
int32_t AnswerNo()
{
    return 0;
}

int32_t CreateMarker(ProfilerMarker** marker, const char* name, uint16_t category, uint16_t flags)
{
    if (!marker || !name)
        return kFailure;
    // Without a profiler the plug-in gets the shared placeholder marker, so that it holds a valid
    // pointer after success in either case.
    ProfilerManager* profiler = ProfilerManager::Get();
    *marker = profiler ? &profiler->GetOrCreateMarker(category, name, flags) : &g_UninitializedProfilerMarker;
    return kSuccess;
}

int32_t SetMarkerMetadataName(ProfilerMarker* marker, int32_t index, const char* name, uint8_t type, uint8_t unit)
{
    if (!marker || !name || index < 0)
        return kFailure;
    // Without a profiler the name is dropped and the call still succeeds, in keeping with
    // CreateMarker.
    if (ProfilerManager* profiler = ProfilerManager::Get())
        profiler->SetMarkerMetadata(*marker, index, name, type, unit);
    return kSuccess;
}

// The colour that the plug-in asks for is ignored; its categories all get the same colour index.
int32_t CreateCategory(uint16_t* category, const char* name, uint32_t)
{
    constexpr uint16_t kColor = 1; // as the engine's own "Scripts"
    ProfilerManager* profiler = ProfilerManager::Get();
    if (!category || !name || !profiler)
        return kFailure;
    *category = profiler->CreateCategory(name, kColor, 0).id;
    return kSuccess;
}

int32_t RegisterThread(uint64_t* thread, const char*, const char* name)
{
    constexpr int32_t kNoPlaceForThread = 1;
    // The name is checked first: a null name gives -1 whatever the thread is, a name with a null
    // thread gives 1, and both together give 0.
    return !name ? kFailure : !thread ? kNoPlaceForThread : kSuccess;
}

int32_t UnregisterThread(uint64_t)
{
    return kSuccess;
}

/// The counter begins with its value, which is all that plug-ins know of it.
void* CreateCounterValue(uint16_t category, const char* name, uint16_t flags, uint8_t type, uint8_t unit, size_t size,
                         uint16_t counterFlags, CounterCallback activate, CounterCallback deactivate, void* userData)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    // The type must lie in the range from kProfilerInt32 to kProfilerDouble, and the value must
    // fit in 8 bytes: a size of 8 passes, 12 gives null. Plug-ins have to expect null, also when
    // there is no profiler.
    if (!name || type < kProfilerInt32 || type > kProfilerDouble || size > sizeof(uint64_t) || !profiler)
        return nullptr;
    // kMarkerFromScript is added to whatever flags the plug-in gives. The two callbacks are tied
    // to the first listener's arrival and the last one's departure, and get the user data.
    return profiler->GetCounters().Create({.name = name,
                                           .category = category,
                                           .markerFlags = uint16_t(flags | kMarkerFromScript),
                                           .dataType = type,
                                           .unit = unit,
                                           .valueSize = uint32_t(size),
                                           .flags = counterFlags,
                                           .firstListenerAdded = activate,
                                           .lastListenerRemoved = deactivate,
                                           .userData = userData});
}

void FlushCounterValue(void* counter)
{
    // The address must be the very one that CreateCounterValue returned, since it is cast back to
    // the counter. Null is accepted, so a failed creation needs no check here.
    if (counter)
        static_cast<ProfilerCounter*>(counter)->Flush();
}

// AnswerNo fills both isEnabled and isAvailable, so plug-ins read 0 from each in either version.
ProfilerInterface1 s_Version1 = {&EmitEvent,      &AnswerNo,        &AnswerNo, &CreateMarker, &SetMarkerMetadataName,
                                 &RegisterThread, &UnregisterThread};
ProfilerInterface2 s_Version2 = {
    &EmitEvent,      &AnswerNo,       &AnswerNo,         &CreateMarker,       &SetMarkerMetadataName,
    &CreateCategory, &RegisterThread, &UnregisterThread, &CreateCounterValue, &FlushCounterValue};
// The GUID decides which layout a plug-in gets. With the tables exchanged, a plug-in of the first
// version that calls registerThread would land in CreateCategory.
const PluginInterfaceRegistration s_Registration1({0x2CE79ED8316A4833, 0x87076B2013E1571F}, &s_Version1);
const PluginInterfaceRegistration s_Registration2({0xB957E0189CB6A30B, 0x83CE589AE85B9068}, &s_Version2);
} // namespace
