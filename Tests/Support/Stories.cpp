#include "Tests/Support/Stories.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>

bool Story::NextStep()
{
    if (m_Next == m_Seeds.size())
        return false;
    m_Random.seed(m_Seeds[m_Next++]);
    return true;
}

void Story::Tell(const char* format, ...)
{
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    m_Text += "  " + std::string(line) + "\n";
}

/// Leaves out halves, then quarters and so on, as long as it still goes wrong.
static std::vector<uint32_t> Shrink(std::vector<uint32_t> seeds, const std::function<std::string(Story&)>& tell)
{
    for (size_t size = (seeds.size() + 1) / 2; size > 0; size = size == 1 ? 0 : (size + 1) / 2)
        for (size_t first = 0; first < seeds.size();)
        {
            std::vector<uint32_t> fewer = seeds;
            fewer.erase(fewer.begin() + ptrdiff_t(first),
                        fewer.begin() + ptrdiff_t(std::min(first + size, seeds.size())));
            Story story(fewer);
            if (tell(story).empty())
                first += size;
            else
                seeds = std::move(fewer);
        }
    return seeds;
}

void TellStories(int count, int length, const std::function<std::string(Story&)>& tell)
{
    const auto read = [](const char* name, int standard)
    {
        const char* value = getenv(name);
        return value ? atoi(value) : standard;
    };
    const int first = read("STORY", 0);
    for (int number = first; number < first + read("STORIES", count); ++number)
    {
        std::mt19937 random{uint32_t(number)};
        std::vector<uint32_t> seeds(1 + random() % uint32_t(length));
        for (uint32_t& seed : seeds)
            seed = uint32_t(random());
        Story story(seeds);
        if (tell(story).empty())
            continue;
        Story shortest(Shrink(seeds, tell));
        const std::string fault = tell(shortest);
        FAIL() << "STORY=" << number << " " << fault << ":\n" << shortest.GetText();
    }
}
