/*
 * Checks that clips built from curves play back what the curves say, and that several clips can
 * share one set of bindings. The fixture makes random curves, evaluates a finished clip at a time,
 * and finds a curve's numbers by walking the bindings. The first test drives MuscleClipBuilder
 * directly, the second goes through AnimationClip, and the third compares the index maps of a
 * ClipBindingSet with the places in each clip. All random values come from one engine, so adding
 * or moving a pick changes those after it.
 */
#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Modules/Animation/ClipBuilding/MuscleClipBuilder.h"
#include "Modules/Animation/ClipEvaluation/ClipEvaluation.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/TextAsset.h"
#include "Tests/Support/AnimationSystem.h"

#include <any>
#include <deque>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{
struct ClipBuildingTest : testing::Test, AnimationSystem
{
    float Pick(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }

    template <class T>
    T PickValue()
    {
        // Fills the value number by number, so quaternions picked here are not of unit length.
        T value;
        for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
            reinterpret_cast<float*>(&value)[i] = Pick(-1, 1);
        return value;
    }
    template <class T>
    AnimationCurveTpl<T> PickCurve(int keyCount)
    {
        AnimationCurveTpl<T> curve;
        // Keys are spread evenly over 0 to 1. With 31 keys they lie 1/30 apart, one to a frame at
        // 30 frames a second; a single key lies at 0, as the divisor is kept at 1 or more.
        for (int i = 0; i < keyCount; ++i)
            curve.AddKeyWithTangents(float(i) / float(std::max(keyCount - 1, 1)), PickValue<T>());
        return curve;
    }

    static std::vector<float> Evaluate(const ClipMuscleConstant& constant, float time)
    {
        // Each call starts with fresh memory and so seeks from the start of the stream; nothing
        // carries over from one time to the next.
        HeapRuntimeAllocator allocator(kMemAnimation);
        const Clip& data = *constant.m_Clip;
        std::vector<float> values(data.GetCurveCount());
        ClipMemory* memory = CreateClipMemory(data, allocator);
        EvaluateClip(data, *memory, time, values.data());
        DestroyClipMemory(memory, allocator);
        return values;
    }

    /// Finds the place of a curve's values.
    static uint32_t FindCurve(const AnimationClipBindingConstant& bindings, uint32_t path, uint32_t attribute)
    {
        // Adds up the numbers of all bindings before the wanted one, which works because Build
        // lists bindings in the order of the values. A position, a rotation and a float start at
        // 0, 3 and 7.
        uint32_t curve = 0;
        for (const GenericBinding& binding : bindings.genericBindings)
        {
            if (binding.path == path && binding.attribute == attribute)
                return curve;
            curve += binding.typeID != 4 ? 1 : binding.attribute == kTransformRotation ? 4 : 3;
        }
        // This records a failure but does not stop the test, so the caller goes on with place 0.
        ADD_FAILURE() << "no such curve";
        return 0;
    }

    static constexpr size_t kBlockSize = 1 << 18;
    std::unique_ptr<char[]> block = std::make_unique<char[]>(kBlockSize);
    std::mt19937 random{11};
};
} // namespace

TEST_F(ClipBuildingTest, PlayersSeeWhatTheCurvesSay)
{
    for (const bool highQuality : {true, false})
    {
        SCOPED_TRACE(highQuality);
        // Each pass starts again at the beginning of the same block, so nothing built in one pass
        // may be used in the next.
        BlockLinearAllocator allocator(block.get(), kBlockSize);
        MuscleClipBuilder builder({0, 1}, 30, highQuality);
        std::vector<std::function<void(const AnimationClipBindingConstant&, const std::vector<float>&, float)>> checks;
        // The builder keeps pointers to the curves and the checks keep references. A deque leaves
        // its elements in place when it grows at the end, where a vector would move them.
        std::deque<std::any> curves;
        const auto add = [&]<class T>(AnimationCurveTpl<T> source, const GenericBinding& binding)
        {
            const auto& curve = curves.emplace_back(std::move(source));
            const auto& kept = std::any_cast<const AnimationCurveTpl<T>&>(curve);
            builder.AddCurve(kept, binding);
            // The check runs after this lambda has returned, so it takes the binding by value; the
            // curve may be held by reference because the deque owns it.
            checks.push_back(
                [&kept, binding](const AnimationClipBindingConstant& bindings, const std::vector<float>& values,
                                 float time)
                {
                    const T expected = kept.Evaluate(time);
                    const uint32_t first = FindCurve(bindings, binding.path, binding.attribute);
                    for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
                        ASSERT_NEAR(values[first + i], reinterpret_cast<const float*>(&expected)[i], 1e-4F);
                });
        };
        // One key never changes, few stay keys, and one at each frame may be sampled.
        for (const int keyCount : {1, 4, 31})
        {
            // At 30 frames, a Vector3f curve costs 30 * 12 = 360 bytes as samples. Four keys cost
            // 4 * 60 = 240 and stay keys, while 31 cost 1860 and are sampled. The path holds the
            // key count, so that FindCurve can tell the curves apart.
            const core::string path = core::Format("bone%d", keyCount);
            add(PickCurve<Vector3f>(keyCount), CreateTransformBinding(path, kTransformPosition));
            add(PickCurve<Quaternionf>(keyCount), CreateTransformBinding(path, kTransformRotation));
            add(PickCurve<float>(keyCount), GenericBinding{.path = HashName(path), .attribute = 7, .typeID = 1});
        }
        AnimationClipBindingConstant bindings;
        const ClipMuscleConstant& constant = *builder.Build(bindings, allocator);
        ASSERT_TRUE(IsValidClip(constant));
        // A position, a rotation and a float make 3 + 4 + 1 = 8 numbers for each key count. With
        // high quality, the 8 of the curves with 31 keys move from the dense store to the stream.
        EXPECT_EQ(constant.m_Clip->m_ConstantClip.data.size(), 8u);
        EXPECT_EQ(constant.m_Clip->m_DenseClip.m_CurveCount, highQuality ? 0u : 8u);
        // Only times on frames are compared. Between them, sampled curves are blended linearly and
        // may stray from the cubic by more than the tolerance.
        for (int frame = 0; frame <= 30; ++frame)
            for (const auto& check : checks)
                check(bindings, Evaluate(constant, float(frame) / 30), float(frame) / 30);
    }
}

TEST_F(ClipBuildingTest, ClipsMadeAtRunTimeCanBePlayed)
{
    auto& clip = *CreateEngineObject<AnimationClip>();
    const NativeTypeRecord& animator = *TypeRegistry::GetOrCreateUnregisteredType(95);
    auto* first = CreateEngineObject<TextAsset>();
    auto* second = CreateEngineObject<TextAsset>();
    clip.AddPPtrCurve({{0, first}, {0.5F, second}}, "", &GameObject::GetClassType(), "picture", {});
    clip.AddFloatCurve(PickCurve<float>(3), "", &animator, "MotionT.z", {});
    clip.AddFloatCurve(PickCurve<float>(3), "", &animator, "Jaw Close", {});
    clip.AddFloatCurve(PickCurve<float>(3), "lost", nullptr, "lost", {}); // an error in the log
    clip.GenerateMuscleClip();
    ASSERT_TRUE(clip.HasValidMuscleClip());
    EXPECT_TRUE(clip.HasMotionCurves() && clip.HasMotionFloatCurves() && clip.IsHumanMotion());
    EXPECT_FALSE(clip.HasGenericRootTransform() || clip.HasRootCurves());
    // Four curves were added, but the one that logs an error gets no binding.
    EXPECT_EQ(clip.GetBindingConstant().genericBindings.size(), 3u);
    EXPECT_EQ(clip.GetMuscleClip()->m_IndexArray[2], 0);
    // The keys lie at 0 and 0.5, so each time falls inside the stretch of one object; a blend of
    // the two places would show up as a wrong object.
    for (const auto& [time, expected] : {std::pair(0.25F, first), {0.75F, second}})
    {
        const uint32_t curve = FindCurve(clip.GetBindingConstant(), 0, HashName("picture"));
        // The evaluated number is a place in pptrCurveMapping, not the object itself.
        const uint32_t place = uint32_t(Evaluate(*clip.GetMuscleClip(), time)[curve]);
        EXPECT_EQ(clip.GetBindingConstant().pptrCurveMapping[place].GetInstanceID(), expected->GetInstanceID());
    }

    // Without curves, a muscle clip is still made, but it must not count as valid.
    clip.ClearCurves();
    clip.GenerateMuscleClip();
    EXPECT_TRUE(clip.GetMuscleClip() && !clip.HasValidMuscleClip() && clip.IsEmpty());
}

TEST_F(ClipBuildingTest, SetsHaveEachPropertyOnce)
{
    // A single key with zero slope makes a curve that the builder stores as one value.
    const auto makeConstant = [](const Vector3f& value)
    {
        AnimationCurveVec3 curve;
        curve.AddKey({0, value, Vector3f::kZero});
        return curve;
    };
    std::vector<AnimationClip*> clips;
    for (int i = 0; i < 4; ++i)
        clips.push_back(CreateEngineObject<AnimationClip>());
    const Vector3f still(1, 2, 3);
    for (int i = 0; i < 3; ++i)
    {
        // "still" has the same value in all clips, "sometimes" moves in one clip only, and
        // "different" stands still in each clip but at 0, 1 and 2 times the value. Only the first
        // can do without animation.
        clips[i]->AddPositionCurve(makeConstant(still), "still");
        clips[i]->AddPositionCurve(i == 1 ? PickCurve<Vector3f>(3) : makeConstant(still), "sometimes");
        clips[i]->AddPositionCurve(makeConstant(still * float(i)), "different");
        // One clip turns the arm with a quaternion, the others with Euler angles, yet the set must
        // hold a single rotation for it.
        if (i == 0)
            clips[i]->AddRotationCurve(PickCurve<Quaternionf>(3), "arm");
        else
            clips[i]->AddEulerCurve(PickCurve<Vector3f>(3), "arm");
        clips[i]->AddFloatCurve(PickCurve<float>(2 + i), "arm", &GameObject::GetClassType(), i ? "b" : "a", {});
        clips[i]->GenerateMuscleClip();
    }
    // The set gets five clips: three with curves, one that has none, and a null.
    clips.push_back(nullptr);

    const std::unique_ptr<ClipBindingSet> set =
        BuildClipBindingSet(std::span<AnimationClip* const>(clips.data(), clips.size()));
    // The four are the arm's rotation and the three positions. The one that never changes comes
    // after the three animated ones, at place 3, and its value is kept in the set.
    ASSERT_EQ(set->transforms.size(), 4u);
    EXPECT_EQ(set->animatedTransformCount, 3u);
    EXPECT_EQ(set->transforms[3].path, HashName("still"));
    EXPECT_EQ(set->constantTransformValues, dynamic_array<float>({1, 2, 3}));
    EXPECT_EQ(set->floats.size(), 2u);
    EXPECT_EQ(set->values->m_ValueArray.size(), 6u);

    for (int i = 0; i < 3; ++i)
    {
        const ClipCurveIndexMap& map = set->clips[i].curves;
        // The arm is the only rotation, so it has slot 0 in both lists; a clip fills the one that
        // fits its kind of curve and has -1 in the other.
        EXPECT_EQ(map.quaternions[0],
                  i == 0 ? int16_t(FindCurve(clips[i]->GetBindingConstant(), HashName("arm"), kTransformRotation))
                         : -1);
        EXPECT_EQ(map.eulers[0],
                  i == 0 ? -1 : int16_t(FindCurve(clips[i]->GetBindingConstant(), HashName("arm"), kTransformEuler)));
        const uint32_t positionCount = 3;
        // The map counts positions alone, so its index moves on only at transforms that are
        // positions and skips the arm's rotation.
        for (uint32_t j = 0, position = 0; j < set->transforms.size(); ++j)
        {
            if (set->transforms[j].attribute != kTransformPosition)
                continue;
            EXPECT_EQ(map.positions[position++],
                      int16_t(FindCurve(clips[i]->GetBindingConstant(), set->transforms[j].path, kTransformPosition)));
        }
        EXPECT_EQ(map.positions.size(), positionCount);
        // Clip 0 drives only "a", the other two only "b"; the property that a clip lacks must be
        // negative.
        for (size_t j = 0; j < 2; ++j)
            EXPECT_EQ(map.floats[j] >= 0, set->floats[j].attribute == HashName(i ? "b" : "a"));
    }
    EXPECT_TRUE(set->clips[3].curves.positions.empty() && set->clips[4].curves.positions.empty());
}
