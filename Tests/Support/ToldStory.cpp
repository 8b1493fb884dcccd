/*
 * Replays a story by seeding the generator anew at each step, and gathers the lines told so that a
 * failure can show them.
 */
#include "Tests/Support/ToldStory.h"

#include <cstdarg>
#include <cstdio>

bool ToldStory::NextStep()
{
    if (m_Next == m_Steps.size())
        return false;
    m_Random.seed(m_Steps[m_Next++]);
    return true;
}

void ToldStory::Tell(const char* format, ...)
{
    // A longer line is cut to 255 characters.
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    m_Text += "  " + std::string(line) + "\n";
}

void TellStories(StoryPlan plan, const std::function<std::string(ToldStory&)>& tell)
{
    const auto tellSteps = [&](const Story& steps)
    {
        ToldStory story(steps);
        const std::string fault = tell(story);
        // Success must stay empty, as any text counts as a fault.
        return fault.empty() ? fault : story.GetText() + fault;
    };
    TellStories(plan, std::function<std::string(const Story&)>(tellSteps));
}
