#pragma once

#include "Modules/Physics/PhysX.h"

#include <cmath>
#include <string>
#include <vector>

/// What PhysX has of things, for comparisons: a text, with a "#" for each number.
class PhysicsDescription
{
public:
    void Add(const char* word) { (m_Text += word) += ' '; }
    void Add(uint32_t bits) { Add(std::to_string(bits).c_str()); }
    void Add(float number)
    {
        Add("#");
        m_Numbers.push_back(number);
    }
    void Add(const PxVec3& vector)
    {
        Add(vector.x);
        Add(vector.y);
        Add(vector.z);
    }
    void Add(const PxTransform& pose)
    {
        Add(pose.p);
        Add(pose.q.rotate(PxVec3(1, 2, 3)));
    }

    /// Empty when there is none.
    std::string FindDifference(const PhysicsDescription& other) const
    {
        if (m_Text != other.m_Text)
            return m_Text + "differs from\n" + other.m_Text;
        for (size_t i = 0; i < m_Numbers.size(); ++i)
            if (!(std::abs(m_Numbers[i] - other.m_Numbers[i]) < 0.01f + std::abs(m_Numbers[i]) * 1e-4f))
                return std::to_string(m_Numbers[i]) + " differs from " + std::to_string(other.m_Numbers[i]) +
                       ", where it says HERE: " + GetLineOfNumber(i);
        return "";
    }

private:
    std::string GetLineOfNumber(size_t index) const
    {
        size_t place = m_Text.find('#');
        while (index-- > 0)
            place = m_Text.find('#', place + 1);
        const size_t begin = m_Text.rfind('\n', place) + 1;
        std::string line = m_Text.substr(begin, m_Text.find('\n', place) + 1 - begin);
        return line.replace(place - begin, 1, "HERE");
    }

    std::string m_Text;
    std::vector<float> m_Numbers;
};
