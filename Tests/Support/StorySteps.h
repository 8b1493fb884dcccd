#pragma once

#include "Tests/Support/Stories.h"

#include <cstdarg>
#include <cstdio>
#include <random>

/// A story, step by step. What a step picks hangs on its own seed alone: without the steps before it, it still wants
/// the same.
///
///     TellSteps(50, 12, [](StorySteps& story) -> std::string
///               {
///                   Lantern lantern;
///                   while (story.NextStep())
///                       lantern.Change(story);
///                   return lantern.LooksLike(lantern.BuildAnew()) ? "" : "looks different when built anew";
///               });
class StorySteps
{
public:
    explicit StorySteps(const Story& seeds) : m_Seeds(seeds) {}

    /// False at the end.
    bool NextStep()
    {
        if (m_Next == m_Seeds.size())
            return false;
        m_Random.seed(m_Seeds[m_Next++]);
        return true;
    }

    int Pick(int count) { return int(m_Random() % uint32_t(count)); } ///< from 0 on
    bool Toss() { return Pick(2) == 0; }
    template <class T, size_t kCount>
    const T& Pick(const T (&choices)[kCount])
    {
        return choices[Pick(int(kCount))];
    }

    /// For the reader, if the story fails.
    void Tell(const char* format, ...) __attribute__((format(printf, 2, 3)))
    {
        char line[256];
        va_list arguments;
        va_start(arguments, format);
        vsnprintf(line, sizeof(line), format, arguments);
        va_end(arguments);
        m_Text += "\n  " + std::string(line);
    }
    const std::string& GetText() const { return m_Text; }

private:
    const Story& m_Seeds;
    size_t m_Next = 0;
    std::mt19937 m_Random;
    std::string m_Text;
};

/// As TellStories. The failure comes with what the shortest story has told.
template <class Function>
void TellSteps(uint32_t count, uint32_t length, Function tell)
{
    TellStories({.count = count, .length = length},
                [&](const Story& story)
                {
                    StorySteps steps(story);
                    const std::string fault = tell(steps);
                    return fault.empty() ? fault : fault + steps.GetText();
                });
}
