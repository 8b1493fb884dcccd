#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <set>
#include <string>
#include <vector>

/// What a solver has of things, for comparisons: a text, with a "#" for each number.
///
///     StateDescription before = Describe(door);
///     ...
///     return before.FindDifference(Describe(copy));
class StateDescription
{
public:
    void Add(const char* word) { (m_Text += word) += ' '; }
    void Add(uint32_t bits) { Add(std::to_string(bits).c_str()); }
    void Add(float number)
    {
        Add("#");
        m_Numbers.push_back(number);
    }
    template <class Vector>
    requires requires(const Vector& v) { v.x + v.y; }
    void Add(const Vector& vector)
    {
        Add(vector.x);
        Add(vector.y);
        if constexpr (requires { vector.z; })
            Add(vector.z);
    }
    template <class Pose>
    requires requires(const Pose& pose) { pose.q.rotate(pose.p); }
    void Add(const Pose& pose)
    {
        Add(pose.p);
        Add(pose.q.rotate({1, 2, 3})); // either sign of a quaternion turns alike
    }

    /// The first line that differs, in both; empty when there is none.
    std::string FindDifference(const StateDescription& other, float tolerance = 0.01F) const
    {
        size_t place = 0;
        while (place < m_Text.size() && place < other.m_Text.size() && m_Text[place] == other.m_Text[place])
            ++place;
        if (m_Text != other.m_Text)
            return GetLineAt(place) + "differs from\n" + other.GetLineAt(place);
        for (size_t i = 0; i < m_Numbers.size(); ++i)
            if (!(std::abs(m_Numbers[i] - other.m_Numbers[i]) < tolerance + std::abs(m_Numbers[i]) * 1e-4F))
                return GetLineAt(FindNumber(i)) + "differs in " + std::to_string(m_Numbers[i]) + " from\n" +
                       other.GetLineAt(FindNumber(i));
        return "";
    }

private:
    size_t FindNumber(size_t index) const
    {
        size_t place = m_Text.find('#');
        while (index-- > 0)
            place = m_Text.find('#', place + 1);
        return place;
    }
    std::string GetLineAt(size_t place) const
    {
        const size_t begin = place == 0 ? 0 : m_Text.rfind('\n', place - 1) + 1;
        auto number = m_Numbers.begin() + std::count(m_Text.begin(), m_Text.begin() + ptrdiff_t(begin), '#');
        std::string line;
        for (const char letter : m_Text.substr(begin, m_Text.find('\n', place) - begin))
            line += letter == '#' ? std::to_string(*number++) : std::string(1, letter);
        return line + '\n';
    }

    std::string m_Text;
    std::vector<float> m_Numbers;
};

/// Whom each of many rays has met, by their names.
using RayMeetings = std::vector<std::set<std::string>>;

/// The last ray that meets others than before. One or two may pass an edge by a hair: they make no difference.
inline std::string FindDifference(const RayMeetings& before, const RayMeetings& after)
{
    const auto list = [](const std::set<std::string>& names)
    {
        std::string text;
        for (const std::string& name : names)
            text += " " + name;
        return text;
    };
    std::string difference;
    int count = 0;
    for (size_t i = 0; i < before.size(); ++i)
        if (before[i] != after[i] && ++count > 2)
            difference = "ray " + std::to_string(i) + " met" + list(before[i]) + ", now" + list(after[i]) + "\n";
    return difference;
}
