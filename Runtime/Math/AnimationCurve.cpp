#include "Runtime/Math/AnimationCurve.h"

#include "Runtime/Math/CurveSegment.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>

namespace
{
constexpr float kInfinity = std::numeric_limits<float>::infinity();

template <class T>
bool IsFinite(const T& value)
{
    for (int i = 0; i < kComponentCount<T>; ++i)
        if (!std::isfinite(GetComponent(value, i)))
            return false;
    return true;
}

template <class T>
T GetSlope(const KeyframeTpl<T>& a, const KeyframeTpl<T>& b)
{
    const float dx = b.time - a.time;
    return std::abs(dx) > 0.00001F ? (b.value - a.value) * (1.0F / dx) : MakeSplat<T>(0);
}

template <class T>
Float4 ToLanes(const T& value)
{
    Float4 lanes{};
    __builtin_memcpy(&lanes, &value, sizeof(value));
    return lanes;
}

/// All components at once, of a segment without weights.
template <class T>
Float4 HermiteValue(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, float time)
{
    const auto load = [](const T& field) { return LoadFloat4(reinterpret_cast<const float*>(&field)); };
    static_assert(offsetof(KeyframeTpl<T>, outSlope) + sizeof(Float4) <= sizeof(KeyframeTpl<T>)); // reads beyond it
    const float dx = std::max(right.time - left.time, 0.0001F);
    const float u = (time - left.time) / dx;
    const Float4 from = load(left.value), way = load(right.value) - from;
    const Float4 start = load(left.outSlope) * dx, end = load(right.inSlope) * dx;
    const Float4 value = (((start + end - 2 * way) * u + (3 * way - 2 * start - end)) * u + start) * u + from;

    const Int4 isComponent = Int4{0, 1, 2, 3} < kComponentCount<T>;
    const Int4 isStep = ~(Abs(value) < kInfinity) & isComponent; // infinite slopes make steps
    return GetSetLanes(isStep) ? ToLanes(SegmentValue(left, right, time)) : Float4(Int4(value) & isComponent);
}
} // namespace

// --- Evaluation ---

template <class T>
T AnimationCurveTpl<T>::EvaluateUncached(float time, EvalCache& cache) const
{
    if (!IsValid())
        return MakeSplat<T>(0);
    if (time >= m_Curve.back().time)
        return EvaluateOutside(time, m_PostInfinity, cache);
    if (time < m_Curve[0].time)
        return EvaluateOutside(time, m_PreInfinity, cache);
    return EvaluateSegment(time, cache);
}

template <class T>
Float4 AnimationCurveTpl<T>::EvaluateFrom(int32_t& key, float time) const
{
    const auto isBehind = [&](uint32_t left)
    { return left + 1 < m_Curve.size() && time >= m_Curve[left].time && time < m_Curve[left + 1].time; };
    if (!isBehind(key))
    {
        if (!isBehind(key + 1))
        {
            EvalCache cache;
            cache.index = key;
            const T value = Evaluate(time, &cache);
            key = cache.index;
            return ToLanes(value);
        }
        ++key;
    }
    const Key &left = m_Curve[key], &right = m_Curve[key + 1];
    return IsWeightedSegment(left, right) ? ToLanes(SegmentValue(left, right, time)) : HermiteValue(left, right, time);
}

template <class T>
T AnimationCurveTpl<T>::EvaluateClampedUncached(float time, EvalCache& cache) const
{
    if (m_Curve.empty())
        return MakeSplat<T>(0);
    const Key& first = m_Curve[0];
    const Key& last = m_Curve.back();
    if (time > last.time)
        return HoldKey(last, int32_t(m_Curve.size() - 1), last.time, kInfinity, time, cache);
    if (time < first.time)
        return HoldKey(first, 0, time - 1000, first.time, time, cache);
    return EvaluateSegment(time, cache);
}

template <class T>
T AnimationCurveTpl<T>::EvaluateOutside(float time, int32_t wrapMode, EvalCache& cache) const
{
    const Key& first = m_Curve[0];
    const Key& last = m_Curve.back();
    const bool isAfter = time >= last.time;
    if (wrapMode == kCurveClamp)
        return isAfter ? HoldKey(last, int32_t(m_Curve.size() - 1), last.time, kInfinity, time, cache)
                       : HoldKey(first, 0, time - 1000, first.time, time, cache);

    const float length = last.time - first.time;
    const float sinceFirst = time - first.time;
    float wrapped;
    if (wrapMode == kCurvePingPong)
        wrapped = last.time - std::abs(sinceFirst - std::floor(sinceFirst / (2 * length)) * (2 * length) - length);
    else
        wrapped = sinceFirst - std::floor(sinceFirst / length) * length + first.time;
    // Rounding may lead beyond the keys. NaN becomes the time of the first one.
    wrapped = wrapped >= first.time ? std::min(wrapped, last.time) : first.time;

    const Segment segment = FindSegment(cache, wrapped);
    const Key& left = m_Curve[segment.first];
    const Key& right = m_Curve[segment.second];
    if (wrapMode != kCurveRepeat)
        return SegmentValue(left, right, wrapped);
    if (IsWeightedSegment(left, right))
        return EvaluateSegment(wrapped, cache);
    FillCache(cache, segment, time - wrapped);
    return cache.Evaluate(time);
}

template <class T>
T AnimationCurveTpl<T>::HoldKey(const Key& key, int32_t index, float from, float to, float time, EvalCache& cache) const
{
    cache.index = index;
    cache.time = std::isfinite(from) ? from : kInfinity; // no other time can be measured from an infinite one
    cache.timeEnd = to;
    cache.coefficients[0] = cache.coefficients[1] = cache.coefficients[2] = MakeSplat<T>(0);
    cache.coefficients[3] = key.value;
    return key.value;
}

template <class T>
T AnimationCurveTpl<T>::EvaluateSegment(float time, EvalCache& cache) const
{
    const Segment segment = FindSegment(cache, time);
    const Key& left = m_Curve[segment.first];
    const Key& right = m_Curve[segment.second];
    if (IsWeightedSegment(left, right))
    {
        // No polynomial of the time: only the place is worth keeping.
        cache.index = segment.first;
        cache.time = kInfinity;
        return SegmentValue(left, right, time);
    }
    FillCache(cache, segment, 0);
    return cache.Evaluate(time);
}

template <class T>
auto AnimationCurveTpl<T>::FindSegment(const EvalCache& cache, float time) const -> Segment
{
    const int32_t count = int32_t(m_Curve.size());
    const auto segment = [count](int32_t left) { return Segment(left, std::min(left + 1, count - 1)); };

    // Mostly it is the same segment as last time, or one nearby.
    const int32_t hint = cache.index;
    if (hint >= 0 && hint < count)
    {
        if (time > m_Curve[hint].time)
        {
            for (int32_t i = hint + 1; i <= hint + 3 && i < count; ++i)
                if (m_Curve[i].time > time)
                    return segment(i - 1);
        }
        else
        {
            for (int32_t i = hint; i >= hint - 2 && i >= 0; --i)
                if (time >= m_Curve[i].time)
                    return segment(i);
        }
    }
    const Key* next =
        std::upper_bound(m_Curve.begin(), m_Curve.end(), time, [](float t, const Key& key) { return t < key.time; });
    return segment(std::max(int32_t(next - m_Curve.begin()) - 1, 0));
}

template <class T>
void AnimationCurveTpl<T>::FillCache(EvalCache& cache, Segment segment, float timeOffset) const
{
    const Key& left = m_Curve[segment.first];
    const Key& right = m_Curve[segment.second];
    cache.index = segment.first;
    cache.time = left.time + timeOffset;
    cache.timeEnd = right.time + timeOffset;

    const float dx = std::max(right.time - left.time, 0.0001F);
    const float inverse = 1 / dx;
    for (int i = 0; i < kComponentCount<T>; ++i)
    {
        const float leftValue = GetComponent(left.value, i);
        const float dy = GetComponent(right.value, i) - leftValue;
        const float d1 = GetComponent(left.outSlope, i) * dx;
        const float d2 = GetComponent(right.inSlope, i) * dx;
        float coefficients[4] = {(d1 + d2 - 2 * dy) * inverse * inverse * inverse,
                                 (3 * dy - 2 * d1 - d2) * inverse * inverse, GetComponent(left.outSlope, i), leftValue};
        const CurveStep step = GetCurveStep(left, right, i);
        if (step != kNoStep)
        {
            coefficients[0] = coefficients[1] = coefficients[2] = 0;
            coefficients[3] = step == kHoldLeft ? leftValue : GetComponent(right.value, i);
        }
        for (int k = 0; k < 4; ++k)
            GetComponent(cache.coefficients[k], i) = coefficients[k];
    }
}

// --- Keys ---

template <class T>
std::pair<float, float> AnimationCurveTpl<T>::TimeRange() const
{
    return m_Curve.empty() ? std::pair(kInfinity, -kInfinity) : std::pair(m_Curve[0].time, m_Curve.back().time);
}

template <class T>
bool AnimationCurveTpl<T>::IsValid() const
{
    return !m_Curve.empty() && std::isfinite(m_Curve[0].time) && std::isfinite(m_Curve.back().time);
}

template <class T>
size_t AnimationCurveTpl<T>::LowerBound(float time) const
{
    const Key* key =
        std::lower_bound(m_Curve.begin(), m_Curve.end(), time, [](const Key& k, float t) { return k.time < t; });
    return key - m_Curve.begin();
}

template <class T>
int32_t AnimationCurveTpl<T>::AddKey(const Key& key)
{
    InvalidateCache();
    const size_t index = LowerBound(key.time);
    if (index < m_Curve.size() && m_Curve[index].time == key.time)
        return -1;
    m_Curve.insert(m_Curve.begin() + index, key);
    return int32_t(index);
}

template <class T>
int32_t AnimationCurveTpl<T>::AddKeyWithTangents(float time, const T& value)
{
    const int32_t index = AddKey(Key(time, value));
    if (index == -1)
        return -1;
    for (int32_t i = std::max(index - 1, 0); i <= index + 1 && i < int32_t(m_Curve.size()); ++i)
        SmoothTangents(i);
    return index;
}

template <class T>
int32_t AnimationCurveTpl<T>::MoveKey(int32_t index, const Key& key)
{
    const float oldTime = m_Curve[index].time;
    m_Curve.erase(m_Curve.begin() + index);
    Key moved = key;
    const auto [first, last] = TimeRange();
    if (key.time >= first && key.time <= last)
        for (const Key& other : m_Curve)
            if (std::abs(other.time - key.time) < 0.00001F)
                moved.time = oldTime;

    InvalidateCache();
    const size_t place = LowerBound(moved.time);
    m_Curve.insert(m_Curve.begin() + place, moved);
    return int32_t(place);
}

template <class T>
void AnimationCurveTpl<T>::RemoveKeys(size_t first, size_t last)
{
    m_Curve.erase(m_Curve.begin() + first, m_Curve.begin() + last);
    InvalidateCache();
}

template <class T>
void AnimationCurveTpl<T>::StripInvalidKeys()
{
    erase_if(m_Curve, [](const Key& key) { return !std::isfinite(key.time) || !IsFinite(key.value); });
    InvalidateCache();
}

template <class T>
void AnimationCurveTpl<T>::AssignKeys(const Key* first, const Key* last)
{
    m_Curve.assign(first, last);
    StripInvalidKeys();
    std::stable_sort(m_Curve.begin(), m_Curve.end(), [](const Key& a, const Key& b) { return a.time < b.time; });
}

template <class T>
void AnimationCurveTpl<T>::ScaleTime(float factor)
{
    for (Key& key : m_Curve)
    {
        key.time *= factor;
        key.inSlope = key.inSlope * (1 / factor);
        key.outSlope = key.outSlope * (1 / factor);
    }
    InvalidateCache();
}

// --- Tangents ---

/// The slopes lead from the key before to the one after; either may be the key itself.
template <class T>
void AnimationCurveTpl<T>::SetSlopes(int32_t index, int32_t before, int32_t after, float bias)
{
    Key& key = m_Curve[index];
    T slope;
    if (before == index)
        slope = GetSlope(key, m_Curve[after]);
    else if (after == index)
        slope = GetSlope(m_Curve[before], key);
    else
        slope =
            GetSlope(key, m_Curve[after]) * ((1 - bias) * 0.5F) + GetSlope(m_Curve[before], key) * ((1 + bias) * 0.5F);
    key.inSlope = key.outSlope = slope;
    InvalidateCache();
}

template <class T>
void AnimationCurveTpl<T>::SmoothTangents(int32_t index, float bias)
{
    const int32_t last = int32_t(m_Curve.size()) - 1;
    if (last < 1)
        return;
    SetSlopes(index, std::max(index - 1, 0), std::min(index + 1, last), bias);
    if (index != 0)
        m_Curve[index].inWeight = MakeSplat<T>(kDefaultWeight);
    if (index != last)
        m_Curve[index].outWeight = MakeSplat<T>(kDefaultWeight);
}

template <class T>
void AnimationCurveTpl<T>::SmoothLoopTangents(int32_t index, float bias)
{
    const int32_t last = int32_t(m_Curve.size()) - 1;
    if (last < 1)
        return;
    const int32_t before = index == 0 ? last - 1 : index - 1;
    const int32_t after = index == last ? 1 : index + 1;
    Key& key = m_Curve[index];
    key.inSlope = key.outSlope =
        GetSlope(key, m_Curve[after]) * ((1 - bias) * 0.5F) + GetSlope(m_Curve[before], key) * ((1 + bias) * 0.5F);
    InvalidateCache();
}

template <class T>
void AnimationCurveTpl<T>::AddLoopClosingKey(float time)
{
    if (!IsValid())
        return;
    AddKey(Key(time, m_Curve[0].value, m_Curve[0].outSlope));
    if (m_Curve.size() < 2)
        return;
    SmoothLoopTangents(0);
    SmoothLoopTangents(int32_t(m_Curve.size()) - 1);
}

// --- Splitting ---

template <class T>
int32_t AnimationCurveTpl<T>::FindSegmentWithHint(int32_t hint, float time) const
{
    const int32_t count = int32_t(m_Curve.size());
    for (int32_t i = hint; i >= 0 && i <= hint + 2 && i + 1 < count; ++i)
        if (time > m_Curve[i].time && time <= m_Curve[i + 1].time)
            return i;
    return std::max(std::min(int32_t(LowerBound(time)) - 1, count - 2), 0);
}

template <class T>
int32_t AnimationCurveTpl<T>::InsertKeyKeepingShape(float time, EvalCache* cache)
{
    constexpr float kSameTime = 0.000002F;
    if (m_Curve.size() == 1)
        return std::abs(time - m_Curve[0].time) <= kSameTime ? -1 : AddKey(Key(time, m_Curve[0].value));

    const int32_t index = FindSegmentWithHint(cache ? cache->index : -1, time);
    Key& left = m_Curve[index];
    Key& right = m_Curve[index + 1];
    if (cache)
    {
        cache->index = index;
        cache->time = kInfinity;
    }
    if (std::abs(time - left.time) <= kSameTime || std::abs(time - right.time) <= kSameTime)
        return -1;
    return AddKey(IsWeightedSegment(left, right) ? SplitWeightedSegment(left, right, time)
                                                 : SplitHermiteSegment(left, right, time));
}

template <class T>
bool AnimationCurveTpl<T>::ExtractRange(AnimationCurveTpl& result, float start, float end) const
{
    constexpr float kSameTime = 0.001F;
    if (!IsValid())
        return false;
    const auto [first, last] = TimeRange();
    start = std::clamp(start, first, last);
    end = std::clamp(end, first, last);
    if (!(end - start > kSameTime))
        return false;

    const auto findNearest = [this](float time)
    {
        const size_t next = LowerBound(time);
        if (next == m_Curve.size())
            return next - 1;
        return next > 0 && time - m_Curve[next - 1].time <= m_Curve[next].time - time ? next - 1 : next;
    };
    // One key more on either side when the range begins or ends between two.
    const size_t startKey = findNearest(start);
    const size_t endKey = findNearest(end);
    const bool takesBefore = startKey > 0 && m_Curve[startKey].time - start > kSameTime;
    const bool takesAfter = endKey + 1 < m_Curve.size() && end - m_Curve[endKey].time > kSameTime;
    result.AssignKeys(m_Curve.begin() + startKey - takesBefore, m_Curve.begin() + endKey + 1 + takesAfter);

    const auto split = [&result](size_t left, float time)
    {
        Key& leftKey = result.m_Curve[left];
        Key& rightKey = result.m_Curve[left + 1];
        return IsWeightedSegment(leftKey, rightKey) ? SplitWeightedSegment(leftKey, rightKey, time)
                                                    : SplitHermiteSegment(leftKey, rightKey, time);
    };
    if (result.m_Curve.size() >= 2 && std::abs(start - m_Curve[startKey].time) > kSameTime)
        result.m_Curve[0] = split(0, start);
    if (result.m_Curve.size() >= 2 && std::abs(end - m_Curve[endKey].time) > kSameTime)
        result.m_Curve.back() = split(result.m_Curve.size() - 2, end);

    for (Key& key : result.m_Curve)
        key.time -= start;
    result.InvalidateCache();
    return result.IsValid();
}

// --- Wrap modes ---

namespace
{
int32_t FromScriptWrapMode(int32_t mode)
{
    constexpr int32_t kModes[] = {kCurveRepeatUncached, kCurveClamp, kCurveRepeat, kCurveClamp, kCurvePingPong};
    return uint32_t(mode) < 5 ? kModes[mode] : int32_t(kCurveClamp);
}

int32_t ToScriptWrapMode(int32_t mode)
{
    constexpr int32_t kModes[] = {4, 2, 8, 0};
    return uint32_t(mode) < 4 ? kModes[mode] : 8;
}
} // namespace

template <class T>
void AnimationCurveTpl<T>::SetInfinities(int32_t pre, int32_t post)
{
    m_PreInfinity = pre;
    m_PostInfinity = post;
    InvalidateCache();
}

template <class T>
void AnimationCurveTpl<T>::SetPreWrapMode(int32_t scriptMode)
{
    SetInfinities(FromScriptWrapMode(scriptMode), m_PostInfinity);
}

template <class T>
void AnimationCurveTpl<T>::SetPostWrapMode(int32_t scriptMode)
{
    SetInfinities(m_PreInfinity, FromScriptWrapMode(scriptMode));
}

template <class T>
int32_t AnimationCurveTpl<T>::GetPreWrapMode() const
{
    return ToScriptWrapMode(m_PreInfinity);
}

template <class T>
int32_t AnimationCurveTpl<T>::GetPostWrapMode() const
{
    return ToScriptWrapMode(m_PostInfinity);
}

template class AnimationCurveTpl<float>;
template class AnimationCurveTpl<Vector3f>;
template class AnimationCurveTpl<Quaternionf>;
