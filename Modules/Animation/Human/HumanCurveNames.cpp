/*
 * Builds one table of the names of all human curves and finds a curve by name index or by hash.
 * The constructor adds the names in the order of the curve indices, so a name's place is its
 * index, and then sorts a separate list of indices by hash. Names and hashes stay in place; only
 * that list is searched.
 */
#include "Modules/Animation/Human/HumanCurveNames.h"

#include "Modules/Animation/Human/HumanTrait.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/LazyStaticObject.h"

#include <algorithm>

namespace
{
struct CurveNames
{
    CurveNames()
    {
        // The order of these blocks defines which index gets which name. Moving one would give
        // clips' curves other meanings.
        AddTransform("Motion");
        AddTransform("Root");
        for (const GoalBones& goal : kGoalBones)
            AddTransform(BodyBoneName(goal.end));
        for (int32_t muscle = 0; muscle < kHumanMuscleCount; ++muscle)
            Add(BodyMuscleName(muscle));
        for (const char* hand : {"LeftHand.", "RightHand."})
            for (int32_t muscle = 0; muscle < kHandMuscleCount; ++muscle)
                Add(core::string(hand) + FingerName(muscle / kFingerMuscleCount) + "." +
                    FingerMuscleName(muscle % kFingerMuscleCount));
        for (int32_t i = 0; i < kHumanTDoFCount; ++i)
            AddAxes(core::string(BodyBoneName(TDoFBone(i))) + "TDOF", "xyz");
        std::sort(order, order + kHumanCurveCount, [this](uint8_t a, uint8_t b) { return hashes[a] < hashes[b]; });
    }

    void Add(core::string name)
    {
        order[count] = uint8_t(count);
        // The hash has to be taken before the name is moved away below.
        hashes[count] = HashName(name);
        names[count++] = std::move(name);
    }
    void AddAxes(const core::string& name, const char* axes)
    {
        for (; *axes; ++axes)
            Add(name + "." + core::string(axes, 1));
    }
    void AddTransform(const core::string& name)
    {
        AddAxes(name + "T", "xyz");
        AddAxes(name + "Q", "xyzw");
    }

    core::string names[kHumanCurveCount];
    uint32_t hashes[kHumanCurveCount];
    // With four goals there are 6 * 7 + 55 + 2 * 20 + 21 * 3 = 200 curves, so an index fits into a
    // byte.
    uint8_t order[kHumanCurveCount]; // by hash
    int32_t count = 0;
};

LazyStaticObject<CurveNames> s_Names(kMemAnimation, "Animation", "HumanCurveNames");
} // namespace

const core::string& GetHumanCurveName(int32_t curve)
{
    return s_Names->names[curve];
}

int32_t FindHumanCurveByHash(uint32_t hash)
{
    const CurveNames& names = *s_Names;
    const uint8_t* const end = names.order + kHumanCurveCount;
    // lower_bound gives the first hash that isn't smaller, which may be another one or the end, so
    // both are checked.
    const uint8_t* const found = std::lower_bound(
        names.order, end, hash, [&](uint8_t curve, uint32_t value) { return names.hashes[curve] < value; });
    return found != end && names.hashes[*found] == hash ? *found : -1;
}
