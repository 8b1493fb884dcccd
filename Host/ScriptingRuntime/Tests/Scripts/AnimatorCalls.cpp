#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Animators.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

/// Tells the test what scripts beside an animator, and on its states, hear. The test may then do anything that a script
/// may: see Tracer.
void Tell(System::Object* receiver, const char* message)
{
    static InternalCall<void(System::Object*, String*)> s_Call("Game.AnimatorTracer::Call");
    s_Call(receiver, String::New(message));
}

struct AnimatorTracer : MonoBehaviour
{
    void OnStep(AnimationEvent*) { Tell(this, "OnStep"); }
    IEnumerator* OnRest()
    {
        Tell(this, "OnRest");
        co_yield nullptr;
    }
    void OnEnable() { Tell(this, "OnEnable"); }
};
struct MoveTracer : MonoBehaviour
{
    void OnAnimatorMove() { Tell(this, "OnAnimatorMove"); }
    void OnAnimatorIK(int32_t) { Tell(this, "OnAnimatorIK"); }
};
const auto s_AnimatorTracer = Class<AnimatorTracer, MonoBehaviour>("Game.AnimatorTracer")
                                  .Method("OnStep", &AnimatorTracer::OnStep)
                                  .Method("OnRest", &AnimatorTracer::OnRest);
struct ReachingArm : MonoBehaviour
{
    void OnAnimatorIK(int32_t)
    {
        GetComponent<Animator>()->SetGoalPosition(2, target);
        GetComponent<Animator>()->SetGoalWeight(2, 1);
    }

    Vector3 target;
};
const auto s_ReachingArm = Class<ReachingArm, MonoBehaviour>("Game.ReachingArm").Field("target", &ReachingArm::target);
const auto s_MoveTracer = Class<MoveTracer, MonoBehaviour>("Game.MoveTracer");

struct StateTracer : StateMachineBehaviour
{
    void Awake() { Tell(this, "Awake"); }
    void OnStateEnter(Animator* animator, AnimatorStateInfo state, int32_t layer)
    {
        Expect(animator && state.length > 0 && layer == 0);
        Tell(this, "OnStateEnter");
    }
    void OnStateExit(Animator*, AnimatorStateInfo, int32_t, AnimatorControllerPlayable playable)
    {
        Expect(playable.IsValid());
        Tell(this, "OnStateExit");
    }
    void OnStateUpdate(Animator*, AnimatorStateInfo, int32_t) { Tell(this, "OnStateUpdate"); }
};
const auto s_StateTracer = Class<StateTracer, StateMachineBehaviour>("Game.StateTracer");
struct MachineTracer : StateMachineBehaviour
{
    void OnStateMachineEnter(Animator*, int32_t) { Tell(this, "OnStateMachineEnter"); }
};
const auto s_MachineTracer = Class<MachineTracer, StateMachineBehaviour>("Game.MachineTracer");

/// The test has made the puppet: "speed" is 0.5, "tired" a trigger; the first state is "Wave".
void CheckParameters()
{
    Animator& puppet = *GameObject::Find("puppet")->GetComponent<Animator>();
    Expect(puppet.GetFloat("speed") == 0.5F && puppet.GetFloat("none") == 0 && puppet.GetInteger("speed") == 0);
    puppet.SetFloat("speed", 1, 0.1F, 0.1F);
    Expect(puppet.GetFloat("speed") == 0.75F);
    puppet.SetFloat("speed", 2, 0.1F, 0 / puppet.GetFloat("none")); // not a number: in a game that stands still
    Expect(puppet.GetFloat("speed") == 2);
    puppet.SetFloat("speed", 1, 0.1F, 0);
    Expect(puppet.GetFloat("speed") == 2);
    puppet.SetTrigger("tired");
    Expect(puppet.GetBool("tired"));
    puppet.ResetTrigger("tired");
    Expect(!puppet.GetBool("tired"));

    Array<AnimatorControllerParameter*>* parameters = puppet.GetParameters();
    Expect(parameters->Length() == 2 && (*parameters)[0]->name->Utf8() == "speed" &&
           (*parameters)[0]->defaultFloat == 0.5F && (*parameters)[1]->type == 9);
    Expect(New<GameObject>("other")->AddComponent<Animator>()->GetParameters()->Length() == 0);
}

void CheckStates()
{
    Animator& puppet = *GameObject::Find("puppet")->GetComponent<Animator>();
    Expect(puppet.GetLayerCount() == 1 && puppet.GetLayerName(0) == "Base Layer" && puppet.GetLayerWeight(0) == 1);
    Expect(puppet.GetLayerWeight(7) == 0); // a warning
    puppet.Update(0.25F);
    const AnimatorStateInfo state = puppet.GetCurrentState();
    Expect(state.name == Animator::StringToHash("Wave") && state.normalizedTime == 0.25F && state.length == 1);
    Expect(puppet.GetCurrentClips()->Length() == 1 && (*puppet.GetCurrentClips())[0].weight == 1);
    puppet.Play("Stretch", 0, 0.5F);
    puppet.Update(0);
    Expect(puppet.GetCurrentState().name == Animator::StringToHash("Stretch"));
    Expect(puppet.GetCurrentState().normalizedTime == 0.5F && !puppet.IsInTransition());
    puppet.Play("Stretch"); // it goes on
    puppet.Update(0.25F);
    Expect(puppet.GetCurrentState().normalizedTime == 0.75F);
    puppet.CrossFade("Wave", 0.5F);
    puppet.Update(0.1F);
    Expect(puppet.IsInTransition());
    Expect(puppet.GetBehaviour<StateTracer>() && !puppet.GetBehaviour<AnimatorTracer>());
}

void CheckPlayables()
{
    Animator& animator = *New<GameObject>("doll")->AddComponent<Animator>();
    PlayableGraph graph = PlayableGraph::Create();
    auto* legacy = New<AnimationClip>("legacy");
    legacy->SetLegacy(true);
    ExpectThrows<System::ArgumentException>([&] { AnimationClipPlayable::Create(graph, legacy); });
    AnimationMixerPlayable mixer = AnimationMixerPlayable::Create(graph, 1);
    AnimationPlayableOutput output = AnimationPlayableOutput::Create(graph, "doll", &animator);
    output.SetSourcePlayable(mixer);
    Expect(output.GetSourcePlayable() == mixer);
    ExpectThrows<System::NullReferenceException>([] { AnimationPlayableOutput().SetTarget(nullptr); });

    // A cut scene in which it stands somewhere else.
    const auto layers = AnimationLayerMixerPlayable::Create(graph, 1);
    const auto offset = AnimationOffsetPlayable::Create(graph, {1, 2, 3}, {});
    const auto motion = AnimationMotionXToDeltaPlayable::Create(graph);
    auto* mask = New<AvatarMask>("doll");
    mask->AddTransformPath(animator.GetTransform());
    layers.SetLayerMask(0, mask);
    Expect(graph.Connect(mixer, 0, layers, 0) && graph.Connect(layers, 0, offset, 0));
    Expect(graph.Connect(offset, 0, motion, 0));
    output.SetSourcePlayable(motion);
    graph.Evaluate();
    Expect(animator.GetTransform()->GetPosition() == Vector3{1, 2, 3});

    AnimatorUtility::OptimizeTransformHierarchy(animator.GetGameObject(), nullptr); // has no avatar
    ExpectThrows<System::NullReferenceException>([] { AnimatorUtility::DeoptimizeTransformHierarchy(nullptr); });
}

const auto s_AnimatorCalls = Class<void>("Game.AnimatorCalls")
                                 .StaticMethod("CheckParameters", &CheckParameters)
                                 .StaticMethod("CheckStates", &CheckStates)
                                 .StaticMethod("CheckPlayables", &CheckPlayables);

} // namespace
