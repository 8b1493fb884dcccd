#include "Modules/Animation/Clips/CurveRecords.h"

#include <algorithm>

void CompressedAnimationCurve::CompressQuaternionCurve(const QuaternionCurve& source)
{
    const dynamic_array<AnimationCurveQuat::Key>& keys = source.curve.GetKeys();
    const size_t count = keys.size();

    float start = 0;
    for (const AnimationCurveQuat::Key& key : keys)
        start = std::min(start, key.time);

    dynamic_array<uint32_t> steps(count, kMemTempAlloc);
    dynamic_array<Quaternionf> values(kMemTempAlloc);
    dynamic_array<Quaternionf> slopes(kMemTempAlloc);
    uint32_t previous = 0;
    for (size_t i = 0; i < count; ++i)
    {
        const auto hundredths = uint32_t((keys[i].time - start) * 100);
        steps[i] = hundredths - previous;
        previous = hundredths;
        values.push_back(keys[i].value);
        slopes.push_back(keys[i].inSlope);
    }
    const bool hasOwnOutSlopes = std::any_of(
        keys.begin(), keys.end(), [](const AnimationCurveQuat::Key& key) { return !(key.inSlope == key.outSlope); });
    if (hasOwnOutSlopes)
        for (const AnimationCurveQuat::Key& key : keys)
            slopes.push_back(key.outSlope);

    m_Times.PackInts(steps.data(), uint32_t(count));
    m_Values.PackQuaternions(values.data(), uint32_t(count));
    m_Slopes.PackFloats(reinterpret_cast<const float*>(slopes.data()), 1, sizeof(float), uint32_t(slopes.size() * 4),
                        6);
    m_PreInfinity = source.curve.GetPreInfinity();
    m_PostInfinity = source.curve.GetPostInfinity();
    m_Path = source.path;
}

void CompressedAnimationCurve::DecompressQuaternionCurve(QuaternionCurve& target) const
{
    target.path = m_Path;
    target.curve = {};
    target.curve.SetInfinities(m_PreInfinity, m_PostInfinity);

    const size_t count = m_Values.GetCount();
    const bool hasOwnOutSlopes = m_Slopes.GetCount() == count * 8;
    if (m_Values.GetData().size() / 4 < count || m_Times.GetCount() != count ||
        (m_Slopes.GetCount() != count * 4 && !hasOwnOutSlopes) || !m_Times.IsComplete(count) ||
        !m_Slopes.IsComplete(count * 8))
        return;

    dynamic_array<uint32_t> steps(count, kMemTempAlloc);
    dynamic_array<Quaternionf> values(count, kMemTempAlloc);
    dynamic_array<Quaternionf> slopes(hasOwnOutSlopes ? 2 * count : count, kMemTempAlloc);
    m_Times.UnpackInts(steps.data());
    m_Values.UnpackQuaternions(values.data());
    m_Slopes.UnpackFloats(reinterpret_cast<float*>(slopes.data()), 1, sizeof(float));

    dynamic_array<AnimationCurveQuat::Key> keys(kMemTempAlloc);
    uint32_t hundredths = 0;
    for (size_t i = 0; i < count; ++i)
    {
        hundredths += steps[i];
        AnimationCurveQuat::Key key(float(hundredths * 0.01), values[i], slopes[i]);
        if (hasOwnOutSlopes)
            key.outSlope = slopes[count + i];
        keys.push_back(key);
    }
    target.curve.AssignKeys(keys.begin(), keys.end());
}
