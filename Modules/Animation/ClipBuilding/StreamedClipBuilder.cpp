/*
 * Turns keyed curves into one stream of frames in order of time. AddCurve and AddSteps gather keys
 * with cubic coefficients in m_Keys, in whatever order they are called; Build comes last, sorts
 * the keys and writes them out as words. Each curve starts with a key before all real times, so
 * that a player has a value for it from the first frame on.
 */
#include "Modules/Animation/ClipBuilding/StreamedClipBuilder.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <tuple>

// This is the lowest finite number, so it still lies after the minus infinity that a fresh
// ClipMemory starts from.
static constexpr float kBeforeAll = std::numeric_limits<float>::lowest();

template <class T>
static float GetNumber(const T& value, size_t i)
{
    return reinterpret_cast<const float*>(&value)[i];
}

template <class T>
void StreamedClipBuilder::AddConstant(float time, uint32_t curve, const T& value)
{
    for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
        m_Keys.push_back({time, uint32_t(curve + i), {0, 0, 0, GetNumber(value, i)}});
}

template <class T>
void StreamedClipBuilder::AddCurve(uint32_t curve, const AnimationCurveTpl<T>& source)
{
    const dynamic_array<KeyframeTpl<T>>& keys = source.GetKeys();
    if (keys.front().time != kBeforeAll)
        AddConstant(kBeforeAll, curve, keys.front().value);
    typename AnimationCurveTpl<T>::EvalCache segment;
    // Each segment becomes one cubic of the time since its first key, highest power first. Three
    // keys make four stream keys per number: one before all, two segments, and the value held
    // after the end.
    for (size_t i = 0; i + 1 < keys.size(); ++i)
    {
        source.EvaluateClamped(keys[i].time, &segment);
        const T(&c)[4] = segment.coefficients;
        for (size_t j = 0; j < sizeof(T) / sizeof(float); ++j)
            m_Keys.push_back({keys[i].time,
                              uint32_t(curve + j),
                              {GetNumber(c[0], j), GetNumber(c[1], j), GetNumber(c[2], j), GetNumber(c[3], j)}});
    }
    AddConstant(keys.back().time, curve, keys.back().value);
}
template void StreamedClipBuilder::AddCurve(uint32_t, const AnimationCurve&);
template void StreamedClipBuilder::AddCurve(uint32_t, const AnimationCurveVec3&);
template void StreamedClipBuilder::AddCurve(uint32_t, const AnimationCurveQuat&);

void StreamedClipBuilder::AddSteps(uint32_t curve, const float* times, const float* values, size_t count)
{
    // The first time is not read, as the first value holds from before all: times 0 and 0.5 give
    // keys at kBeforeAll and 0.5.
    AddConstant(kBeforeAll, curve, values[0]);
    for (size_t i = 1; i < count; ++i)
        AddConstant(times[i], curve, values[i]);
}

void StreamedClipBuilder::Build(StreamedClip& clip, uint32_t curveCount, RuntimeAllocator& allocator)
{
    // Time must lead: the grouping below joins only neighbours with equal times, and the player
    // stops at the first frame that is still to come.
    std::stable_sort(m_Keys.begin(), m_Keys.end(),
                     [](const Key& a, const Key& b) { return std::tie(a.time, a.curve) < std::tie(b.time, b.curve); });

    dynamic_array<uint32_t> words(kMemTempAlloc);
    // A key takes at most 7 words, when it has a frame to itself: 2 for the frame and 5 for the
    // key. The other 2 are the closing frame.
    words.reserve(m_Keys.size() * 7 + 2);
    for (const Key* key = m_Keys.begin(); key != m_Keys.end();)
    {
        const Key* end =
            std::find_if(key, std::as_const(m_Keys).end(), [&](const Key& other) { return other.time != key->time; });
        words.push_back(std::bit_cast<uint32_t>(key->time));
        words.push_back(uint32_t(end - key));
        for (; key != end; ++key)
        {
            words.push_back(key->curve);
            for (const float coefficient : key->coefficients)
                words.push_back(std::bit_cast<uint32_t>(coefficient));
        }
    }
    words.push_back(std::bit_cast<uint32_t>(std::numeric_limits<float>::infinity()));
    words.push_back(0);
    clip.data.Assign(words.data(), uint32_t(words.size()), allocator);
    clip.curveCount = curveCount;
}
