#pragma once

#include <cstdint>
#include <functional>
#include <random>
#include <string>
#include <vector>

/// A row of random changes. What a step picks hangs on its own seed alone: without the steps before it, it still wants
/// the same.
class Story
{
public:
    explicit Story(std::vector<uint32_t> seeds) : m_Seeds(std::move(seeds)) {}

    /// False at the end.
    bool NextStep();

    int Pick(int count) { return int(m_Random() % uint32_t(count)); } ///< from 0 on
    bool Toss() { return Pick(2) == 0; }
    template <class T, size_t kCount>
    const T& Pick(const T (&choices)[kCount])
    {
        return choices[Pick(int(kCount))];
    }

    /// For the reader, if the story fails.
    void Tell(const char* format, ...) __attribute__((format(printf, 2, 3)));
    const std::string& GetText() const { return m_Text; }

private:
    std::vector<uint32_t> m_Seeds;
    size_t m_Next = 0;
    std::mt19937 m_Random;
    std::string m_Text;
};

/// Tells random stories until one goes wrong. That one is shrunk, and the test fails with the shortest that still does:
///
///     TellStories(50, 12, [](Story& story) -> std::string
///                 {
///                     Lantern lantern;
///                     while (story.NextStep())
///                         lantern.Change(story);
///                     return lantern.LooksLike(lantern.BuildAnew()) ? "" : "looks different when built anew";
///                 });
///
/// STORIES in the environment tells as many as it says, and STORY begins with that one.
void TellStories(int count, int length, const std::function<std::string(Story&)>& tell);
