/*
 * Tests the profiler's two interface tables the way a plug-in uses them: one makes categories,
 * markers and counters and emits events, the other registers callbacks that hear of them. The
 * structs repeat the layout of the engine's, because a lookup by GUID gives just a void pointer.
 * The callbacks write into the object passed as user data, so one function can be registered
 * several times and each registration be followed by its own list or counter.
 */
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Profiler/ProfilerManager.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

// What a native plug-in knows of the profiler.
namespace
{
// The engine owns these and hands out pointers, so the order and size of the fields have to match
// its own markers.
struct Marker
{
    const void* callbacks;
    uint32_t id;
    uint16_t flags;
    uint16_t category;
    const char* name;
    const void* metadata;
};
struct Category
{
    uint16_t id;
    uint16_t flags;
    uint32_t color;
    const char* name;
};
using EventCallback = void (*)(const Marker*, uint16_t event, uint16_t count, const void* data, void* userData);
using CategoryCallback = void (*)(const Category*, void* userData);
using MarkerCallback = void (*)(const Marker*, void* userData);

// Called by position. The create functions that return an int32_t write their result through the
// first parameter and return 0 on success.
struct Profiler
{
    void (*emitEvent)(const Marker*, uint16_t event, uint16_t count, const void* data);
    int32_t (*isEnabled)();
    int32_t (*isAvailable)();
    int32_t (*createMarker)(const Marker**, const char* name, uint16_t category, uint16_t flags);
    int32_t (*setMarkerMetadataName)(const Marker*, int32_t index, const char* name, uint8_t type, uint8_t unit);
    int32_t (*createCategory)(uint16_t*, const char* name, uint32_t color);
    int32_t (*registerThread)(uint64_t*, const char* group, const char* name);
    int32_t (*unregisterThread)(uint64_t);
    void* (*createCounterValue)(uint16_t category, const char* name, uint16_t flags, uint8_t type, uint8_t unit,
                                size_t size, uint16_t counterFlags, void (*activate)(void*), void (*deactivate)(void*),
                                void* userData);
    void (*flushCounterValue)(void* counter);
};
struct Callbacks
{
    int32_t (*addCategory)(CategoryCallback, void* userData);
    int32_t (*removeCategory)(CategoryCallback, void* userData);
    int32_t (*addMarker)(MarkerCallback, void* userData);
    int32_t (*removeMarker)(MarkerCallback, void* userData);
    int32_t (*addEvent)(const Marker*, EventCallback, void* userData);
    int32_t (*removeEvent)(const Marker*, EventCallback, void* userData);
};

// A base class of the fixture, so the engine is up before the fixture's members look up their
// tables, and goes down after them.
struct StartedEngine
{
    StartedEngine() { InitializeCleanupRecord::InitializeAll(); }
    ~StartedEngine() { InitializeCleanupRecord::CleanupAll(); }
};
struct ProfilerPluginInterfaceTest : testing::Test, StartedEngine
{
    // The cast is unchecked: T has to be the struct that belongs to this GUID, and the interface
    // has to be registered, since the pointer is dereferenced at once.
    template <class T>
    static T& Get(uint64_t high, uint64_t low)
    {
        return *static_cast<T*>(GetPluginInterfaceTable().getInterfaceByHalves(high, low));
    }
    const Profiler& profiler = Get<Profiler>(0xB957E0189CB6A30B, 0x83CE589AE85B9068);
    const Callbacks& callbacks = Get<Callbacks>(0x5DEB59E88F2D4571, 0x81E8583069A5E33C);
};

using Names = std::vector<std::string>;
void NoteCategory(const Category* category, void* names)
{
    static_cast<Names*>(names)->push_back(category->name);
}
void NoteMarker(const Marker* marker, void* names)
{
    static_cast<Names*>(names)->push_back(marker->name);
}
// Adds the event's number plus one, so that event 0 counts too: event 1 adds 2, event 2 adds 3.
void CountEvents(const Marker*, uint16_t event, uint16_t, const void*, void* count)
{
    *static_cast<int*>(count) += event + 1;
}
} // namespace

TEST_F(ProfilerPluginInterfaceTest, PluginsHearOfMarkersAndCategories)
{
    Names categories[5], markers;
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(callbacks.addCategory(&NoteCategory, &categories[i]), 0);
    // Four category callbacks fit. The fifth is refused with -1 and gets in once another has left.
    EXPECT_EQ(callbacks.addCategory(&NoteCategory, &categories[4]), -1);
    // A registration is found by function and user data together, so the other three with the same
    // function stay. Removing it again gives -1.
    EXPECT_EQ(callbacks.removeCategory(&NoteCategory, &categories[1]), 0);
    EXPECT_EQ(callbacks.removeCategory(&NoteCategory, &categories[1]), -1);
    EXPECT_EQ(callbacks.addCategory(&NoteCategory, &categories[4]), 0);
    EXPECT_EQ(callbacks.addMarker(&NoteMarker, &markers), 0);

    uint16_t category;
    EXPECT_EQ(profiler.createCategory(&category, "Weather", 0), 0);
    // A new callback is told at once of the categories that exist: categories[1] left before
    // Weather was made and still holds a list that ends with Jobs.
    EXPECT_EQ(categories[0][0], "Render");
    EXPECT_EQ(categories[0].back(), "Weather");
    EXPECT_EQ(categories[1].back(), "Jobs") << "it had left";
    EXPECT_EQ(categories[4].back(), "Weather");

    const Marker* marker;
    EXPECT_EQ(profiler.createMarker(&marker, "Rain", category, 8), 0);
    EXPECT_EQ(marker->category, category);
    EXPECT_EQ(marker->flags, 8);
    EXPECT_EQ(markers.back(), "Rain");
    // Changes the marker in place: the pointer the plug-in already holds now shows metadata.
    EXPECT_EQ(profiler.setMarkerMetadataName(marker, 0, "Drops", 4, 3), 0);
    EXPECT_NE(marker->metadata, nullptr);
    callbacks.removeMarker(&NoteMarker, &markers);

    uint64_t thread;
    // A thread without a name is refused with -1. With a name but no place for the ID the answer
    // is 1.
    EXPECT_EQ(profiler.registerThread(&thread, "Weather", nullptr), -1);
    EXPECT_EQ(profiler.registerThread(nullptr, "Weather", "Clouds"), 1);
}

TEST_F(ProfilerPluginInterfaceTest, PluginsHearOfSamples)
{
    const Marker *rain, *snow;
    profiler.createMarker(&rain, "Rain", 0, 8);
    profiler.createMarker(&snow, "Snow", 0, 8);
    int first = 0, second = 0;
    // Both counters listen to both markers, which makes four registrations.
    for (const Marker* marker : {rain, snow})
        for (int* count : {&first, &second})
            EXPECT_EQ(callbacks.addEvent(marker, &CountEvents, count), 0);
    // Event 1 adds 2 to each counter. After first leaves rain, the next event brings second alone
    // from 2 to 4.
    profiler.emitEvent(rain, 1, 0, nullptr);
    EXPECT_EQ(callbacks.removeEvent(rain, &CountEvents, &first), 0);
    profiler.emitEvent(rain, 1, 0, nullptr);
    EXPECT_EQ(first, 2);
    EXPECT_EQ(second, 4);
    // A null marker with null user data removes what is left of CountEvents on all markers: second
    // on rain and both on snow. So the repeat finds nothing, and the event on snow leaves second
    // at 4.
    EXPECT_EQ(callbacks.removeEvent(nullptr, &CountEvents, nullptr), 0);
    EXPECT_EQ(callbacks.removeEvent(nullptr, &CountEvents, nullptr), -1);
    profiler.emitEvent(snow, 1, 0, nullptr);
    EXPECT_EQ(second, 4);
    for (int frame = 0; frame < 3; ++frame)
        ProfilerManager::Get()->StartFrame(); // lets go of what was removed

    int samples = 0;
    // Returns the counter's storage, here 4 bytes for an int32_t. The plug-in writes the value
    // there directly, and listeners hear of it on the flush.
    void* drops = profiler.createCounterValue(0, "Drops", 0, 2, 3, 4, 0, nullptr, nullptr, nullptr);
    *static_cast<int32_t*>(drops) = 1000;
    // The counter's marker has to be found by name, as creating the counter returns only the
    // storage.
    callbacks.addEvent(reinterpret_cast<const Marker*>(ProfilerManager::Get()->FindMarker(0, "Drops")), &CountEvents,
                       &samples);
    profiler.flushCounterValue(drops);
    // 3 is what a single event with number 2 adds.
    EXPECT_EQ(samples, 3);
    // Differs from the counter above only in name and type: type 8 is refused with null.
    EXPECT_EQ(profiler.createCounterValue(0, "Text", 0, 8, 3, 4, 0, nullptr, nullptr, nullptr), nullptr);
}
