/*
 * Binds the methods of a script class that the player calls by name, and decides at compile time
 * which these are. For a name in the list, MESSAGE_TO goes one of two ways: a public member
 * function that isn't overloaded is declared, unless T merely has it from its parent; otherwise a
 * check stops the build if a receiver has a function of that name that can't be bound. Both macros
 * end with the list, so new names have to go before the #undef lines. DeclareMessages is a member
 * template of MonoBehaviour, which has to be defined before this point.
 */
#pragma once

#include "Host/ScriptingRuntime/Class.h"

#include <type_traits>

namespace QuarnEngine
{

// A declaration is enough here, though the type is used as a receiver below: std::is_base_of needs
// the derived class to be complete, not the base. So scripts that have nothing to do with
// animators needn't include its definition.
struct StateMachineBehaviour;

/// The public methods that the player calls by their names, as far as T has them and not only inherits them. Static
/// functions, fields, types and constants may have these names, too. A part of QuarnEngine.h.
///
/// A private one would never be called. It is found by a class that inherits the name twice, and so can't tell which.
template <class T, class Parent>
void MonoBehaviour::DeclareMessages(Scripting::Class<T, Parent>& declaration)
{
// Others than receivers may do with the name what they like.
#define MESSAGE_TO(Receiver, name)                                                                                     \
    if constexpr (requires { requires std::is_member_function_pointer_v<decltype(&T::name)>; })                        \
    {                                                                                                                  \
        if constexpr (!requires { requires std::is_same_v<decltype(&T::name), decltype(&Parent::name)>; })             \
            declaration.MethodUnlessDeclared(#name, &T::name);                                                         \
    }                                                                                                                  \
    else if constexpr (std::is_base_of_v<Receiver, T> && !std::is_final_v<T> && !requires { &T::name; })               \
    {                                                                                                                  \
        struct Other                                                                                                   \
        {                                                                                                              \
            int name;                                                                                                  \
        };                                                                                                             \
        struct Both : T, Other                                                                                         \
        {                                                                                                              \
        };                                                                                                             \
        constexpr bool isNoMember = requires                                                                           \
        {                                                                                                              \
            &Both::name;                                                                                               \
        };                                                                                                             \
        constexpr bool isNoFunction = requires                                                                         \
        {                                                                                                              \
            typename T::name;                                                                                          \
        }                                                                                                              \
        || requires                                                                                                    \
        {                                                                                                              \
            +T::name;                                                                                                  \
        };                                                                                                             \
        static_assert(isNoMember || isNoFunction, #name " has to be public and not overloaded: the player calls it");  \
    }
// For names that concern MonoBehaviours alone. The receiver narrows the check, not the
// declaration. Say Walker has void Update() and Runner derives from it: &Runner::Update then has
// the type void (Walker::*)(), the same as &Walker::Update, and nothing is declared for Runner.
// With an Update of its own the type is void (Runner::*)(), and it is declared. If Update is
// private, its address can't be taken; Both then has one from T and one from Other, &Both::Update
// is ambiguous, and the assertion fails.
#define MESSAGE(name) MESSAGE_TO(MonoBehaviour, name)

    // The receiver is Object where scripts that aren't MonoBehaviours are to be checked as well. A
    // final T goes unchecked, as Both can't derive from it. A static function passes both branches
    // without effect: its address is a plain function pointer, not a member one. The bound name is
    // made from the spelling in this list, so it has to be exactly what the player calls.
    MESSAGE_TO(Object, Awake)
    MESSAGE_TO(Object, OnEnable)
    MESSAGE(Start)
    MESSAGE(FixedUpdate)
    MESSAGE(Update)
    MESSAGE(LateUpdate)
    MESSAGE_TO(Object, OnDisable)
    MESSAGE_TO(Object, OnDestroy)

    MESSAGE(OnApplicationFocus)
    MESSAGE(OnApplicationPause)
    MESSAGE(OnApplicationQuit)
    MESSAGE(OnLevelWasLoaded)
    MESSAGE(OnBeforeTransformParentChanged)
    MESSAGE(OnTransformParentChanged)
    MESSAGE(OnTransformChildrenChanged)
    MESSAGE(OnRectTransformDimensionsChange)
    MESSAGE(OnRectTransformRemoved)
    MESSAGE(OnCanvasGroupChanged)
    MESSAGE(OnCanvasHierarchyChanged)

    MESSAGE(OnCollisionEnter)
    MESSAGE(OnCollisionStay)
    MESSAGE(OnCollisionExit)
    MESSAGE(OnTriggerEnter)
    MESSAGE(OnTriggerStay)
    MESSAGE(OnTriggerExit)
    MESSAGE(OnControllerColliderHit)
    MESSAGE(OnJointBreak)
    MESSAGE(OnCollisionEnter2D)
    MESSAGE(OnCollisionStay2D)
    MESSAGE(OnCollisionExit2D)
    MESSAGE(OnTriggerEnter2D)
    MESSAGE(OnTriggerStay2D)
    MESSAGE(OnTriggerExit2D)
    MESSAGE(OnJointBreak2D)

    MESSAGE(OnGUI)
    MESSAGE(OnBecameVisible)
    MESSAGE(OnBecameInvisible)
    MESSAGE(OnWillRenderObject)
    MESSAGE(OnPreCull)
    MESSAGE(OnPreRender)
    MESSAGE(OnPostRender)
    MESSAGE(OnRenderObject)
    MESSAGE(OnRenderImage)

    MESSAGE(OnAnimatorMove)
    MESSAGE(OnAnimatorIK)
    MESSAGE(OnDidApplyAnimationProperties)
    MESSAGE(OnParticleCollision)
    MESSAGE(OnParticleTrigger)
    MESSAGE(OnParticleSystemStopped)
    MESSAGE(OnParticleUpdateJobScheduled)
    MESSAGE(OnTerrainChanged)
    MESSAGE(OnAudioFilterRead)

    // These go to scripts on states of animators.
    MESSAGE_TO(StateMachineBehaviour, OnStateMachineEnter)
    MESSAGE_TO(StateMachineBehaviour, OnStateMachineExit)
    MESSAGE_TO(StateMachineBehaviour, OnStateEnter)
    MESSAGE_TO(StateMachineBehaviour, OnStateUpdate)
    MESSAGE_TO(StateMachineBehaviour, OnStateExit)
    MESSAGE_TO(StateMachineBehaviour, OnStateMove)
    MESSAGE_TO(StateMachineBehaviour, OnStateIK)
#undef MESSAGE
#undef MESSAGE_TO
}

} // namespace QuarnEngine
