#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Keyframe.h"
#include "Runtime/Math/QuaternionMath.h"

#include <utility>

/// How a curve goes on before its first and after its last key. Stored in files; scripts have numbers of their own.
enum CurveWrapMode : int32_t
{
    kCurvePingPong,
    kCurveRepeat,
    kCurveClamp,
    kCurveRepeatUncached ///< as is every greater number
};

/// A function of time through keys. T is float, Vector3f or Quaternionf: quaternions come out as they lie between the
/// keys, not normalised.
///
///     AnimationCurve fade;
///     fade.AddKeyWithTangents(0, 1);
///     fade.AddKeyWithTangents(2, 0);
///     volume = fade.Evaluate(time);
///
/// A curve remembers its last segment, which makes the next call there quick. Threads that evaluate one curve at the
/// same time therefore bring a cache each.
template <class T>
class AnimationCurveTpl
{
public:
    using Key = KeyframeTpl<T>;

    /// A segment as a polynomial, for times from `time` up to `timeEnd`.
    struct EvalCache
    {
        int32_t index = 0; ///< the segment's left key, where the next search begins. -1: no matter where
        float time = __builtin_inff();
        float timeEnd = 0.0F;
        T coefficients[4];

        bool Contains(float t) const { return t >= time && t < timeEnd; }
        T Evaluate(float t) const
        {
            const float dt = t - time;
            if constexpr (sizeof(T) == sizeof(Float4)) // in one register
            {
                const auto lanes = [this](int i)
                { return LoadFloat4(reinterpret_cast<const float*>(&coefficients[i])); };
                const Float4 value = ((lanes(0) * dt + lanes(1)) * dt + lanes(2)) * dt + lanes(3);
                T result;
                StoreFloat4(reinterpret_cast<float*>(&result), value);
                return result;
            }
            else
                return ((coefficients[0] * dt + coefficients[1]) * dt + coefficients[2]) * dt + coefficients[3];
        }
        void Invalidate()
        {
            index = 0;
            time = __builtin_inff();
        }
    };

    static const char* GetTypeString() { return "AnimationCurve"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(m_Curve, "m_Curve", kMetaHidden);
        transfer.Transfer(m_PreInfinity, "m_PreInfinity", kMetaHidden);
        transfer.Transfer(m_PostInfinity, "m_PostInfinity", kMetaHidden);
        transfer.Transfer(m_RotationOrder, "m_RotationOrder", kMetaHidden);
        if constexpr (TransferFunction::kIsReading)
            InvalidateCache();
    }

    /// Returns zero when there are no keys.
    T Evaluate(float time, EvalCache* cache = nullptr) const
    {
        if (m_Curve.size() == 1)
            return m_Curve[0].value;
        EvalCache& used = cache ? *cache : m_EvalCache;
        return used.Contains(time) ? used.Evaluate(time) : EvaluateUncached(time, used);
    }
    /// Treats both sides as kCurveClamp does.
    T EvaluateClamped(float time, EvalCache* cache = nullptr) const
    {
        EvalCache& used = cache ? *cache : m_ClampEvalCache;
        return used.Contains(time) ? used.Evaluate(time) : EvaluateClampedUncached(time, used);
    }

    /// Does the same as Evaluate, for a valid curve that many play at times of their own. Each only remembers the key
    /// where it was last, and needs no cache. The components are the first lanes; the others are 0.
    Float4 EvaluateFrom(int32_t& key, float time) const;

    // Keys are sorted by time, and no two have the same.

    const dynamic_array<Key>& GetKeys() const { return m_Curve; }
    size_t GetKeyCount() const { return m_Curve.size(); }
    const Key& GetKey(size_t index) const { return m_Curve[index]; }
    /// The key may be changed where it is. Call InvalidateCache afterwards.
    Key& GetKeyForChange(size_t index) { return m_Curve[index]; }
    /// The times of the first and the last key; infinity and its opposite without keys.
    std::pair<float, float> TimeRange() const;
    /// Whether it has keys, and their times are numbers.
    bool IsValid() const;

    /// Returns the new key's index, or -1 when there is a key at that time.
    int32_t AddKey(const Key& key);
    /// The same, and makes the curve smooth there.
    int32_t AddKeyWithTangents(float time, const T& value);
    /// Adds a key that does not change the curve. Returns -1 when there is one so near. There must be keys; the cache
    /// holds a hint for calls in a row.
    int32_t InsertKeyKeepingShape(float time, EvalCache* cache = nullptr);
    /// Replaces a key by one that may lie elsewhere, and returns its index there. A key that would come to lie on
    /// another one keeps its time.
    int32_t MoveKey(int32_t index, const Key& key);
    void RemoveKeys(size_t first, size_t last);
    /// Drops those whose time or value is no finite number.
    void StripInvalidKeys();
    /// Takes the keys in any order, and leaves out invalid ones.
    void AssignKeys(const Key* first, const Key* last);
    /// Stretches the curve.
    void ScaleTime(float factor);

    /// A bias of 1 follows the segment before the key, -1 the one after it.
    void SmoothTangents(int32_t index, float bias = 0.0F);
    /// Does the same in a loop, whose first and last key are one point.
    void SmoothLoopTangents(int32_t index, float bias = 0.0F);
    /// Makes a loop by a key that repeats the first one.
    void AddLoopClosingKey(float time);

    /// The curve from `start` to `end`, beginning at 0. Returns false when there is next to nothing. Leaves the wrap
    /// modes of the result to the caller.
    bool ExtractRange(AnimationCurveTpl& result, float start, float end) const;

    // The modes have the numbers of the script API.
    void SetPreWrapMode(int32_t scriptMode);
    void SetPostWrapMode(int32_t scriptMode);
    int32_t GetPreWrapMode() const;
    int32_t GetPostWrapMode() const;

    int32_t GetPreInfinity() const { return m_PreInfinity; }
    int32_t GetPostInfinity() const { return m_PostInfinity; }
    void SetInfinities(int32_t pre, int32_t post);
    /// Only stored, with curves of Euler angles: evaluation doesn't use it.
    int32_t GetRotationOrder() const { return m_RotationOrder; }
    void SetRotationOrder(int32_t order) { m_RotationOrder = order; }

    bool operator==(const AnimationCurveTpl& other) const
    {
        return m_Curve == other.m_Curve && m_PreInfinity == other.m_PreInfinity &&
               m_PostInfinity == other.m_PostInfinity && m_RotationOrder == other.m_RotationOrder;
    }

    /// Called by all that changes the curve.
    void InvalidateCache() const
    {
        m_EvalCache.Invalidate();
        m_ClampEvalCache.Invalidate();
    }

private:
    using Segment = std::pair<int32_t, int32_t>;

    T EvaluateUncached(float time, EvalCache& cache) const;
    T EvaluateClampedUncached(float time, EvalCache& cache) const;
    T EvaluateSegment(float time, EvalCache& cache) const;
    T EvaluateOutside(float time, int32_t wrapMode, EvalCache& cache) const;
    T HoldKey(const Key& key, int32_t index, float from, float to, float time, EvalCache& cache) const;
    Segment FindSegment(const EvalCache& cache, float time) const;
    int32_t FindSegmentWithHint(int32_t hint, float time) const;
    void FillCache(EvalCache& cache, Segment segment, float timeOffset) const;
    size_t LowerBound(float time) const;
    void SetSlopes(int32_t index, int32_t before, int32_t after, float bias);

    mutable EvalCache m_EvalCache;
    mutable EvalCache m_ClampEvalCache;
    dynamic_array<Key> m_Curve;
    int32_t m_PreInfinity = kCurveClamp;
    int32_t m_PostInfinity = kCurveClamp;
    int32_t m_RotationOrder = kRotationOrderDefault;
};

using AnimationCurve = AnimationCurveTpl<float>;
using AnimationCurveVec3 = AnimationCurveTpl<Vector3f>;
using AnimationCurveQuat = AnimationCurveTpl<Quaternionf>;

extern template class AnimationCurveTpl<float>;
extern template class AnimationCurveTpl<Vector3f>;
extern template class AnimationCurveTpl<Quaternionf>;
