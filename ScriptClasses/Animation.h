/*
 * Gives C++ code the animation classes of scripts, as thin wrappers: nearly every method passes
 * its object and arguments to the player, by the name of one of its functions, and the player does
 * the work and keeps the state. A clip holds curves and events, an Animation component takes clips
 * under names, and an AnimationState steers how one of them plays. To build a clip in code, make
 * it with a name, set it to legacy, add its curves, and only then give it to a component and play
 * it. The function names and the layout of the structures are a contract with the player.
 */
#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

#include <limits>

namespace QuarnEngine
{

struct AnimationState;

/// Describes the state that an Animator plays.
struct AnimatorStateInfo
{
    // AnimationEvent holds this structure by value, so its size and order matter there too: nine
    // fields of four bytes, 36 in all. That is also why "loop" is a whole number and not a bool.
    int32_t name;
    int32_t path;
    int32_t fullPath;
    float normalizedTime;
    float length;
    float speed;
    float speedMultiplier;
    int32_t tag;
    int32_t loop;
};

// Refers to its clip by number instead of by pointer. It comes last in AnimationEvent, where its
// two fields take eight bytes.
struct AnimatorClipInfo
{
    int32_t clipInstanceID;
    float weight;
};

/// A moment of a clip at which scripts beside the player hear from it, by a method of that name. It takes nothing, one
/// of the values, or the event.
struct AnimationEvent : System::Object
{
    // Leaves both strings null, unlike the constructor below, which sets an empty parameter.
    // Whoever starts from here has to fill in the function's name.
    AnimationEvent() {}
    AnimationEvent(float time, std::string_view function)
        : time(time), functionName(System::String::New(function)), stringParameter(System::String::New(""))
    {
    }

    // The player knows where these fields lie.
    float time = 0;
    System::String* functionName = nullptr;
    System::String* stringParameter = nullptr;
    Object* objectReferenceParameter = nullptr;
    float floatParameter = 0;
    int32_t intParameter = 0;
    int32_t messageOptions = 0;
    int32_t source = 0; ///< 1: an AnimationState, 2: an Animator
    AnimationState* animationState = nullptr;
    AnimatorStateInfo animatorStateInfo = {};
    AnimatorClipInfo animatorClipInfo = {};
};

struct Motion : Object
{
    Motion() {}

    float GetAverageDuration() { return CallEngine<"QuarnEngine.Motion::get_averageDuration", float>(this); }
    // Structures like Vector3 and Bounds go through functions whose names end in "_Injected";
    // plain numbers do not.
    Vector3 GetAverageSpeed() { return CallEngine<"QuarnEngine.Motion::get_averageSpeed_Injected", Vector3>(this); }
    bool IsLooping() { return CallEngine<"QuarnEngine.Motion::get_isLooping", bool>(this); }
    bool IsHumanMotion() { return CallEngine<"QuarnEngine.Motion::get_isHumanMotion", bool>(this); }
};

/// Curves over time for a game object and all below it, with events. Scripts may only change the curves of legacy
/// clips, which Animation components play.
struct AnimationClip final : Motion
{
    // Creates nothing in the player. Only the constructor with a name makes a new clip there.
    AnimationClip() {}
    explicit AnimationClip(std::string_view name)
    {
        // Has to come first, as SetName works on the player's object, which does not exist before.
        CallEngine<"QuarnEngine.AnimationClip::Internal_CreateAnimationClip">(this);
        SetName(name);
    }

    float GetLength() { return CallEngine<"QuarnEngine.AnimationClip::get_length", float>(this); }
    float GetFrameRate() { return CallEngine<"QuarnEngine.AnimationClip::get_frameRate", float>(this); }
    void SetFrameRate(float rate) { CallEngine<"QuarnEngine.AnimationClip::set_frameRate">(this, rate); }
    // Comes before SetCurve for a clip made by a script, since only legacy clips take curves from
    // scripts.
    void SetLegacy(bool legacy) { CallEngine<"QuarnEngine.AnimationClip::set_legacy">(this, legacy); }
    WrapMode GetWrapMode() { return CallEngine<"QuarnEngine.AnimationClip::get_wrapMode", WrapMode>(this); }
    void SetWrapMode(WrapMode mode) { CallEngine<"QuarnEngine.AnimationClip::set_wrapMode">(this, mode); }
    Bounds GetLocalBounds() { return CallEngine<"QuarnEngine.AnimationClip::get_localBounds_Injected", Bounds>(this); }
    void SetLocalBounds(const Bounds& bounds)
    {
        CallEngine<"QuarnEngine.AnimationClip::set_localBounds_Injected">(this, bounds);
    }
    bool IsEmpty() { return CallEngine<"QuarnEngine.AnimationClip::get_empty", bool>(this); }

    /// Sets the curve of a property of T, like "m_LocalPosition.x" or "m_Color.r". The path leads to a child; null
    /// removes the curve.
    template <class T>
    void SetCurve(std::string_view path, std::string_view property, AnimationCurve* curve)
    {
        // T serves only to name the component's type. SetCurve<Transform>("Door",
        // "m_LocalPosition.x", curve) moves the child "Door" along x.
        CallEngine<"QuarnEngine.AnimationClip::SetCurve">(this, path, Type::Of<T>(), property, curve);
    }
    void ClearCurves() { CallEngine<"QuarnEngine.AnimationClip::ClearCurves">(this); }
    // Meant for when all rotation curves are set. A quaternion and its negative are the same
    // rotation, but blending from one sign to the other would turn the long way round.
    void EnsureQuaternionContinuity() { CallEngine<"QuarnEngine.AnimationClip::EnsureQuaternionContinuity">(this); }

    void AddEvent(AnimationEvent* event) { CallEngine<"QuarnEngine.AnimationClip::AddEventInternal">(this, event); }
    Array<AnimationEvent*>* GetEvents()
    {
        return CallEngine<"QuarnEngine.AnimationClip::GetEventsInternal", Array<AnimationEvent*>*>(this);
    }
    // Hands over the whole list at once, while AddEvent hands over a single event.
    void SetEvents(Array<AnimationEvent*>* events)
    {
        CallEngine<"QuarnEngine.AnimationClip::SetEventsInternal">(this, events);
    }

    /// Poses the game object as it is at that time.
    void SampleAnimation(GameObject* gameObject, float time)
    {
        // The game object goes first here, not the clip. The clip's own wrap mode is passed along
        // to settle times beyond its end: in a looping clip of 2 seconds, 5 shows the pose at 1.
        CallEngine<"QuarnEngine.AnimationClip::SampleAnimation">(gameObject, this, time, GetWrapMode());
    }
};

/// A clip that an Animation component plays.
struct AnimationState : System::Object
{
    // Leaves m_State null, so a state made this way stands for nothing. Usable ones come from
    // Animation: GetState, GetStateAtIndex, PlayQueued or CrossFadeQueued.
    AnimationState() {}

    bool IsEnabled() { return CallEngine<"QuarnEngine.AnimationState::get_enabled", bool>(this); }
    void SetEnabled(bool enabled) { CallEngine<"QuarnEngine.AnimationState::set_enabled">(this, enabled); }
    float GetWeight() { return CallEngine<"QuarnEngine.AnimationState::get_weight", float>(this); }
    void SetWeight(float weight) { CallEngine<"QuarnEngine.AnimationState::set_weight">(this, weight); }
    WrapMode GetWrapMode() { return CallEngine<"QuarnEngine.AnimationState::get_wrapMode", WrapMode>(this); }
    void SetWrapMode(WrapMode mode) { CallEngine<"QuarnEngine.AnimationState::set_wrapMode">(this, mode); }
    float GetTime() { return CallEngine<"QuarnEngine.AnimationState::get_time", float>(this); }
    void SetTime(float time) { CallEngine<"QuarnEngine.AnimationState::set_time">(this, time); }
    // Time as a share of the length: in a state 4 seconds long, 1.5 is the same as a time of 6,
    // halfway through the second round.
    float GetNormalizedTime() { return CallEngine<"QuarnEngine.AnimationState::get_normalizedTime", float>(this); }
    void SetNormalizedTime(float time) { CallEngine<"QuarnEngine.AnimationState::set_normalizedTime">(this, time); }
    float GetSpeed() { return CallEngine<"QuarnEngine.AnimationState::get_speed", float>(this); }
    void SetSpeed(float speed) { CallEngine<"QuarnEngine.AnimationState::set_speed">(this, speed); }
    float GetLength() { return CallEngine<"QuarnEngine.AnimationState::get_length", float>(this); }
    int32_t GetLayer() { return CallEngine<"QuarnEngine.AnimationState::get_layer", int32_t>(this); }
    void SetLayer(int32_t layer) { CallEngine<"QuarnEngine.AnimationState::set_layer">(this, layer); }
    /// Sets how the state is mixed with others: 1 adds to what they do.
    void SetBlendMode(int32_t mode) { CallEngine<"QuarnEngine.AnimationState::set_blendMode">(this, mode); }
    AnimationClip* GetClip() { return CallEngine<"QuarnEngine.AnimationState::get_clip", AnimationClip*>(this); }
    // The name under which Animation finds the state, as given to AddClip. The clip's own name may
    // differ.
    std::string GetName() { return CallEngine<"QuarnEngine.AnimationState::get_name", std::string>(this); }
    void SetName(std::string_view name) { CallEngine<"QuarnEngine.AnimationState::set_name">(this, name); }
    // Limits the state to this transform and, if recursive, to all below it, so that a wave of the
    // arm can play over a walk.
    void AddMixingTransform(Transform* transform, bool recursive = true)
    {
        CallEngine<"QuarnEngine.AnimationState::AddMixingTransform">(this, transform, recursive);
    }
    void RemoveMixingTransform(Transform* transform)
    {
        CallEngine<"QuarnEngine.AnimationState::RemoveMixingTransform">(this, transform);
    }

private:
    void* m_State = nullptr; // belongs to the player. Null when the state is gone.
};

// The player gets these as bare numbers, so the values must stay as they are, gap included.
enum class PlayMode : int32_t
{
    kStopSameLayer = 0,
    kStopAll = 4,
};

// Passed on as numbers as well. Says when a queued clip starts; PlayMode says which others it
// stops.
enum class QueueMode : int32_t
{
    kCompleteOthers = 0,
    kPlayNow = 2,
};

/// Plays legacy clips on its game object and all below it, by their names.
struct Animation : Behaviour
{
    Animation() {}

    // The component's own clip, which Play without a name starts.
    AnimationClip* GetClip() { return CallEngine<"QuarnEngine.Animation::get_clip", AnimationClip*>(this); }
    void SetClip(AnimationClip* clip) { CallEngine<"QuarnEngine.Animation::set_clip">(this, clip); }
    void SetAnimatePhysics(bool animate) { CallEngine<"QuarnEngine.Animation::set_animatePhysics">(this, animate); }
    int32_t GetCullingType() { return CallEngine<"QuarnEngine.Animation::get_cullingType", int32_t>(this); }
    void SetCullingType(int32_t type) { CallEngine<"QuarnEngine.Animation::set_cullingType">(this, type); }

    void AddClip(AnimationClip* clip, std::string_view name)
    {
        // The widest possible range of frames, so nothing is cut off the clip.
        AddClip(clip, name, std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::max());
    }
    // Takes only part of a clip: at 60 frames a second, frames 0 to 30 are its first half second.
    // The loop frame repeats the first one at the end, for a smooth return.
    void AddClip(AnimationClip* clip, std::string_view name, int32_t firstFrame, int32_t lastFrame,
                 bool addLoopFrame = false)
    {
        CallEngine<"QuarnEngine.Animation::AddClip">(this, clip, name, firstFrame, lastFrame, addLoopFrame);
    }
    void RemoveClip(AnimationClip* clip) { CallEngine<"QuarnEngine.Animation::RemoveClip">(this, clip); }
    // The player's functions cannot share a name as these overloads do, hence "RemoveClipNamed".
    // Stop below does the same.
    void RemoveClip(std::string_view name) { CallEngine<"QuarnEngine.Animation::RemoveClipNamed">(this, name); }
    int32_t GetClipCount() { return CallEngine<"QuarnEngine.Animation::GetClipCount", int32_t>(this); }

    AnimationState* GetState(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Animation::GetState", AnimationState*>(this, name);
    }
    // Counts from 0 to GetStateCount() - 1. An index is no lasting handle, as adding or removing
    // clips may shift it.
    AnimationState* GetStateAtIndex(int32_t index)
    {
        return CallEngine<"QuarnEngine.Animation::GetStateAtIndex", AnimationState*>(this, index);
    }
    int32_t GetStateCount() { return CallEngine<"QuarnEngine.Animation::GetStateCount", int32_t>(this); }

    bool Play(std::string_view name, PlayMode mode = PlayMode::kStopSameLayer)
    {
        return CallEngine<"QuarnEngine.Animation::Play", bool>(this, name, mode);
    }
    /// Plays its own clip.
    bool Play(PlayMode mode = PlayMode::kStopSameLayer)
    {
        return CallEngine<"QuarnEngine.Animation::PlayDefaultAnimation", bool>(this, mode);
    }
    // Fades this clip in and others out over that many seconds. The mode chooses whether those on
    // other layers go too.
    void CrossFade(std::string_view name, float fadeLength = 0.3F, PlayMode mode = PlayMode::kStopSameLayer)
    {
        CallEngine<"QuarnEngine.Animation::CrossFade">(this, name, fadeLength, mode);
    }
    // Takes no mode because it leaves the others alone: only the weight of this one moves to the
    // target.
    void Blend(std::string_view name, float targetWeight = 1, float fadeLength = 0.3F)
    {
        CallEngine<"QuarnEngine.Animation::Blend">(this, name, targetWeight, fadeLength);
    }
    AnimationState* PlayQueued(std::string_view name, QueueMode queue = QueueMode::kCompleteOthers,
                               PlayMode mode = PlayMode::kStopSameLayer)
    {
        // The queue mode either waits for the others to end or starts at once. Keep the result to
        // adjust the state that was queued, but not beyond its life, as m_State becomes null.
        return CallEngine<"QuarnEngine.Animation::PlayQueued", AnimationState*>(this, name, queue, mode);
    }
    AnimationState* CrossFadeQueued(std::string_view name, float fadeLength = 0.3F,
                                    QueueMode queue = QueueMode::kCompleteOthers,
                                    PlayMode mode = PlayMode::kStopSameLayer)
    {
        return CallEngine<"QuarnEngine.Animation::CrossFadeQueued", AnimationState*>(this, name, fadeLength, queue,
                                                                                     mode);
    }

    void Stop() { CallEngine<"QuarnEngine.Animation::Stop">(this); }
    void Stop(std::string_view name) { CallEngine<"QuarnEngine.Animation::StopNamed">(this, name); }
    // Goes back to the start but does not stop what is playing.
    void Rewind() { CallEngine<"QuarnEngine.Animation::Rewind">(this); }
    // Poses the object at once instead of with the next frame. States count only if they are
    // enabled and have a weight, so set these and the time first.
    void Sample() { CallEngine<"QuarnEngine.Animation::Sample">(this); }
    // Keeps the clips of a layer in step, such as a walk and a run of different lengths that are
    // blended.
    void SyncLayer(int32_t layer) { CallEngine<"QuarnEngine.Animation::SyncLayer">(this, layer); }
    bool IsPlaying() { return CallEngine<"QuarnEngine.Animation::get_isPlaying", bool>(this); }
    // Asks about one clip, while the overload without a name asks whether anything plays at all.
    bool IsPlaying(std::string_view name) { return CallEngine<"QuarnEngine.Animation::IsPlaying", bool>(this, name); }
};

/// Marks fields of scripts that clips cannot drive.
struct NotKeyableAttribute : System::Attribute
{
};
/// Marks whole numbers that clips switch but never blend, as they do with enumerations.
struct DiscreteEvaluationAttribute : System::Attribute
{
};

} // namespace QuarnEngine
