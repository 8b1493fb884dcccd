#include "Tests/Support/Stories.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <random>

static Story Invent(uint32_t seed, uint32_t maximumLength)
{
    std::mt19937 random(seed);
    Story story(random() % maximumLength + 1);
    for (uint32_t& step : story)
        step = random();
    return story;
}

/// Leaves out what doesn't matter: first large parts, then single steps. `fault` is what goes wrong in the end.
static void Shorten(Story& story, std::string& fault, const std::function<std::string(const Story&)>& tell)
{
    for (size_t part = story.size() / 2; part > 0; part = part == 1 ? 0 : (part + 1) / 2)
        for (size_t start = 0; start + part <= story.size() && story.size() > part;)
        {
            Story shorter = story;
            shorter.erase(shorter.begin() + ptrdiff_t(start), shorter.begin() + ptrdiff_t(start + part));
            std::string faultOfShorter = tell(shorter);
            if (faultOfShorter.empty())
            {
                start += part;
                continue;
            }
            story = std::move(shorter);
            fault = std::move(faultOfShorter);
        }
}

void TellStories(StoryPlan plan, const std::function<std::string(const Story&)>& tell)
{
    const auto getNumber = [](const char* name, uint32_t otherwise)
    {
        const char* value = std::getenv(name);
        return value ? uint32_t(std::strtoul(value, nullptr, 10)) : otherwise;
    };
    const uint32_t first = getNumber("FIRST_STORY", 1), count = getNumber("STORIES", plan.count);
    for (uint32_t seed = first; seed - first < count; ++seed)
    {
        Story story = Invent(seed, plan.length);
        std::string fault = tell(story);
        if (fault.empty())
            continue;
        Shorten(story, fault, tell);
        FAIL() << "FIRST_STORY=" << seed << ", of which " << story.size() << " steps matter:\n" << fault;
    }
}
