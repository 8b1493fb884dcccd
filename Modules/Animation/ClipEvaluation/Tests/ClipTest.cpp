/*
 * Checks the evaluation of clips from single curves up to whole poses, on small clips built in
 * memory. The fixture packs segments into the streamed format and gives curves their human meaning
 * through the index array. Play samples such a clip at two times and passes both sets of values to
 * EvaluateClipRootMotion, just as a player would. Start and stop values aren't made with the clip,
 * so tests that move or loop compute them first, and again after changing settings.
 */
#include "Modules/Animation/ClipEvaluation/ClipEvaluation.h"
#include "Modules/Animation/ClipEvaluation/ClipHumanPose.h"
#include "Modules/Animation/ClipEvaluation/ClipPreparation.h"
#include "Modules/Animation/ClipEvaluation/ClipTime.h"
#include "Modules/Animation/ClipEvaluation/ClipTransform.h"
#include "Runtime/Math/QuaternionMath.h"

#include <bit>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <numbers>
#include <random>
#include <vector>

namespace
{
struct Segment
{
    // The coefficients go from the cube down to the constant, and their time counts from the
    // segment's start.
    float start;
    float coefficients[4];
};

struct ClipTest : testing::Test
{
    /// Each streamed curve as a list of segments, in the order of their starts.
    Clip& MakeClip(const std::vector<std::vector<Segment>>& streamed, const std::vector<float>& constants = {},
                   bool hasLastFrame = true)
    {
        // The map sorts the frames by time and gathers keys that start together into one frame,
        // whichever curves they belong to.
        std::map<float, std::vector<uint32_t>> frames;
        for (uint32_t curve = 0; curve < streamed.size(); ++curve)
            for (const Segment& segment : streamed[curve])
            {
                std::vector<uint32_t>& keys = frames[segment.start];
                keys.push_back(curve);
                for (const float coefficient : segment.coefficients)
                    keys.push_back(std::bit_cast<uint32_t>(coefficient));
            }
        // An empty frame at infinity ends the stream. Clips can also do without it, and one test
        // alternates between the two.
        if (hasLastFrame)
            frames[__builtin_inff()];
        std::vector<uint32_t> words;
        for (const auto& [time, keys] : frames)
        {
            // A frame is its time, its number of keys, and five words for each key: the curve and
            // four coefficients. Two keys at time 0 thus take 2 + 10 words.
            words.push_back(std::bit_cast<uint32_t>(time));
            words.push_back(uint32_t(keys.size() / 5));
            words.insert(words.end(), keys.begin(), keys.end());
        }
        auto& clip = *allocator.New<Clip>();
        clip.m_StreamedClip.curveCount = uint32_t(streamed.size());
        clip.m_StreamedClip.data.Assign(words.data(), uint32_t(words.size()), allocator);
        clip.m_ConstantClip.data.Assign(constants.data(), uint32_t(constants.size()), allocator);
        return clip;
    }

    /// A curve that rises by `slope` each second.
    static std::vector<Segment> MakeLine(float slope, float start = 0) { return {{0, {0, 0, slope, start}}}; }

    /// Seven curves that begin at `curve`: the place, and a turn about the vertical in half tangents.
    ClipMuscleConstant& MakeMovingClip(int32_t curve, const std::vector<std::vector<Segment>>& curves)
    {
        ClipMuscleConstant& constant = *CreateClipMuscleConstant(&MakeClip(curves), allocator);
        // Fewer than seven curves will do, as a missing one reads as 0 and a missing w as 1. A
        // lone y value of 1 therefore becomes (0, 1, 0, 1), which normalizes to a quarter turn.
        for (size_t i = 0; i < curves.size(); ++i)
            constant.m_IndexArray[curve + i] = int32_t(i);
        constant.m_KeepOriginalPositionY = false;
        EXPECT_TRUE(IsValidClip(constant));
        return constant;
    }

    struct Step
    {
        MotionOutput motion;
        RootMotionResult root;
    };
    static Step Play(const ClipMuscleConstant& constant, float from, float to, bool loop, bool humanoid = false)
    {
        ClipMuscleInput input;
        input.previousTime = from;
        input.time = to;
        std::vector<float> previous = Sample(constant, from, loop), current = Sample(constant, to, loop);
        Step step;
        EvaluateClipRootMotion(
            constant, input,
            {.previousValues = previous.data(), .currentValues = current.data(), .isHuman = humanoid, .loops = loop},
            step.motion, step.root);
        return step;
    }
    static std::vector<float> Sample(const ClipMuscleConstant& constant, float time, bool loop)
    {
        // Every call makes its own memory, so samples don't depend on the order in which they are
        // taken. The memory goes back to the heap it came from.
        HeapRuntimeAllocator heap(kMemAnimation);
        std::vector<float> values(constant.m_Clip->GetCurveCount());
        ClipMemory* memory = CreateClipMemory(*constant.m_Clip, heap);
        EvaluateClip(*constant.m_Clip, *memory,
                     ComputeClipTime(loop, time, constant.m_StartTime, constant.m_StopTime, 0, 1, -1).time,
                     values.data());
        DestroyClipMemory(memory, heap);
        return values;
    }

    // The block must be declared before the allocator, which takes its address on construction.
    // What tests allocate here lives until the fixture ends.
    std::unique_ptr<char[]> block = std::make_unique<char[]>(1 << 20);
    BlockLinearAllocator allocator{block.get(), 1 << 20};
    // A fixed seed repeats the same sequence in each run, so a failure can be reproduced.
    std::mt19937 random{3};
};
} // namespace

TEST_F(ClipTest, FindsEachCurvesSegmentAtAnyTime)
{
    const auto pick = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
    for (int run = 0; run < 20; ++run)
    {
        std::vector<std::vector<Segment>> curves(1 + random() % 20);
        for (std::vector<Segment>& curve : curves)
            for (float time = pick(-0.5F, 0); time < 3; time += float(1 + random() % 8) / 8)
                curve.push_back({time, {pick(-1, 1), pick(-1, 1), pick(-1, 1), pick(-1, 1)}});
        const Clip& clip = MakeClip(curves, {7, 8}, run % 2);
        // One memory serves all 200 times, so that whatever it remembers from one time is tested
        // against the next.
        ClipMemory& memory = *CreateClipMemory(clip, allocator);
        std::vector<float> values(curves.size() + 2);
        float time = 0;
        for (int i = 0; i < 200; ++i)
        {
            // Three times out of four the time creeps forward as in normal play, and otherwise it
            // jumps, maybe backwards. Now and then it is NaN.
            time = i % 50 == 7 ? __builtin_nanf("") : random() % 4 ? time + pick(0, 0.2F) : pick(0.5F, 4);
            EvaluateClip(clip, memory, time, values.data());
            if (time != time)
            {
                // NaN plus a step would stay NaN. The values at NaN aren't checked, but those
                // after it are, so the memory has to recover.
                time = 0.5F;
                continue;
            }
            for (size_t curve = 0; curve < curves.size(); ++curve)
            {
                // This plain search for the last segment that has begun is slow but needs no
                // memory, which makes it independent of the code under test.
                const Segment* segment = nullptr;
                for (const Segment& other : curves[curve])
                    segment = other.start <= time ? &other : segment;
                const auto& [a, b, c, d] = segment->coefficients;
                const float t = time - segment->start;
                ASSERT_NEAR(values[curve], ((a * t + b) * t + c) * t + d, 1e-4F);
            }
            // Constant curves come after the streamed ones, so the last value is the second
            // constant.
            ASSERT_EQ(values.back(), 8);
        }
    }

    // Whole numbers are stored as the bits of floats, which must stay.
    const std::vector<int32_t> numbers = {-1, 0, 3, 300, 0x7F800001};
    // As floats, -1 and 0x7F800001 are NaNs, and 3 and 300 are denormal. Even adding 0 to such a
    // value, or multiplying it by 1, may change its bits.
    std::vector<std::vector<Segment>> stairs(1);
    for (size_t i = 0; i < numbers.size(); ++i)
        stairs[0].push_back({float(i), {0, 0, 0, std::bit_cast<float>(numbers[i])}});
    const Clip& clip = MakeClip(stairs);
    ClipMemory& memory = *CreateClipMemory(clip, allocator);
    for (size_t i = 0; i < numbers.size(); ++i)
    {
        float value;
        EvaluateClip(clip, memory, float(i) + 0.5F, &value);
        // Comparing the bits is needed because a NaN doesn't equal itself.
        EXPECT_EQ(std::bit_cast<int32_t>(value), numbers[i]);
    }
}

TEST_F(ClipTest, InterpolatesDenseCurves)
{
    Clip& clip = *allocator.New<Clip>();
    // Samples lie frame by frame, so the first curve is 0, 1, 4 and the second 10, 20, 50. At two
    // frames a second from time 1, the frames are at 1, 1.5 and 2.
    const float samples[] = {0, 10, 1, 20, 4, 50};
    clip.m_DenseClip = {.m_FrameCount = 3, .m_CurveCount = 2, .m_SampleRate = 2, .m_BeginTime = 1};
    clip.m_DenseClip.m_SampleArray.Assign(samples, 6, allocator);
    ClipMemory& memory = *CreateClipMemory(clip, allocator);
    // Time 1.75 is halfway between the last two frames: (1 + 4) / 2 = 2.5. Far outside, the
    // nearest frame counts, but half a frame before the start the first line is carried on to
    // -0.5.
    for (const auto& [time, expected] : {std::pair(1.0F, 0.0F),
                                         {1.25F, 0.5F},
                                         {1.75F, 2.5F},
                                         {2.0F, 4.0F},
                                         {9e30F, 4.0F},
                                         {0.75F, -0.5F},
                                         {-7.0F, 0.0F}})
    {
        float values[2];
        EvaluateClip(clip, memory, time, values);
        EXPECT_EQ(values[0], expected) << time;
    }
}

TEST_F(ClipTest, CountsTheTimesThrough)
{
    // The clip lasts 2 s, and a time of 2.25 is a quarter of the third time through: 0.5 s, 0.25,
    // cycle 2. Times below 0 count down from cycle -1. At 15 frames a second, 0.51 is 1.02 s or
    // frame 15.3, which is cut to frame 15 at 1 s.
    const struct
    {
        bool loop;
        double time;
        float speed, frameRate;
        ClipTime expected;
    } cases[] = {{true, 2.25F, 1, -1, {0.5F, 0.25F, 2}},
                 {true, -0.25F, 1, -1, {1.5F, 0.75F, -1}},
                 {true, 4e6 + 0.25, 1, -1, {0.5F, 0.25F, 4e6F}},
                 {true, 2.25F, -1, -1, {1.5F, 0.75F, -2}},
                 {false, 1.7F, 1, -1, {2, 1, 0}},
                 {true, 0.51F, 1, 15, {15.0F / 15, 0.5F, 0}}};
    for (const auto& c : cases)
    {
        SCOPED_TRACE(&c - cases);
        const ClipTime time = ComputeClipTime(c.loop, c.time, 0, 2, 0, c.speed, c.frameRate);
        EXPECT_NEAR(time.time, c.expected.time, 1e-5F);
        EXPECT_NEAR(time.normalizedTime, c.expected.normalizedTime, 1e-5F);
        EXPECT_EQ(time.cycle, c.expected.cycle);
    }
}

TEST_F(ClipTest, MovesWhoPlaysIt)
{
    // Motion curves: 1 along z each time through.
    const ClipMuscleConstant& walk = MakeMovingClip(kMotionCurveStart, {MakeLine(0), MakeLine(0), MakeLine(1)});
    // Steps across the loop need to know where the clip starts and stops.
    ComputeClipStartStopValues(const_cast<ClipMuscleConstant&>(walk), false);
    EXPECT_NEAR(Play(walk, 0.9F, 1.1F, true).motion.deltaPosition[2], 0.2F, 1e-5F);
    // Going back across the loop counts -1 cycle: the curve's 0.9 becomes -0.1, which is 0.2
    // behind the 0.1 before it.
    EXPECT_NEAR(Play(walk, 1.1F, 0.9F, true).motion.deltaPosition[2], -0.2F, 1e-5F);
    // The step passes the end of the clip four times, yet 3.2 units in 3.2 seconds must still be a
    // speed of 1.
    EXPECT_NEAR(Play(walk, 0.9F, 4.1F, true).motion.GetVelocity()[2], 1, 1e-5F);
    EXPECT_EQ(Play(walk, 0.5F, 0.5F, false).motion.deltaTime, 0);

    // The body's curves: it bobs, leans and turns, and goes to the side.
    ClipMuscleConstant& dance =
        MakeMovingClip(kRootCurveStart, {MakeLine(2), MakeLine(0.5F, 1), MakeLine(0), MakeLine(0.2F), MakeLine(1)});
    // Start and stop values and the average speed have to be computed anew whenever a setting
    // changes, so each check goes through here.
    const auto prepare = [&]
    {
        ComputeClipStartStopValues(dance, true);
        ComputeClipAverageSpeed(dance, 20);
        return Play(dance, 0, 0.5F, true, true).motion;
    };
    MotionOutput motion = prepare();
    // Half a second at slopes of 2 and 0.5 gives 1 to the side and 0.25 up.
    EXPECT_NEAR(motion.deltaPosition[0], 1, 1e-5F);
    EXPECT_NEAR(motion.deltaPosition[1], 0.25F, 1e-5F);
    EXPECT_EQ(motion.deltaRotation[0], 0); // stays upright
    EXPECT_NEAR(motion.deltaRotation[1] / motion.deltaRotation[3], 0.5F, 0.01F);
    EXPECT_EQ(motion.planarWeight, 1);
    // The half tangent about y grows to 1 in one second, so the body turns by 2 * atan(1), a
    // quarter turn.
    EXPECT_NEAR(dance.m_AverageAngularSpeed, 2 * std::atan(1.0F), 0.02F);

    // The way over the ground and the turn now stay in the pose, while the height still moves the
    // object.
    dance.m_LoopBlendPositionXZ = dance.m_LoopBlendOrientation = true;
    motion = prepare();
    EXPECT_EQ(motion.deltaPosition[0], 0);
    EXPECT_NEAR(motion.deltaPosition[1], 0.25F, 1e-5F);
    EXPECT_EQ(motion.deltaRotation[1], 0);
    EXPECT_EQ(motion.planarWeight, 0);
    EXPECT_NEAR(dance.m_AverageSpeed[1], 0.5F, 1e-4F);

    dance.m_LoopBlendPositionXZ = false;
    dance.m_Mirror = true;
    // The input doesn't ask for a mirror, so the clip's own flag alone reverses the step along x.
    EXPECT_NEAR(prepare().deltaPosition[0], -1, 1e-5F);
}

TEST_F(ClipTest, LoopsMeetTheirStart)
{
    // Slopes from 0 to 0.08 make most curves end away from their start of 0.1, so the pose would
    // jump at the loop if nothing bent it.
    std::vector<std::vector<Segment>> curves;
    for (int i = 0; i < kHumanCurveCount - kRootCurveStart; ++i)
        curves.push_back(MakeLine(float(i % 5) * 0.02F, 0.1F));
    ClipMuscleConstant& constant = MakeMovingClip(kRootCurveStart, curves);
    constant.m_LoopBlend = true;
    ComputeClipStartStopValues(constant, true);

    const auto getPose = [&](float time)
    {
        ClipMuscleInput input;
        // With equal times the step is empty; only the place of the body matters here.
        input.time = input.previousTime = time;
        const std::vector<float> values = Sample(constant, time, true);
        MotionOutput motion;
        RootMotionResult root;
        EvaluateClipRootMotion(
            constant, input,
            {.previousValues = values.data(), .currentValues = values.data(), .isHuman = true, .loops = true}, motion,
            root);
        HumanPose pose;
        HumanPoseFromClip(constant, input, values.data(), root, pose, true);
        return pose;
    };
    // Time 1 would wrap round to the start and compare it with itself, so the last pose is taken
    // just before.
    const HumanPose first = getPose(0), last = getPose(0.99999F);
    for (int i = 0; i < kHumanMuscleCount; ++i)
        EXPECT_NEAR(first.m_DoFArray[i], last.m_DoFArray[i], 1e-4F);
    for (int i = 0; i < kHumanGoalCount; ++i)
        EXPECT_LT(Length3(first.m_GoalArray[i].m_X.t - last.m_GoalArray[i].m_X.t), 1e-3F);
    EXPECT_LT(Length3(first.m_RootX.t - last.m_RootX.t), 1e-3F);
}

TEST_F(ClipTest, BonesLeadObjectsThatAreNoHumans)
{
    // Curves: the position, then Euler angles that turn by 90 degrees about y.
    ClipMuscleConstant& constant = MakeMovingClip(
        kMuscleCurveStart, {MakeLine(3), MakeLine(0), MakeLine(0), MakeLine(0), MakeLine(90), MakeLine(0)});
    ComputeClipStartStopValues(constant, false);
    // The numbers are curves of the clip, and -1 stands for none. The rotation comes from the
    // three Euler curves that begin at 3, and nothing drives a quaternion or the scale.
    const ClipCurveIndexMap map = {.positions = {0},
                                   .quaternions = {-1},
                                   .eulers = {3},
                                   .rotationOrders = {kRotationOrderDefault},
                                   .scales = {-1}};
    const ValueTQS tqs = {0, 0, -1};
    const std::vector<float> previous = Sample(constant, 0, false), current = Sample(constant, 0.5F, false);
    const RootMotionReference reference =
        ComputeRootMotionReference(tqs, constant, previous.data(), current.data(), map);
    EXPECT_TRUE(reference.positionActive && reference.rotationActive);

    ClipMuscleInput input;
    input.time = 0.5F;
    MotionOutput motion;
    RootMotionResult root;
    // The clip has neither motion nor root curves, so the whole step must come from the reference.
    EvaluateClipRootMotion(
        constant, input, {.previousValues = previous.data(), .currentValues = current.data(), .reference = &reference},
        motion, root);
    EXPECT_NEAR(motion.deltaPosition[0], 1.5F, 1e-5F);
    // Half a second turns the bone by 45 degrees, which is 90 degrees or pi / 2 radians a second.
    EXPECT_NEAR(motion.GetAngularVelocity()[1], std::numbers::pi_v<float> / 2, 1e-4F);
}

TEST_F(ClipTest, DamagedClipsAreRefused)
{
    const auto makeConstant = [&]() -> ClipMuscleConstant& {
        return *CreateClipMuscleConstant(&MakeClip({MakeLine(1), MakeLine(2)}, {1}), allocator);
    };
    // The clip has to pass undamaged, or the refusals below would prove nothing about the faults.
    EXPECT_TRUE(IsValidClip(makeConstant()));
    // The clip has curves 0 to 2, so index 3 is just past the end. The other faults are a curve
    // count below what the keys name, a huge number of keys in the first frame, a dense clip
    // without its samples, far too many curves, and start and stop values for too few curves or
    // none.
    const std::vector<void (*)(ClipMuscleConstant&)> faults = {
        [](ClipMuscleConstant& c) { c.m_IndexArray[9] = 3; },
        [](ClipMuscleConstant& c) { c.m_Clip->m_StreamedClip.curveCount = 1; },
        [](ClipMuscleConstant& c) { c.m_Clip->m_StreamedClip.data[1] = 0x80000000; },
        [](ClipMuscleConstant& c) { c.m_Clip->m_DenseClip.m_FrameCount = c.m_Clip->m_DenseClip.m_CurveCount = 1; },
        [](ClipMuscleConstant& c) { c.m_Clip->m_DenseClip.m_CurveCount = 1000000000; },
        [](ClipMuscleConstant& c) { c.m_ValueArrayDelta.Set(c.m_ValueArrayDelta.data(), 2); },
        [](ClipMuscleConstant& c) { c.m_ValueArrayDelta.Set(nullptr, 0); }};
    for (const auto fault : faults)
    {
        // Each fault gets a fresh clip, so that none is refused because of an earlier one.
        ClipMuscleConstant& constant = makeConstant();
        fault(constant);
        EXPECT_FALSE(IsValidClip(constant));
    }
}
