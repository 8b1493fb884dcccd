/*
 * Builds vector and quaternion curves from curves of single numbers, bakes weighted segments into
 * plain keys, and evens out quaternion signs. Joining components first gives both curves the same
 * key times, after which keys can be copied by index. Baking samples the source curve into a
 * separate list and hands that to the result at the end. The functions that edit keys in place
 * also have to refresh what depends on them, caches or tangents.
 */
#include "Runtime/Math/CompositeCurves.h"

#include "Runtime/Math/CurveSegment.h"

#include <cmath>

namespace
{
/// A curve that begins later than another one stands still before that; the same at the end.
template <class T, class Other>
void FlattenEnds(AnimationCurveTpl<T>& curve, const AnimationCurveTpl<Other>& other)
{
    // Both curves need at least one key. This has to run before keys are inserted, because
    // afterwards the first and last keys may be new ones and the wrong slopes would be cleared.
    const auto [first, last] = curve.TimeRange();
    const auto [otherFirst, otherLast] = other.TimeRange();
    if (first > otherFirst)
        curve.GetKeyForChange(0).inSlope = MakeSplat<T>(0);
    if (otherLast > last)
        curve.GetKeyForChange(curve.GetKeyCount() - 1).outSlope = MakeSplat<T>(0);
}

template <class T, class Other>
void InsertKeysOf(AnimationCurveTpl<T>& curve, const AnimationCurveTpl<Other>& other)
{
    typename AnimationCurveTpl<T>::EvalCache cache;
    for (const auto& key : other.GetKeys())
        curve.InsertKeyKeepingShape(key.time, &cache);
}

/// Gives the key a weight of its own, unless it has one.
template <class T>
void EnableWeight(KeyframeTpl<T>& key, WeightedMode mode, T KeyframeTpl<T>::*weight)
{
    if (key.weightedMode & mode)
        return;
    // The flag covers all components of the key, so each of them gets the default weight, which is
    // what GetSegment assumes for a side without the flag. Setting the flag alone would bring
    // leftover weights of the other components into play.
    key.*weight = MakeSplat<T>(kDefaultWeight);
    key.weightedMode |= mode;
}
} // namespace

template <class T>
void SetComponentCurve(const AnimationCurve& source, int component, AnimationCurveTpl<T>& target, const T& defaultValue)
{
    // Infinity modes belong to the whole curve, so component 0 decides them. The cast turns
    // negative modes into huge numbers, so that one comparison sends both -1 and 4 to clamp.
    if (component == 0)
    {
        const auto known = [](int32_t mode) { return uint32_t(mode) < 4 ? mode : int32_t(kCurveClamp); };
        target.SetInfinities(known(source.GetPreInfinity()), known(source.GetPostInfinity()));
    }

    // The first component with keys lays down the key times, and the other components hold the
    // default value there. If a source has no keys the target stays empty, and the next component
    // comes this way too.
    if (target.GetKeyCount() == 0)
    {
        for (const Keyframe& key : source.GetKeys())
        {
            KeyframeTpl<T> added(key.time, defaultValue);
            GetComponent(added.value, component) = key.value;
            GetComponent(added.inSlope, component) = key.inSlope;
            GetComponent(added.outSlope, component) = key.outSlope;
            GetComponent(added.inWeight, component) = key.inWeight;
            GetComponent(added.outWeight, component) = key.outWeight;
            added.weightedMode = key.weightedMode;
            target.AddKey(added);
        }
        target.SetRotationOrder(source.GetRotationOrder());
        return;
    }

    if (source.GetKeyCount() != 0)
    {
        FlattenEnds(target, source);
        InsertKeysOf(target, source);
    }
    // Such a source becomes a constant: the value of its one key, or else 0. The target keeps its
    // keys, and this component gets flat slopes in all of them.
    if (source.GetKeyCount() < 2 || !source.IsValid())
    {
        const float constant = source.GetKeyCount() == 1 ? source.GetKey(0).value : 0;
        for (size_t i = 0; i < target.GetKeyCount(); ++i)
        {
            KeyframeTpl<T>& key = target.GetKeyForChange(i);
            GetComponent(key.value, component) = constant;
            GetComponent(key.inSlope, component) = GetComponent(key.outSlope, component) = 0;
        }
        target.InvalidateCache();
        return;
    }

    // The source is const, so a copy receives the target's times. With target keys at 0 and 2 and
    // source keys at 1 and 3, both curves now have 0, 1, 2 and 3, and equal indices mean equal
    // times.
    AnimationCurve matching = source;
    FlattenEnds(matching, target);
    InsertKeysOf(matching, target);
    // Times that nearly coincide are one key in both.
    for (size_t i = 0; i < std::min(target.GetKeyCount(), matching.GetKeyCount()); ++i)
    {
        const Keyframe& from = matching.GetKey(i);
        KeyframeTpl<T>& to = target.GetKeyForChange(i);
        GetComponent(to.value, component) = from.value;
        GetComponent(to.inSlope, component) = from.inSlope;
        GetComponent(to.outSlope, component) = from.outSlope;
        // This must come before the weights are stored below, since it overwrites the weight of
        // every component.
        if (from.weightedMode & kInWeighted)
            EnableWeight(to, kInWeighted, &KeyframeTpl<T>::inWeight);
        if (from.weightedMode & kOutWeighted)
            EnableWeight(to, kOutWeighted, &KeyframeTpl<T>::outWeight);
        // Another component may have made this side of the key weighted already. The default
        // weight then keeps this component's shape as it was without weights.
        GetComponent(to.inWeight, component) = from.weightedMode & kInWeighted ? from.inWeight : kDefaultWeight;
        GetComponent(to.outWeight, component) = from.weightedMode & kOutWeighted ? from.outWeight : kDefaultWeight;
    }
    // The keys were changed in place, so what was cached from them no longer holds.
    target.InvalidateCache();
}

template <class T>
bool HasWeightedKeys(const AnimationCurveTpl<T>& curve)
{
    if (curve.GetKeyCount() < 2)
        return false;
    // A flag counts even on an outer side, such as the in side of the first key, which no segment
    // uses.
    for (const KeyframeTpl<T>& key : curve.GetKeys())
        if (key.weightedMode != kNotWeighted)
            return true;
    return false;
}

template <class T>
bool BakeWeightedKeys(const AnimationCurveTpl<T>& curve, AnimationCurveTpl<T>& result, float frameRate)
{
    using Key = KeyframeTpl<T>;
    const dynamic_array<Key>& keys = curve.GetKeys();
    // Stays empty until the first weighted segment turns up, which is also how the end of the
    // function knows whether there was one.
    dynamic_array<Key> baked;
    typename AnimationCurveTpl<T>::EvalCache cache;
    for (size_t j = 0; j + 1 < keys.size(); ++j)
    {
        const Key& left = keys[j];
        const Key& right = keys[j + 1];
        if (!IsWeightedSegment(left, right))
        {
            if (!baked.empty())
                baked.push_back(right);
            continue;
        }
        if (baked.empty())
        {
            // Copies the keys before this segment as they are. The left key is rebuilt without
            // weights and keeps its in slope; append fills in its out slope.
            baked.assign(keys.begin(), keys.begin() + j);
            Key first(left.time, left.value);
            first.inSlope = left.inSlope;
            baked.push_back(first);
        }

        // Joins a key to the last one by a straight line, or by the segment's step.
        const auto append = [&](Key key)
        {
            Key& last = baked.back();
            for (int i = 0; i < kComponentCount<T>; ++i)
            {
                float slope = (GetComponent(last.value, i) - GetComponent(key.value, i)) / (last.time - key.time);
                const CurveStep step = GetCurveStep(left, right, i);
                // Decided for each component, so one can step while the others follow lines. A
                // slope of plus infinity holds the left value, minus infinity the right one.
                if (step != kNoStep)
                    slope = step == kHoldLeft ? __builtin_inff() : -__builtin_inff();
                GetComponent(last.outSlope, i) = GetComponent(key.inSlope, i) = slope;
            }
            baked.push_back(key);
        };
        constexpr float kMostFrames = 1 << 20; // only damaged curves have more between two keys: they go straight
        // Samples lie on whole frames strictly between the keys, at least half a frame from
        // either. At 30 frames a second, a segment from 0 to 1 has firstFrame 1 and frameCount 29,
        // so frames 1 to 29 are sampled and the end key follows at frame 30.
        const float firstFrame = std::floor(left.time * frameRate + 0.5F) + 1;
        const float frameCount = std::floor(right.time * frameRate + 0.5F) - firstFrame;
        for (int frame = 0; frameCount < kMostFrames && float(frame) < frameCount; ++frame)
        {
            const float time = (firstFrame + float(frame)) / frameRate;
            append(Key(time, curve.Evaluate(time, &cache)));
        }
        Key end(right.time, right.value);
        // Kept for an unweighted segment that may follow; a weighted one replaces it when it
        // appends its first key.
        end.outSlope = right.outSlope;
        append(end);
    }
    if (baked.empty())
        return false;
    result.AssignKeys(baked.begin(), baked.end());
    return true;
}

void MakeQuaternionSignsContinuous(AnimationCurveQuat& curve)
{
    if (!curve.IsValid())
        return;
    const size_t count = curve.GetKeyCount();
    // Starting from the last key lets the first one be compared with it as in a loop. After that,
    // each key is compared with its neighbour's sign as already corrected: q, -q, q becomes q, q,
    // q.
    Quaternionf previous = curve.GetKey(count - 1).value;
    for (size_t i = 0; i < count; ++i)
    {
        Quaternionf& value = curve.GetKeyForChange(i).value;
        if (Dot(value, previous) < 0)
            value = -value;
        previous = value;
    }
    // A separate pass, because tangents depend on neighbouring values and all signs must be
    // settled first.
    for (size_t i = 0; i < count; ++i)
        curve.SmoothTangents(int32_t(i));
}

void FixLastQuaternionSign(AnimationCurveQuat& curve)
{
    const size_t count = curve.GetKeyCount();
    if (count < 2)
        return;
    Quaternionf& last = curve.GetKeyForChange(count - 1).value;
    // Flips the last key alone and leaves the others untouched, so the smoothing below is limited
    // to that key.
    if (Dot(curve.GetKey(count - 2).value, last) < 0)
        last = -last;
    curve.SmoothLoopTangents(int32_t(count) - 1);
}

// The templates are defined in this source file, so other files can link only against the types
// instantiated here. A new type needs a line of its own.
#define INSTANTIATE(T)                                                                                                 \
    template bool HasWeightedKeys(const AnimationCurveTpl<T>&);                                                        \
    template bool BakeWeightedKeys(const AnimationCurveTpl<T>&, AnimationCurveTpl<T>&, float);
INSTANTIATE(float)
INSTANTIATE(Vector3f)
INSTANTIATE(Quaternionf)
template void SetComponentCurve(const AnimationCurve&, int, AnimationCurveVec3&, const Vector3f&);
template void SetComponentCurve(const AnimationCurve&, int, AnimationCurveQuat&, const Quaternionf&);
