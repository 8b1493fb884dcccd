/*
 * Stores the keys of a gradient and evaluates it for four times at once. Colors and alphas are
 * separate lists with their own times and counts, but share one array: color key i uses r, g and b
 * of entry i, and alpha key i uses its a. The setters sort, store and then repair a list so that
 * it has at least two keys, on which the evaluation relies. Times are stored as 16-bit numbers,
 * and the evaluation scales its times to the same range.
 */
#include "Runtime/Math/Gradient.h"

#include "Runtime/Math/ColorSpace.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr float kTimeScale = 65535;

uint16_t ToStoredTime(float time)
{
    // Clamped first, as converting a number outside the range of the type is undefined. The added
    // half rounds to the nearest: 0.5 becomes 32768.
    return uint16_t(std::clamp(time, 0.0F, 1.0F) * kTimeScale + 0.5F);
}

bool IsAny(Int4 mask)
{
    return (mask[0] | mask[1] | mask[2] | mask[3]) != 0;
}

/// Calls `visit(key, factor, lanes)` for the segments that end at `key` and hold some of the four times. The lanes'
/// masks say which, and the factors where between the two keys.
template <class Visit>
void VisitSegments(const uint16_t* keyTimes, int count, Float4 times, Visit visit)
{
    // Needs at least one key, and times in ascending order. Times beyond the ends are moved onto
    // the first or last key, whose value thus continues outwards.
    const float first = keyTimes[0], last = keyTimes[count - 1];
    const Float4 t = times < first ? Splat(first) : times > last ? Splat(last) : times;
    Int4 waiting = t == t; // NaN stays as it is
    for (int key = 0; key < count && IsAny(waiting); ++key)
    {
        const float end = keyTimes[key];
        // A lane belongs to the first key that it doesn't lie behind, and leaves the waiting ones
        // after its visit. Where two keys share a time, that exact time gets the earlier key, and
        // anything after it starts from the later one.
        const Int4 lanes = waiting & (t <= end);
        if (!IsAny(lanes))
            continue;
        const float begin = keyTimes[std::max(key - 1, 0)];
        // At key 0, begin and end are the same; the lower bound turns 0 / 0 into 0. Lanes outside
        // the segment get meaningless factors, so visitors may only use those in the mask.
        const Float4 factor = (t - begin) / std::max(end - begin, 0.000001F);
        visit(key, factor < 1.0F ? factor : Splat(1.0F), lanes);
        waiting &= ~lanes;
    }
}
} // namespace

void Gradient::RepairColorKeys()
{
    m_NumColorKeys = std::min<uint8_t>(m_NumColorKeys, kMaxKeys);
    if (m_NumColorKeys >= 2)
        return;
    // A single color is stretched over the whole range by a copy at the end. Entry 1 keeps its
    // alpha, which belongs to the other list.
    m_NumColorKeys = 2;
    m_Keys[1] = ColorRGBAf(m_Keys[0].r, m_Keys[0].g, m_Keys[0].b, m_Keys[1].a);
    m_ColorTimes[0] = 0;
    m_ColorTimes[1] = 65535;
}

void Gradient::RepairAlphaKeys()
{
    m_NumAlphaKeys = std::min<uint8_t>(m_NumAlphaKeys, kMaxKeys);
    if (m_NumAlphaKeys >= 2)
        return;
    m_NumAlphaKeys = 2;
    // Only the alpha is copied, as the color of entry 1 may be a key of its own.
    m_Keys[1].a = m_Keys[0].a;
    m_AlphaTimes[0] = 0;
    m_AlphaTimes[1] = 65535;
}

void Gradient::SetKeys(const GradientColorKey* colors, size_t colorCount, const GradientAlphaKey* alphas,
                       size_t alphaCount)
{
    SetColorKeys(colors, colorCount);
    SetAlphaKeys(alphas, alphaCount);
}

void Gradient::SetColorKeys(const GradientColorKey* keys, size_t count)
{
    GradientColorKey sorted[kMaxKeys];
    // Cut before sorting, so surplus keys are dropped by their place in the input and not by their
    // time.
    count = std::min<size_t>(count, kMaxKeys);
    std::copy_n(keys, count, sorted);
    // Compares the times as they will be stored. Keys that fall on the same stored number keep the
    // order in which they were given.
    std::stable_sort(sorted, sorted + count,
                     [](const GradientColorKey& a, const GradientColorKey& b)
                     { return ToStoredTime(a.time) < ToStoredTime(b.time); });
    for (size_t i = 0; i < count; ++i)
    {
        const ColorRGBAf& color = sorted[i].color;
        m_Keys[i] = ColorRGBAf(color.r, color.g, color.b, m_Keys[i].a);
        m_ColorTimes[i] = ToStoredTime(sorted[i].time);
    }
    m_NumColorKeys = uint8_t(count);
    RepairColorKeys();
}

void Gradient::SetAlphaKeys(const GradientAlphaKey* keys, size_t count)
{
    GradientAlphaKey sorted[kMaxKeys];
    count = std::min<size_t>(count, kMaxKeys);
    std::copy_n(keys, count, sorted);
    std::stable_sort(sorted, sorted + count,
                     [](const GradientAlphaKey& a, const GradientAlphaKey& b)
                     { return ToStoredTime(a.time) < ToStoredTime(b.time); });
    for (size_t i = 0; i < count; ++i)
    {
        m_Keys[i].a = sorted[i].alpha;
        m_AlphaTimes[i] = ToStoredTime(sorted[i].time);
    }
    m_NumAlphaKeys = uint8_t(count);
    RepairAlphaKeys();
}

GradientColorKey Gradient::GetColorKey(int index) const
{
    const ColorRGBAf& key = m_Keys[index];
    // The time has been through the 16-bit form, so a key set at 0.5 comes back as about 0.500008.
    return {ColorRGBAf(key.r, key.g, key.b), m_ColorTimes[index] / kTimeScale};
}

GradientAlphaKey Gradient::GetAlphaKey(int index) const
{
    return {m_Keys[index].a, m_AlphaTimes[index] / kTimeScale};
}

ColorRGBAf Gradient::Evaluate(float time) const
{
    const ColorRGBAx4 colors = Evaluate4(Splat(time));
    return ColorRGBAf(colors.r[0], colors.g[0], colors.b[0], colors.a[0]);
}

ColorRGBAx4 Gradient::Evaluate4(Float4 times) const
{
    // Lanes whose time is NaN are never visited and stay opaque white.
    ColorRGBAx4 out = {Splat(1), Splat(1), Splat(1), Splat(1)};
    EvaluateColors(times * kTimeScale, out);
    EvaluateAlphas(times * kTimeScale, out);
    return out;
}

void Gradient::EvaluateColors(Float4 times, ColorRGBAx4& out) const
{
    VisitSegments(m_ColorTimes, m_NumColorKeys, times,
                  [&](int key, Float4 factor, Int4 lanes)
                  {
                      // Key 0 has no predecessor and blends with itself.
                      const ColorRGBAf& from = m_Keys[std::max(key - 1, 0)];
                      const ColorRGBAf& to = m_Keys[key];
                      ColorRGBx4 color;
                      // A fixed gradient shows the color of the key that ends the segment: with
                      // red at 0.25 and blue at 0.5, the time 0.3 is blue.
                      if (m_Mode == kFixed)
                          color = {Splat(to.r), Splat(to.g), Splat(to.b)};
                      else if (m_Mode == kBlend)
                          color = {from.r + (to.r - from.r) * factor, from.g + (to.g - from.g) * factor,
                                   from.b + (to.b - from.b) * factor};
                      else
                          color = OklabBlend4(from, to, factor, m_ColorSpace == 1);
                      // Other lanes may already hold the result of an earlier segment.
                      out.r = lanes ? color.r : out.r;
                      out.g = lanes ? color.g : out.g;
                      out.b = lanes ? color.b : out.b;
                  });
}

void Gradient::EvaluateAlphas(Float4 times, ColorRGBAx4& out) const
{
    VisitSegments(m_AlphaTimes, m_NumAlphaKeys, times,
                  [&](int key, Float4 factor, Int4 lanes)
                  {
                      const float from = m_Keys[std::max(key - 1, 0)].a;
                      const float to = m_Keys[key].a;
                      // Alpha is blended linearly in every mode but the fixed one, also where the
                      // colors go through Oklab.
                      out.a = lanes ? m_Mode == kFixed ? Splat(to) : from + (to - from) * factor : out.a;
                  });
}

bool Gradient::operator==(const Gradient& other) const
{
    // The array is shared, so the longer list decides how much of it is compared. That happens bit
    // by bit, which makes 0 and -0 differ.
    const size_t keyCount = std::max(m_NumColorKeys, m_NumAlphaKeys);
    return m_Mode == other.m_Mode && m_ColorSpace == other.m_ColorSpace && m_NumColorKeys == other.m_NumColorKeys &&
           m_NumAlphaKeys == other.m_NumAlphaKeys &&
           std::equal(m_ColorTimes, m_ColorTimes + m_NumColorKeys, other.m_ColorTimes) &&
           std::equal(m_AlphaTimes, m_AlphaTimes + m_NumAlphaKeys, other.m_AlphaTimes) &&
           memcmp(m_Keys, other.m_Keys, keyCount * sizeof(ColorRGBAf)) == 0;
}
