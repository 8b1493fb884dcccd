#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/CompositeCurves.h"
#include "Runtime/Math/CurveSegment.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

namespace
{
constexpr float kInfinity = __builtin_inff();

/// Some keys have weights, and some make steps.
template <class T = float>
AnimationCurveTpl<T> MakeRandomCurve(std::mt19937& random, int keyCount, bool isWeighted = true)
{
    std::uniform_real_distribution<float> number(-3, 3), weight(0.1F, 0.9F), gap(0.1F, 1.5F);
    AnimationCurveTpl<T> curve;
    float time = number(random);
    for (int i = 0; i < keyCount; ++i)
    {
        KeyframeTpl<T> key(time += gap(random), T());
        for (int c = 0; c < kComponentCount<T>; ++c)
        {
            GetComponent(key.value, c) = number(random);
            GetComponent(key.inSlope, c) = number(random);
            GetComponent(key.outSlope, c) = random() % 9 ? number(random) : kInfinity;
            GetComponent(key.inWeight, c) = weight(random);
            GetComponent(key.outWeight, c) = weight(random);
        }
        key.weightedMode = isWeighted ? random() % 4 : 0;
        curve.AddKey(key);
    }
    return curve;
}

template <class T>
float Distance(const T& a, const T& b)
{
    float most = 0;
    for (int i = 0; i < kComponentCount<T>; ++i)
        most = std::max(most, std::abs(GetComponent(a, i) - GetComponent(b, i)));
    return most;
}

/// What the curve is, without a cache or a search.
template <class T>
T EvaluateSlowly(const AnimationCurveTpl<T>& curve, double time)
{
    const auto& keys = curve.GetKeys();
    const auto [first, last] = curve.TimeRange();
    const double length = double(last) - first;
    if (time < first || time >= last)
    {
        const int32_t mode = time < first ? curve.GetPreInfinity() : curve.GetPostInfinity();
        if (mode == kCurveClamp)
            return time < first ? keys[0].value : keys.back().value;
        const double periods = (time - first) / length;
        double part = periods - std::floor(periods);
        if (mode == kCurvePingPong && int64_t(std::floor(periods)) % 2 != 0)
            part = 1 - part;
        time = first + part * length;
    }
    size_t i = 0;
    while (i + 2 < keys.size() && keys[i + 1].time <= time)
        ++i;
    return SegmentValue(keys[i], keys[i + 1], float(time));
}

template <class T>
void ExpectSameCurve(const AnimationCurveTpl<T>& a, const AnimationCurveTpl<T>& b, float from, float to, float epsilon)
{
    for (int i = 1; i < 100; ++i)
    {
        const float time = from + (to - from) * i / 100;
        EXPECT_LE(Distance(a.EvaluateClamped(time), b.EvaluateClamped(time)), epsilon) << time;
    }
}
} // namespace

TEST(AnimationCurveTest, IsTheSameFromWhereverOneLooks)
{
    std::mt19937 random(5);
    for (int round = 0; round < 60; ++round)
    {
        AnimationCurve curve = MakeRandomCurve(random, 2 + random() % 8, round % 2);
        curve.SetInfinities(random() % 4, random() % 4);
        const auto [first, last] = curve.TimeRange();
        std::uniform_real_distribution<float> anywhere(first - 5, last + 5), nearby(-0.2F, 0.2F);
        float time = first;
        for (int i = 0; i < 200; ++i)
        {
            time = i % 10 ? time + nearby(random) : anywhere(random);
            // Where the curve jumps, or is steep, rounding of the time shows.
            const float value = curve.Evaluate(time);
            const float least = std::min(
                {EvaluateSlowly(curve, time - 1e-5), EvaluateSlowly(curve, time), EvaluateSlowly(curve, time + 1e-5)});
            const float most = std::max(
                {EvaluateSlowly(curve, time - 1e-5), EvaluateSlowly(curve, time), EvaluateSlowly(curve, time + 1e-5)});
            ASSERT_GE(value, least - 2e-3F) << round << " " << time;
            ASSERT_LE(value, most + 2e-3F) << round << " " << time;
        }
    }
}

TEST(AnimationCurveTest, ManyPlayOneCurve)
{
    std::mt19937 random(6);
    const auto play = [&]<class T>(AnimationCurveTpl<T> curve)
    {
        curve.SetInfinities(random() % 4, random() % 4);
        const auto [first, last] = curve.TimeRange();
        std::uniform_real_distribution<float> anywhere(first - 5, last + 5), step(-0.02F, 0.1F);
        int32_t key = 0;
        float time = first;
        for (int i = 0; i < 200; ++i)
        {
            time = i % 50 ? time + step(random) : anywhere(random);
            const Float4 value = curve.EvaluateFrom(key, time);
            T components;
            memcpy(&components, &value, sizeof(components));
            ASSERT_LE(Distance(components, curve.Evaluate(time)), 1e-4F) << time;
        }
    };
    for (int round = 0; round < 60; ++round)
    {
        play(MakeRandomCurve(random, 1 + random() % 8, round % 2));
        play(MakeRandomCurve<Vector3f>(random, 1 + random() % 8, round % 2));
        play(MakeRandomCurve<Quaternionf>(random, 1 + random() % 8, round % 2));
    }
}

TEST(AnimationCurveTest, HandlesOddCurvesAndTimes)
{
    AnimationCurve curve;
    EXPECT_EQ(curve.Evaluate(3), 0);
    curve.AddKey(Keyframe(1, 5));
    EXPECT_EQ(curve.Evaluate(-100), 5);
    EXPECT_EQ(curve.AddKey(Keyframe(1, 6)), -1);
    EXPECT_EQ(curve.AddKey(Keyframe(0, 2)), 0);
    for (const int32_t mode : {kCurvePingPong, kCurveRepeat, kCurveRepeatUncached, kCurveClamp})
    {
        curve.SetInfinities(mode, mode);
        EXPECT_EQ(curve.Evaluate(1), mode == kCurveRepeat || mode == kCurveRepeatUncached ? 2 : 5) << mode;
        curve.Evaluate(NAN); // must not read outside the keys
        curve.Evaluate(kInfinity);
    }
    // Rounding leads out of this one's keys.
    AnimationCurve narrow;
    narrow.AddKey(Keyframe(0.1F, 1));
    narrow.AddKey(Keyframe(0.1F + 0.540968537F, 1));
    narrow.SetInfinities(kCurveRepeat, kCurvePingPong);
    for (float time = -100; time < 100; time += 0.0131F)
        ASSERT_EQ(narrow.Evaluate(time), 1);

    curve.StripInvalidKeys();
    EXPECT_EQ(curve.GetKeyCount(), 2u);
    curve.AddKey(Keyframe(kInfinity, 0));
    EXPECT_EQ(curve.Evaluate(0.5F), 0);
    curve.StripInvalidKeys();
    EXPECT_EQ(curve.GetKeyCount(), 2u);

    for (const auto& [script, back] : {std::pair(0, 0), {1, 8}, {2, 2}, {4, 4}, {8, 8}, {-1, 8}})
    {
        curve.SetPostWrapMode(script);
        EXPECT_EQ(curve.GetPostWrapMode(), back);
    }
}

TEST(AnimationCurveTest, KeysAndRangesLeaveTheShapeAsItIs)
{
    std::mt19937 random(9);
    for (int round = 0; round < 60; ++round)
    {
        const AnimationCurveVec3 curve = MakeRandomCurve<Vector3f>(random, 2 + random() % 6, round % 2);
        const auto [first, last] = curve.TimeRange();
        std::uniform_real_distribution<float> inside(first + 0.01F, last - 0.01F);

        AnimationCurveVec3 split = curve;
        AnimationCurveVec3::EvalCache cache;
        for (int i = 0; i < 5; ++i)
            split.InsertKeyKeepingShape(inside(random), &cache);
        EXPECT_GT(split.GetKeyCount(), curve.GetKeyCount());
        ExpectSameCurve(curve, split, first, last, 0.02F);

        const auto [start, end] = std::minmax({inside(random), inside(random)});
        AnimationCurveVec3 range;
        if (!curve.ExtractRange(range, start, end))
            continue;
        EXPECT_NEAR(range.TimeRange().second, end - start, 0.0011F);
        for (int i = 1; i < 50; ++i)
        {
            const float time = (end - start) * i / 50;
            EXPECT_LE(Distance(range.EvaluateClamped(time), curve.EvaluateClamped(start + time)), 0.02F);
        }
    }

    AnimationCurve curve, range;
    for (int i = 0; i < 4; ++i)
        curve.AddKeyWithTangents(i, i * i);
    EXPECT_EQ(curve.InsertKeyKeepingShape(1.000001F), -1);
    EXPECT_FALSE(curve.ExtractRange(range, 1, 1.0005F));
    EXPECT_FALSE(curve.ExtractRange(range, 2, 1));
    EXPECT_TRUE(curve.ExtractRange(range, 1.5F, 2.5F));
    ASSERT_EQ(range.GetKeyCount(), 3u);
    EXPECT_EQ(range.GetKey(1).time, 0.5F);
    EXPECT_EQ(range.GetKey(1).value, 4);

    // A level segment behind one that arrives steeply.
    AnimationCurve level;
    level.AddKey(Keyframe(0, 0));
    level.AddKey(Keyframe(1, 3));
    level.AddKey(Keyframe(2, 3));
    level.GetKeyForChange(1).inSlope = 9;
    level.GetKeyForChange(1).weightedMode = kBothWeighted;
    level.InsertKeyKeepingShape(1.5F);
    EXPECT_EQ(level.Evaluate(1.3F), 3);
}

TEST(AnimationCurveTest, WeightsLeadToTheRightTime)
{
    std::mt19937 random(8);
    std::uniform_real_distribution<float> part(0, 1);
    for (int i = 0; i < 20000; ++i)
    {
        // Every other curve is nearly quadratic, where the cubic solution is at its worst.
        const float a1 = part(random);
        const float a2 = i % 2 ? part(random) : std::clamp(a1 + (0.999F + 0.004F * part(random)) / 3, 0.0F, 1.0F);
        const float u = part(random);
        const double s = SolveBezierParameter(u, a1, a2);
        const double time = 3 * s * (1 - s) * (1 - s) * a1 + 3 * s * s * (1 - s) * a2 + s * s * s;
        EXPECT_NEAR(time, u, 0.001) << u << ' ' << a1 << ' ' << a2;
    }
}

TEST(AnimationCurveTest, InfiniteTimesLeaveNoTrace)
{
    AnimationCurve curve;
    curve.AddKey(Keyframe(0, 5));
    curve.AddKey(Keyframe(1, 6));
    for (const float time : {-INFINITY, INFINITY, -NAN})
    {
        SCOPED_TRACE(time);
        curve.Evaluate(time);
        curve.EvaluateClamped(time);
        EXPECT_EQ(curve.Evaluate(-3), 5);
        EXPECT_EQ(curve.EvaluateClamped(-3), 5);
        EXPECT_EQ(curve.Evaluate(3), 6);
    }
}

TEST(AnimationCurveTest, EditsKeys)
{
    AnimationCurve curve;
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(curve.AddKeyWithTangents(i, i * i), i);
    EXPECT_EQ(curve.AddKeyWithTangents(2, 7), -1);
    EXPECT_EQ(curve.GetKey(0).outSlope, 1);
    EXPECT_EQ(curve.GetKey(1).inSlope, 2);
    curve.SmoothTangents(1, 1);
    EXPECT_EQ(curve.GetKey(1).inSlope, 1);

    const struct
    {
        float to;
        int32_t index;
        float time;
    } moves[] = {{1.000001F, 2, 2}, {0, 2, 2}, {0.5F, 1, 0.5F}, {5, 3, 5}};
    for (const auto& [to, index, time] : moves)
    {
        AnimationCurve moved = curve;
        EXPECT_EQ(moved.MoveKey(2, Keyframe(to, 9)), index);
        EXPECT_EQ(moved.GetKey(index).time, time);
        EXPECT_EQ(moved.GetKey(index).value, 9);
    }

    curve.AddLoopClosingKey(4);
    EXPECT_EQ(curve.GetKey(4).value, 0);
    // The slopes from key 3 and to key 1, whose time isn't moved on by the loop's length.
    EXPECT_NEAR(curve.GetKey(4).inSlope, (-9 - 1 / 3.0F) / 2, 1e-5);

    curve.ScaleTime(2);
    EXPECT_EQ(curve.GetKey(1).time, 2);
    EXPECT_EQ(curve.GetKey(1).inSlope, 0.5F);

    AnimationCurveQuat turns;
    for (int i = 0; i < 3; ++i)
        turns.AddKey(KeyframeTpl<Quaternionf>(i, i == 1 ? -Quaternionf::kIdentity : Quaternionf::kIdentity));
    MakeQuaternionSignsContinuous(turns);
    EXPECT_EQ(turns.Evaluate(0.5F), Quaternionf::kIdentity);
}

TEST(AnimationCurveTest, JoinsComponentsAndBakesWeights)
{
    std::mt19937 random(11);
    for (int round = 0; round < 30; ++round)
    {
        AnimationCurve parts[3];
        AnimationCurveVec3 joined;
        for (int i = 0; i < 3; ++i)
        {
            parts[i] = MakeRandomCurve(random, round % 5 == 0 && i == 1 ? 1 : 3 + random() % 3, round % 2);
            SetComponentCurve(parts[i], i, joined, Vector3f::kZero);
        }
        for (int i = 0; i < 3; ++i)
        {
            const auto [first, last] = parts[i].TimeRange();
            for (int step = 1; step < 50; ++step)
            {
                const float time = first + (last - first) * step / 50;
                EXPECT_NEAR(joined.EvaluateClamped(time)[i], parts[i].EvaluateClamped(time), 0.02F)
                    << round << " " << i;
            }
        }
    }

    // Times that only rounding makes differ are the same.
    AnimationCurve still, rising;
    still.AddKey(Keyframe(0.3F, 7));
    for (int i = 0; i < 3; ++i)
        rising.AddKey(Keyframe(0.3000001F + i, i));
    AnimationCurveVec3 joined;
    SetComponentCurve(still, 0, joined, Vector3f::kZero);
    SetComponentCurve(rising, 1, joined, Vector3f::kZero);
    EXPECT_EQ(joined.Evaluate(5).y, 2);

    AnimationCurve curve, baked;
    curve.AddKey(Keyframe(0, 0, 1));
    curve.AddKey(Keyframe(1, 1, 0));
    EXPECT_FALSE(BakeWeightedKeys(curve, baked, 30));
    curve.GetKeyForChange(0).weightedMode = kOutWeighted;
    curve.GetKeyForChange(0).outWeight = 0.8F;
    EXPECT_TRUE(BakeWeightedKeys(curve, baked, 30));
    EXPECT_EQ(baked.GetKeyCount(), 31u);
    EXPECT_FALSE(HasWeightedKeys(baked));
    ExpectSameCurve(curve, baked, 0, 1, 0.01F);
    EXPECT_TRUE(BakeWeightedKeys(curve, baked, 1e9F)); // from a damaged file
    EXPECT_EQ(baked.GetKeyCount(), 2u);
}
