#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// The steps of a random story, each the seed of what happens in it.
using Story = std::vector<uint32_t>;

struct StoryPlan
{
    uint32_t count;
    uint32_t length; // at most
};

/// Tells random stories until one goes wrong, and fails the test with the shortest one that still does. `tell` answers
/// what went wrong, and nothing when all is well; it must give the same answer to the same story.
///
///     TEST_F(DoorTest, ClonesAreAsTheirOriginals)
///     {
///         TellStories({.count = 200, .length = 20}, [&](const Story& story) { return CompareDoors(story); });
///     }
///
/// The environment asks for more: STORIES is their number, FIRST_STORY the seed of the first.
void TellStories(StoryPlan plan, const std::function<std::string(const Story&)>& tell);
