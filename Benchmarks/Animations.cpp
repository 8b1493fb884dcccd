/*
 * Measures a crowd of animated characters in three ways: with animators fed by a playable graph,
 * with legacy animation components, and with Cal3D. The same functions supply the bone tree and
 * the key values to all three, so the clips agree. Each benchmark builds its clips and characters
 * first, blends both clips at half weight, and then times nothing but frames of 0.016 seconds.
 * Rates are in characters, not frames.
 */
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Legacy/Animation.h"
#include "Modules/Animation/Playables/AnimationMixerPlayable.h"
#include "Tests/Support/JobThreads.h"

#include <benchmark/benchmark.h>
#include <cal3d/cal3d.h>
#include <cal3d/corekeyframe.h>
#include <cal3d/coretrack.h>
#include <cmath>
#include <string>
#include <vector>

// A crowd: each character mixes two clips, whose curves have 31 keys for the position and the rotation of each bone.

static constexpr int kCharacterCount = 1000;
static constexpr int kBoneCount = 60;
// Keys at both ends, so 30 intervals.
static constexpr int kKeyCount = 31;
static constexpr float kLength = 1;

// The phase shifts the wave and so tells the two clips apart. Over the 30 intervals the angle
// grows by 6, a little less than a full turn of 6.28, so the end of a loop nearly meets its start.
static Vector3f GetBonePosition(int bone, int key, float phase)
{
    return {std::sin(float(key) * 0.2F + phase), float(bone) * 0.01F, std::cos(float(key) * 0.2F + phase)};
}
// Only the first angle changes with the key; the second is fixed for each bone.
static Quaternionf GetBoneRotation(int bone, int key, float phase)
{
    return EulerToQuaternion(Vector3f(std::sin(float(key) * 0.2F + phase), float(bone) * 0.1F, 0));
}

/// Bones branch: the path of the seventh is "0/2/6".
static int GetParentBone(int bone)
{
    // The tree is laid out as in a binary heap: bones 5 and 6 both give 2, and the root gives -1.
    // A parent always has a lower number than its children, so code that makes the bones in order
    // finds the parent already there.
    return (bone + 1) / 2 - 1;
}
// Recurses up to bone 0. The names have to match those that MakeDancer gives its objects, since
// curves find their bone by this path. It starts below the dancer itself, whose name is not part
// of it.
static std::string GetBonePath(int bone)
{
    const std::string name = std::to_string(bone);
    return bone == 0 ? name : GetBonePath(GetParentBone(bone)) + '/' + name;
}

// Builds one clip with a position and a rotation curve per bone. The phase also decides the name:
// 0 is "walk", anything else "wave".
static AnimationClip& MakeDance(float phase, bool isLegacy)
{
    auto& clip = *CreateEngineObject<AnimationClip>();
    clip.SetLegacy(isLegacy);
    clip.SetName(phase == 0 ? "walk" : "wave");
    for (int bone = 0; bone < kBoneCount; ++bone)
    {
        AnimationCurveVec3 positions;
        AnimationCurveQuat rotations;
        for (int key = 0; key < kKeyCount; ++key)
        {
            // Key 15 falls on 0.5 and key 30 exactly on the clip's length.
            const float time = float(key) / (kKeyCount - 1) * kLength;
            positions.AddKeyWithTangents(time, GetBonePosition(bone, key, phase));
            rotations.AddKeyWithTangents(time, GetBoneRotation(bone, key, phase));
        }
        const core::string path = GetBonePath(bone).c_str();
        clip.AddPositionCurve(positions, path);
        clip.AddRotationCurve(rotations, path);
    }
    clip.SetWrapMode(kWrapLoop);
    // Only clips for animators take this step, and only once all curves are in.
    if (!isLegacy)
        clip.GenerateMuscleClip();
    return clip;
}

// Makes an object with the bones as a hierarchy below it. The list of bones serves just to look up
// parents by number.
static GameObject& MakeDancer()
{
    GameObject& dancer = AnimatorSystem::MakeGameObject("dancer", Vector3f::kZero);
    std::vector<GameObject*> bones;
    for (int bone = 0; bone < kBoneCount; ++bone)
    {
        GameObject& parent = bone == 0 ? dancer : *bones[GetParentBone(bone)];
        bones.push_back(&AnimatorSystem::MakeChild(parent, std::to_string(bone).c_str()).GetGameObject());
    }
    return dancer;
}

static void Animations_Animators(benchmark::State& state)
{
    // The order of the bases matters: the job threads start before the animation system and
    // outlive it.
    struct System : JobThreads, AnimatorSystem
    {
    } system;
    AnimationClip &walk = MakeDance(0, false), &wave = MakeDance(1, false);
    PlayableGraph& graph = System::MakeGraph();
    for (int i = 0; i < kCharacterCount; ++i)
    {
        auto& mixer = graph.CreatePlayable<AnimationMixerPlayable>();
        // Makes the two inputs that are connected and weighted below.
        mixer.SetInputCount(2);
        for (int input = 0; input < 2; ++input)
        {
            AnimationClipPlayable& playable = System::MakePlayable(graph, input ? wave : walk);
            // Spreads the crowd over the clip: character 0 starts at 0, character 999 at 0.999, so
            // they don't all sample the same moment.
            playable.SetTime(i * 0.001);
            Playable::Connect(&playable, &mixer, 0, input);
            mixer.SetInputWeight(input, 0.5F);
        }
        auto& output = graph.CreateOutput<AnimationPlayableOutput>();
        output.SetTarget(&System::Add<Animator>(MakeDancer()));
        output.SetSourcePlayable(&mixer, 0);
    }
    GetTimeManager().SetCaptureDeltaTime(0.016F);
    // One frame ahead of the loop, to keep what only the first frame does out of the result.
    System::RunFrame();
    for (auto _ : state)
        System::RunFrame();
    state.SetItemsProcessed(state.iterations() * kCharacterCount);
}
// Counts the processor time of the whole process, as work on the job threads would otherwise not
// show.
BENCHMARK(Animations_Animators)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

static void Animations_Legacy(benchmark::State& state)
{
    struct System : JobThreads, AnimationSystem
    {
    } system;
    AnimationClip &walk = MakeDance(0, true), &wave = MakeDance(1, true);
    std::vector<Animation*> dancers;
    for (int i = 0; i < kCharacterCount; ++i)
    {
        // The vector holds pointers, so the reference to the component stays good when the vector
        // grows.
        Animation& dancer = *dancers.emplace_back(&System::Add<Animation>(MakeDancer()));
        dancer.AddClip(walk, "walk");
        dancer.AddClip(wave, "wave");
        for (const char* name : {"walk", "wave"})
            dancer.Blend(name, 0.5F, 0);
    }
    // This kind of update takes the time since the start, not the step, so the sum is kept here.
    double now = 0;
    for (auto _ : state)
    {
        now += 0.016;
        for (Animation* dancer : dancers)
            dancer->UpdateAnimation(now);
    }
    state.SetItemsProcessed(state.iterations() * kCharacterCount);
}
BENCHMARK(Animations_Legacy)->UseRealTime()->Unit(benchmark::kMillisecond);

// Samples the same functions at the same times as MakeDance. Frames are handed to their track and
// tracks to the animation; nothing here deletes them.
static CalCoreAnimation* MakeCalDance(float phase)
{
    auto* dance = new CalCoreAnimation;
    dance->setDuration(kLength);
    for (int bone = 0; bone < kBoneCount; ++bone)
    {
        auto* track = new CalCoreTrack;
        track->setCoreBoneId(bone);
        for (int key = 0; key < kKeyCount; ++key)
        {
            const Vector3f position = GetBonePosition(bone, key, phase);
            const Quaternionf rotation = GetBoneRotation(bone, key, phase);
            auto* frame = new CalCoreKeyframe;
            frame->setTime(float(key) / (kKeyCount - 1) * kLength);
            frame->setTranslation(CalVector(position.x, position.y, position.z));
            frame->setRotation(CalQuaternion(rotation.x, rotation.y, rotation.z, rotation.w));
            track->addCoreKeyframe(frame);
        }
        dance->addCoreTrack(track);
    }
    return dance;
}

static void Animations_Cal3D(benchmark::State& state)
{
    CalCoreModel core("dancer");
    auto* skeleton = new CalCoreSkeleton;
    core.setCoreSkeleton(skeleton);
    for (int bone = 0; bone < kBoneCount; ++bone)
    {
        auto* coreBone = new CalCoreBone(std::to_string(bone));
        coreBone->setCoreSkeleton(skeleton);
        // For the root this is -1, which Cal3D takes as having no parent.
        coreBone->setParentId(GetParentBone(bone));
        if (bone != 0)
            skeleton->getCoreBone(GetParentBone(bone))->addChildId(bone);
        // Bones get their numbers in the order they are added, so this must follow the loop's
        // order for parents and tracks to refer to the right ones.
        skeleton->addCoreBone(coreBone);
    }
    // Works out the absolute transforms from the relative ones, and so needs the complete tree.
    skeleton->calculateState();
    const int dances[] = {core.addCoreAnimation(MakeCalDance(0)), core.addCoreAnimation(MakeCalDance(1))};
    // Declared after the core model, so the models that point to it are destroyed first.
    std::vector<std::unique_ptr<CalModel>> dancers;
    for (int i = 0; i < kCharacterCount; ++i)
    {
        dancers.push_back(std::make_unique<CalModel>(&core));
        for (const int dance : dances)
            dancers.back()->getMixer()->blendCycle(dance, 0.5F, 0);
    }
    for (auto _ : state)
        for (const auto& dancer : dancers)
        {
            // First the mixer moves the clips' times on, then it blends their poses into the
            // skeleton; the other way round, the skeleton would lag by a frame.
            dancer->getMixer()->updateAnimation(0.016F);
            dancer->getMixer()->updateSkeleton();
        }
    state.SetItemsProcessed(state.iterations() * kCharacterCount);
}
BENCHMARK(Animations_Cal3D)->UseRealTime()->Unit(benchmark::kMillisecond);
