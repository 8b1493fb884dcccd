#pragma once

#include <cstdint>

/// Chooses the parts of a HumanPose that an operation works on: a bit for each.
struct HumanPoseMask
{
    enum Bit : uint32_t
    {
        kRoot = 0,
        kMuscles = 1, ///< of the body, 55 bits
        kGoals = 56,  ///< left foot, right foot, left hand, right hand
        kLeftFoot = 56,
        kRightFoot = 57,
        kLeftFingers = 60,
        kRightFingers = 61,
        kTranslations = 62, ///< the bones that can move, 21 bits
        kCount = 83
    };

    static const char* GetTypeString() { return "HumanPoseMask"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(words[0], "word0");
        transfer.Transfer(words[1], "word1");
        transfer.Transfer(words[2], "word2");
    }

    bool operator==(const HumanPoseMask&) const = default;

    bool Test(uint32_t bit) const { return words[bit / 32] >> bit % 32 & 1; }
    void Set(uint32_t bit, bool value = true)
    {
        const uint32_t mask = 1U << bit % 32;
        words[bit / 32] = value ? words[bit / 32] | mask : words[bit / 32] & ~mask;
    }

    uint32_t words[3] = {};
};

inline HumanPoseMask operator&(const HumanPoseMask& a, const HumanPoseMask& b)
{
    return {{a.words[0] & b.words[0], a.words[1] & b.words[1], a.words[2] & b.words[2]}};
}
inline HumanPoseMask operator|(const HumanPoseMask& a, const HumanPoseMask& b)
{
    return {{a.words[0] | b.words[0], a.words[1] | b.words[1], a.words[2] | b.words[2]}};
}

constexpr HumanPoseMask FullHumanPoseMask()
{
    return {{~0U, ~0U, (1U << (HumanPoseMask::kCount - 64)) - 1}};
}
inline bool HumanPoseMaskLeftFootGoal(const HumanPoseMask& mask)
{
    return mask.Test(HumanPoseMask::kLeftFoot);
}
inline bool HumanPoseMaskRightFootGoal(const HumanPoseMask& mask)
{
    return mask.Test(HumanPoseMask::kRightFoot);
}
