/*
 * Registers script classes for an animation test and runs three groups of checks on clips, their
 * events and the states that an Animation holds. Gear, Motor and Dial offer fields for curves to
 * drive, while ClipListener and Saboteur have methods for clip events to call. An event reaches
 * such a method by its registered name, and what the method then does to the state or the clip
 * happens while that clip is being played. The static checks at the end make their own objects, so
 * they need no order among themselves.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Animation.h"
#include "ScriptClasses/Script.h"

// Clips that scripts make, and the scripts that play them or hear from them.

using namespace QuarnEngine;

namespace
{

// Counting goes on from -1, so kPark is 0 and kFirst is 1. With -1 and 300 the range takes in a
// negative value and one that does not fit in a byte.
enum class Gear : int32_t
{
    kReverse = -1,
    kPark,
    kFirst,
    kTop = 300,
};

struct Motor
{
    float heat = 0;
    int32_t strokes = 0;
};

/// Has a field of every sort that clips can drive, and some that they cannot.
struct Dial : MonoBehaviour
{
    void OnDidApplyAnimationProperties() { ++applied; }

    float angle = 0;
    bool isLit = false;
    int32_t count = 0;
    Gear gear = Gear::kPark;
    int32_t step = 0;
    float secret = 0;
    Motor engine;
    TextAsset* label = nullptr;
    Object* anything = nullptr;
    int32_t applied = 0;
};
const auto s_Gear = Class<Gear>("Game.Gear");
const auto s_Motor =
    Class<Motor>("Game.Motor").Serializable().Field("heat", &Motor::heat).Field("strokes", &Motor::strokes);
// Each With belongs to the field just before it, so moving a Field line without its With changes
// which field is marked. Here step is the discrete one and secret the one that cannot be keyed.
const auto s_Dial = Class<Dial, MonoBehaviour>("Game.Dial")
                        .Field("angle", &Dial::angle)
                        .Field("isLit", &Dial::isLit)
                        .Field("count", &Dial::count)
                        .Field("gear", &Dial::gear)
                        .Field("step", &Dial::step)
                        .With<DiscreteEvaluationAttribute>()
                        .Field("secret", &Dial::secret)
                        .With<NotKeyableAttribute>()
                        .Field("engine", &Dial::engine)
                        .Field("label", &Dial::label)
                        .Field("anything", &Dial::anything)
                        .Field("applied", &Dial::applied, kPublic | kNotSerialized);

/// Hears the events of clips. Their number tells what to do: in hundreds, 0 nothing, 1 turn round, 2 stop. A test that
/// waits for the next one gets an internal call "Game.ClipListener::Answer" (receiver).
struct ClipListener : MonoBehaviour
{
    // Division by 100 picks the deed, so 100 to 199 turn round and 200 to 299 stop. Numbers are
    // folded into heard with their order: 0 and then 1 give 1 and then 1 * 31 + 2 = 33, while 1
    // and then 0 give 2 and then 63. The added 1 makes a leading event 0 count too, and unsigned
    // arithmetic lets the sum wrap without undefined behaviour.
    void OnStep(AnimationEvent* event)
    {
        heard = int64_t(uint64_t(heard) * 31 + uint64_t(event->intParameter + 1)); // goes round after many
        ++count;
        AnimationState* state = event->animationState;
        if (event->intParameter / 100 == 1)
            state->SetSpeed(-state->GetSpeed());
        else if (event->intParameter / 100 == 2)
            state->SetSpeed(0);
        // The flag is cleared before the call, so one request gets one answer, and a receiver that
        // sets it again during the call waits for the next event.
        if (!std::exchange(isAwaited, false))
            return;
        static InternalCall<void(ClipListener*)> s_Answer("Game.ClipListener::Answer");
        s_Answer(this);
    }
    void OnNote(std::string note) { notes += note + ' '; }
    void OnFree() { ++count; }

    int64_t heard = 0; // all numbers, in their order
    int32_t count = 0;
    bool isAwaited = false;
    std::string notes;
};
const auto s_ClipListener = Class<ClipListener, MonoBehaviour>("Game.ClipListener")
                                .Field("heard", &ClipListener::heard)
                                .Field("count", &ClipListener::count)
                                .Field("isAwaited", &ClipListener::isAwaited, kPublic | kNotSerialized)
                                .Method("OnStep", &ClipListener::OnStep)
                                .Method("OnNote", &ClipListener::OnNote)
                                .Method("OnFree", &ClipListener::OnFree);

// The clip has to be legacy before SetCurve, or the curve is refused and the clip stays empty, as
// CheckClip shows. Keys at 0 and 1 make it one second long, so in CheckStates time and normalized
// time are the same number.
AnimationClip* MakeClip(const char* name, std::string_view property, float from, float to)
{
    auto* clip = New<AnimationClip>(name);
    clip->SetLegacy(true);
    clip->SetCurve<Transform>("", property, New<AnimationCurve>(std::initializer_list<Keyframe>{{0, from}, {1, to}}));
    return clip;
}

/// Pulls the rug from under the clip that calls it.
struct Saboteur : MonoBehaviour
{
    void Do(int32_t deed)
    {
        ++count;
        auto* animation = GetComponent<Animation>();
        AnimationState* state = animation->GetState("wave");
        // Without a state called "wave", for instance after deed 1, the deed becomes 0, which no
        // case handles. That keeps the cases below from using a null state, while count has still
        // gone up.
        switch (state ? deed : 0)
        {
        case 1:
            return animation->RemoveClip("wave");
        case 2:
            // The new clip takes the name of the one whose event is still being handled.
            return animation->AddClip(MakeClip("wave", "m_LocalPosition.x", 0, 1), "wave");
        case 3:
            return animation->Stop();
        case 4:
            return GetGameObject()->SetActive(false);
        case 5:
            return state->GetClip()->ClearCurves();
        case 6:
            return Destroy(state->GetClip());
        case 7:
            // Drops the events while one of them is being handled, and then samples again from
            // inside that same call.
            state->GetClip()->SetEvents(nullptr);
            return animation->Sample();
        case 8:
            // Reads the parent's position at the moment of the event, so this deed needs an object
            // that has a parent.
            seen = GetTransform()->GetParent()->GetLocalPosition().x;
        }
    }

    int32_t count = 0;
    float seen = 0;
};
const auto s_Saboteur = Class<Saboteur, MonoBehaviour>("Game.Saboteur")
                            .Field("count", &Saboteur::count)
                            .Field("seen", &Saboteur::seen)
                            .Method("Do", &Saboteur::Do);

void CheckClip()
{
    auto* clip = New<AnimationClip>("swing");
    Expect(clip->IsEmpty() && clip->GetLength() == 1 && clip->GetFrameRate() == 60);
    auto* curve = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 1}, {2, 5}});
    clip->SetCurve<Transform>("", "m_LocalPosition.x", curve); // an error in the log: it is not legacy
    Expect(clip->IsEmpty());

    clip->SetLegacy(true);
    clip->SetCurve<Transform>("", "m_LocalPosition.x", curve);
    Expect(!clip->IsEmpty() && clip->GetLength() == 2);
    // Only the rate after the second call is checked: a rate of 0 must not stop 30 from being
    // taken.
    clip->SetFrameRate(0);
    clip->SetFrameRate(30);
    Expect(clip->GetFrameRate() == 30);
    ExpectThrows<System::ArgumentNullException>([] { New<AnimationClip>("")->SampleAnimation(nullptr, 0); });

    auto* gameObject = New<GameObject>("swing");
    // Time 1 is halfway between the keys (0, 1) and (2, 5), so x is (1 + 5) / 2 = 3.
    clip->SampleAnimation(gameObject, 1);
    Expect(std::abs(gameObject->GetTransform()->GetLocalPosition().x - 3) < 0.001F);
    clip->ClearCurves();
    Expect(clip->IsEmpty());
}

void CheckEvents()
{
    auto* clip = New<AnimationClip>("noise");
    clip->AddEvent(New<AnimationEvent>(0.5F, "Second"));
    // Added last but earlier in time, so finding it at index 0 shows that GetEvents goes by time
    // and not by the order of adding.
    clip->AddEvent(New<AnimationEvent>(0.2F, "First"));
    Array<AnimationEvent*>* events = clip->GetEvents();
    Expect(events->Length() == 2 && (*events)[0]->functionName->Utf8() == "First");
    (*events)[0]->floatParameter = 7;
    clip->SetEvents(events);
    Expect((*clip->GetEvents())[0]->floatParameter == 7);
    // A new array holds null, which SetEvents must refuse before it touches the clip: the two
    // events from before are still there afterwards.
    auto* withHole = Array<AnimationEvent*>::New(1);
    ExpectThrows<System::NullReferenceException>([&] { clip->SetEvents(withHole); });
    Expect(clip->GetEvents()->Length() == 2);
    clip->SetEvents(nullptr);
    Expect(clip->GetEvents()->Length() == 0);
}

void CheckStates()
{
    auto* animation = New<GameObject>("door")->AddComponent<Animation>();
    Expect(!animation->Play() && !animation->IsPlaying());
    AnimationClip* open = MakeClip("open", "m_LocalPosition.x", 0, 1);
    animation->AddClip(open, "open");
    // The same clip under a second name gets a state of its own. Frames 0 to 30 at the default 60
    // a second last 0.5 seconds.
    animation->AddClip(open, "half", 0, 30);
    animation->AddClip(MakeClip("close", "m_LocalPosition.x", 1, 0), "close");
    Expect(animation->GetClipCount() == 3 && animation->GetStateCount() == 3);
    Expect(animation->GetState("half")->GetLength() == 0.5F && !animation->GetState("none"));
    ExpectThrows<System::IndexOutOfRangeException>([&] { animation->GetStateAtIndex(3); });

    AnimationState* state = animation->GetState("open");
    Expect(state == animation->GetState("open") && state->GetClip() == open);
    state->SetNormalizedTime(0.25F);
    Expect(state->GetTime() == 0.25F);
    // Play gives true even for "none", which has no state, so its result does not tell whether the
    // name was found.
    Expect(animation->Play("open") && animation->IsPlaying("open") && animation->Play("none"));
    // Queueing makes a separate state with a longer name, which is why "close" itself does not
    // count as playing yet.
    Expect(animation->PlayQueued("close")->GetName() == "close - Queued Clone" && !animation->IsPlaying("close"));
    // A fade of 0 seconds switches at once and disables "open". The clip "close" runs from 1 to 0,
    // so sampling it at its start puts x at 1.
    animation->CrossFade("close", 0);
    Expect(animation->IsPlaying("close") && !state->IsEnabled());
    animation->Sample();
    Expect(animation->GetGameObject()->GetTransform()->GetLocalPosition().x == 1);

    // The state that is still held here loses what it stood for, so using it must throw. "half"
    // stays although it plays the same clip, which leaves two.
    animation->RemoveClip("open");
    ExpectThrows<System::ArgumentNullException>([&] { state->GetTime(); });
    Expect(animation->GetClipCount() == 2);
    animation->SetCullingType(3);
    Expect(animation->GetCullingType() == 1);
}

const auto s_AnimationCalls = Class<void>("Game.AnimationCalls")
                                  .StaticMethod("CheckClip", &CheckClip)
                                  .StaticMethod("CheckEvents", &CheckEvents)
                                  .StaticMethod("CheckStates", &CheckStates);

} // namespace
