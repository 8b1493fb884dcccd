#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/Animation.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Transform/Transform.h"

#define ANIMATION "QuarnEngine.Animation"
#define STATE "QuarnEngine.AnimationState"

using State = NativeReceiver<AnimationState>;

static ScriptingObjectPtr ToScript(AnimationState* state)
{
    return state ? state->GetScriptingWrapper() : nullptr;
}

static ScriptingObjectPtr GetStateAtIndex(Animation& animation, int32_t index, ScriptingExceptionPtr* exception)
{
    const AnimationStateList& states = animation.GetStates();
    if (index >= 0 && index < int32_t(states.size()))
        return ToScript(states[index].get());
    *exception = CreateIndexOutOfRangeException("Animation State out of bounds!");
    return nullptr;
}

static void BindPlayback()
{
    BindInternalCall(ANIMATION "::Stop", [](Animation& self) { self.Stop(); });
    BindInternalCall(ANIMATION "::StopNamed", [](Animation& self, const core::string& name) { self.Stop(name); });
    BindInternalCall(ANIMATION "::Rewind", [](Animation& self) { self.Rewind(); });
    BindInternalCall(ANIMATION "::RewindNamed", [](Animation& self, const core::string& name) { self.Rewind(name); });
    BindInternalCall<&Animation::Sample>(ANIMATION "::Sample");
    BindProperty<[](Animation& self) { return self.IsPlaying(); }>(ANIMATION, "isPlaying");
    BindInternalCall(ANIMATION "::IsPlaying",
                     [](Animation& self, const core::string& name) { return self.IsPlaying(name); });
    BindInternalCall<&Animation::PlayDefaultAnimation>(ANIMATION "::PlayDefaultAnimation");
    BindInternalCall(ANIMATION "::Play",
                     [](Animation& self, const core::string& name, int32_t playMode)
                     {
                         self.Play(name, playMode);
                         return true; // even when there is no such state
                     });
    BindInternalCall(ANIMATION "::CrossFade", [](Animation& self, const core::string& name, float fadeLength,
                                                 int32_t playMode) { self.CrossFade(name, fadeLength, playMode); });
    BindInternalCall<&Animation::Blend>(ANIMATION "::Blend");
    BindInternalCall(ANIMATION "::CrossFadeQueued",
                     [](Animation& self, const core::string& name, float fadeLength, int32_t queueMode,
                        int32_t playMode) { return ToScript(self.PlayQueued(name, queueMode, playMode, fadeLength)); });
    BindInternalCall(ANIMATION "::PlayQueued",
                     [](Animation& self, const core::string& name, int32_t queueMode, int32_t playMode)
                     { return ToScript(self.PlayQueued(name, queueMode, playMode, 0)); });
    BindInternalCall<&Animation::SyncLayer>(ANIMATION "::SyncLayer");
}

static void BindClipsAndStates()
{
    BindInternalCall(ANIMATION "::AddClip", [](Animation& self, Required<AnimationClip> clip, const core::string& name,
                                               int32_t firstFrame, int32_t lastFrame, bool addLoopFrame)
                     { self.AddClip(clip, name, firstFrame, lastFrame, addLoopFrame); });
    BindInternalCall(ANIMATION "::RemoveClip",
                     [](Animation& self, Required<AnimationClip> clip) { self.RemoveClip(*clip); });
    BindInternalCall(ANIMATION "::RemoveClipNamed",
                     [](Animation& self, const core::string& name) { self.RemoveClip(name); });
    BindInternalCall<&Animation::GetClipCount>(ANIMATION "::GetClipCount");
    BindInternalCall(ANIMATION "::GetState",
                     [](Animation& self, const core::string& name) { return ToScript(self.GetState(name)); });
    BindInternalCall<&GetStateAtIndex>(ANIMATION "::GetStateAtIndex");
    BindInternalCall(ANIMATION "::GetStateCount", [](Animation& self) { return int32_t(self.GetStates().size()); });
}

static void BindSettings()
{
    BindProperty<&Animation::GetClip, &Animation::SetClip>(ANIMATION, "clip");
    BindProperty<&Animation::GetPlayAutomatically, &Animation::SetPlayAutomatically>(ANIMATION, "playAutomatically");
    BindProperty<&Animation::GetWrapMode, &Animation::SetWrapMode>(ANIMATION, "wrapMode");
    BindProperty<&Animation::GetAnimatePhysics, &Animation::SetAnimatePhysics>(ANIMATION, "animatePhysics");
    BindProperty<[](Animation& self) { return self.GetCullingType() == kAnimateWhenVisible; },
                 [](Animation& self, bool only) { self.SetCullingType(only ? kAnimateWhenVisible : kAlwaysAnimate); }>(
        ANIMATION, "animateOnlyIfVisible");
    BindProperty<&Animation::GetCullingType, &Animation::SetCullingType>(ANIMATION, "cullingType");
    BindProperty<[](Animation&) { return AABB(Vector3f::kZero, Vector3f::kZero); }, [](Animation&, const AABB&) {}>(
        ANIMATION, "localBounds");
}

template <auto kMethod>
constexpr auto kGet = [](State self) { return ((*self).*kMethod)(); };

template <auto kMethod>
struct StateSetter;
template <class T, void (AnimationState::*kSet)(T)>
struct StateSetter<kSet>
{
    static void Call(State self, std::remove_cvref_t<T> value) { ((*self).*kSet)(value); }
};

template <auto kGetter, auto kSetter>
static void BindStateProperty(const char* name)
{
    BindProperty<kGet<kGetter>, &StateSetter<kSetter>::Call>(STATE, name);
}

static void BindStates()
{
    using S = AnimationState;
    BindStateProperty<&S::IsEnabled, &S::SetEnabled>("enabled");
    BindStateProperty<&S::GetWeight, &S::SetWeight>("weight");
    BindStateProperty<&S::GetWrapMode, &S::SetWrapMode>("wrapMode");
    BindStateProperty<&S::GetSpeed, &S::SetSpeed>("speed");
    BindStateProperty<&S::GetLayer, &S::SetLayer>("layer");
    BindStateProperty<&S::GetBlendMode, &S::SetBlendMode>("blendMode");
    BindProperty<[](State self) { return float(self->GetTime()); }, &StateSetter<&S::SetTime>::Call>(STATE, "time");
    BindProperty<[](State self) { return float(self->GetTime() / self->GetLength()); },
                 [](State self, float time) { self->SetTime(time * self->GetLength()); }>(STATE, "normalizedTime");
    BindProperty<[](State self) { return self->GetSpeed() / self->GetLength(); },
                 &StateSetter<&S::SetNormalizedSpeed>::Call>(STATE, "normalizedSpeed");
    BindProperty<kGet<&S::GetLength>>(STATE, "length");
    BindProperty<kGet<&S::GetClip>>(STATE, "clip");
    BindProperty<[](State self) { return core::string(self->GetName()); },
                 [](State self, const core::string& name) { self->SetName(name); }>(STATE, "name");
    BindInternalCall(STATE "::AddMixingTransform", [](State self, Required<Transform> transform, bool recursive)
                     { self->AddMixingTransform(transform, recursive); });
    BindInternalCall(STATE "::RemoveMixingTransform",
                     [](State self, Required<Transform> transform) { self->RemoveMixingTransform(transform); });
}

void BindLegacyAnimationCalls()
{
    BindPlayback();
    BindClipsAndStates();
    BindSettings();
    BindStates();
}
