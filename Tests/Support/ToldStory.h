#pragma once

#include "Tests/Support/Stories.h"

#include <random>

/// A random story with the choices of each step, and a line about each for the reader. What a step picks hangs on its
/// own seed alone: without the steps before it, it still wants the same.
///
///     TellStories({.count = 50, .length = 12}, [](ToldStory& story) -> std::string
///                 {
///                     Lantern lantern;
///                     while (story.NextStep())
///                         lantern.Change(story);
///                     return lantern.LooksLike(lantern.BuildAnew()) ? "" : "looks different when built anew";
///                 });
class ToldStory
{
public:
    explicit ToldStory(const Story& steps) : m_Steps(steps) {}

    /// Returns false at the end.
    bool NextStep();

    int Pick(int count) { return int(m_Random() % uint32_t(count)); } ///< from 0 on
    bool Toss() { return Pick(2) == 0; }
    template <class T, size_t kCount>
    const T& Pick(const T (&choices)[kCount])
    {
        return choices[Pick(int(kCount))];
    }

    void Tell(const char* format, ...) __attribute__((format(printf, 2, 3)));
    const std::string& GetText() const { return m_Text; }

private:
    const Story& m_Steps;
    size_t m_Next = 0;
    std::mt19937 m_Random;
    std::string m_Text;
};

void TellStories(StoryPlan plan, const std::function<std::string(ToldStory&)>& tell);

/// For fixtures that change a scene, and then compare it with one that was built as it has become:
///
///     TEST_F(LanternStoriesTest, LookAsIfBuiltAnew) { TellStoriesOf(*this, {.count = 50, .length = 12}); }
template <class Fixture>
void TellStoriesOf(Fixture& fixture, StoryPlan plan)
{
    TellStories(plan,
                [&fixture](ToldStory& story)
                {
                    fixture.Begin();
                    while (story.NextStep())
                        fixture.Change(story);
                    std::string difference = fixture.FindDifference();
                    fixture.End();
                    return difference;
                });
}
