/*
 * Checks how the manager numbers categories and markers, how a marker may be wanted before it is
 * created, and how listeners behave while another thread samples. The three static markers share
 * one name, but two of them also share a category, and the tests rely on that difference. The
 * fixture initialises the registered subsystems before each test and cleans them up after it.
 */
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/String.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace
{
ProfilerMarker s_Read("ProfilerTest.Read", kProfilerLoading, kMarkerInPlayer);
ProfilerMarker s_ReadElsewhere("ProfilerTest.Read", kProfilerLoading, kMarkerInPlayer);
ProfilerMarker s_ReadSound("ProfilerTest.Read", kProfilerAudio, kMarkerInPlayer);

struct ProfilerManagerTest : testing::Test
{
    ProfilerManagerTest() { InitializeCleanupRecord::InitializeAll(); }
    ~ProfilerManagerTest() { InitializeCleanupRecord::CleanupAll(); }
};

void CollectNames(void* names, ProfilerMarker& marker)
{
    // The prefix "ProfilerTest." has 13 characters, so "ProfilerTest.Read" adds "Read ". Markers
    // of the engine itself are passed over, or the expected text would depend on them.
    if (core::string_ref(marker.GetName()).starts_with("ProfilerTest."))
        *static_cast<core::string*>(names) += core::string(marker.GetName() + 13) + " ";
}
} // namespace

TEST_F(ProfilerManagerTest, CategoriesAndMarkersKeepTheirNumbers)
{
    ProfilerManager& manager = *ProfilerManager::Get();
    EXPECT_EQ(manager.CreateCategory("Quests", 17, 0).id, kProfilerBuiltInCategoryCount);
    // The name decides: a second request with another colour gets the number of the first.
    EXPECT_EQ(manager.CreateCategory("Quests", 3, 0).id, kProfilerBuiltInCategoryCount);
    EXPECT_EQ(manager.GetCategoryByName("Quests"), kProfilerBuiltInCategoryCount);
    EXPECT_EQ(manager.GetCategoryByName("Virtual Texturing"), kProfilerVirtualTexturing);
    // Unknown names and numbers fall back to the scripts category instead of failing.
    EXPECT_EQ(manager.GetCategoryByName("nothing"), kProfilerScripts);
    EXPECT_STREQ(manager.GetCategory(999).name, "Scripts");
    EXPECT_EQ(ProfilerManager::GetCategoryColor(13), 0xBF646464);

    EXPECT_EQ(s_Read.GetId(), s_ReadElsewhere.GetId());
    EXPECT_NE(s_Read.GetId(), s_ReadSound.GetId());
    EXPECT_EQ(manager.FindMarker(kProfilerAudio, "ProfilerTest.Read"), &s_ReadSound);
    EXPECT_FALSE(manager.FindMarker(kProfilerAi, "ProfilerTest.Read"));
}

TEST_F(ProfilerManagerTest, AMarkerMayBeLookedUpBeforeItExists)
{
    ProfilerManager& manager = *ProfilerManager::Get();
    core::string names;
    manager.AddMarkerCallback(&CollectNames, &names);
    // Registering reports the markers that exist already. Three objects give two names, because
    // s_Read and s_ReadElsewhere share an ID.
    EXPECT_EQ(names, "Read Read ");

    ProfilerMarker& wanted = manager.GetOrCreateMarker(kProfilerScripts, "ProfilerTest.Quest", kMarkerPlaceholder);
    const int32_t id = wanted.GetId();
    EXPECT_EQ(names, "Read Read ");
    // The placeholder takes on the category of the first real request and keeps its address and
    // ID. It is reported now, not when it was looked up.
    EXPECT_EQ(&manager.GetOrCreateMarker(kProfilerAi, "ProfilerTest.Quest", kMarkerInPlayer), &wanted);
    EXPECT_EQ(names, "Read Read Quest ");
    EXPECT_EQ(wanted.GetId(), id);
    EXPECT_EQ(manager.FindMarker(kProfilerAi, "ProfilerTest.Quest"), &wanted);
    // Once the marker is real, another category gets a marker of its own. That one is reported
    // too.
    EXPECT_NE(&manager.GetOrCreateMarker(kProfilerGui, "ProfilerTest.Quest", kMarkerInPlayer), &wanted);

    manager.SetMarkerMetadata(wanted, 1, "Distance", kProfilerFloat, kProfilerCount);
    // Of the two new names, one comes from the marker for the GUI category above, the other from
    // this metadata.
    EXPECT_EQ(names, "Read Read Quest Quest Quest ");
    manager.RemoveMarkerCallback(&CollectNames, &names);
    // Setting index 1 first leaves an entry with an empty name at index 0.
    EXPECT_STREQ(wanted.GetMetadata()->name, "");
    EXPECT_STREQ(wanted.GetMetadata()->next.load()->name, "Distance");
}

TEST_F(ProfilerManagerTest, ListenersComeAndGoWhileOthersSample)
{
    struct Counts
    {
        std::atomic<int> byEvent[2];
    } counts[2] = {};
    ProfilerMarker::Listener listeners[2];
    for (int i = 0; i < 2; ++i)
    {
        listeners[i].userData = &counts[i];
        listeners[i].callback =
            [](ProfilerMarker& marker, uint16_t event, uint16_t count, const ProfilerMetadataValue*, void* userData)
        {
            EXPECT_EQ(&marker, &s_Read);
            EXPECT_EQ(count, 0);
            // The event is the index, so the two counts rely on begin and end being 0 and 1.
            ++static_cast<Counts*>(userData)->byEvent[event];
        };
    }

    s_Read.AddListener(listeners[0]);
    std::atomic<bool> done{false};
    std::thread sampler(
        [&]
        {
            for (int i = 0; i < 20000; ++i)
                ProfilerMarker::AutoSample sample(s_Read);
            done = true;
        });
    // The body runs at least once, even if the sampler has already finished. The counts of this
    // second listener depend on timing, so they are not checked.
    do
    {
        s_Read.AddListener(listeners[1]);
        s_Read.RemoveListener(listeners[1]);
    } while (!done);
    sampler.join();
    s_Read.RemoveListener(listeners[0]);
    // Comes after the removal, so it must not raise the count above 20000.
    s_Read.BeginSample();
    EXPECT_EQ(counts[0].byEvent[kProfilerBegin], 20000);
    EXPECT_EQ(counts[0].byEvent[kProfilerEnd], 20000);
}
