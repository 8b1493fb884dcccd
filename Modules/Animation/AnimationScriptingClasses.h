/*
 * Keeps the script classes of animation in one table, so that code asks for a member instead of
 * searching by name each time. Find fills the table, and GetAnimationScriptingClasses gives
 * read-only access to the shared one.
 */
#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes of scripts that animation makes objects of, or looks for.
struct AnimationScriptingClasses
{
    // Sets every member below. They have no initial values, so none may be read before this has
    // run, and a new member needs its own line in it.
    void Find();

    ScriptingClassPtr animationEvent;
    ScriptingClassPtr animationState;
    ScriptingClassPtr animator;
    ScriptingClassPtr animatorClipInfo;
    ScriptingClassPtr animatorControllerParameter;
    ScriptingClassPtr animatorControllerPlayable;
    ScriptingClassPtr animatorStateInfo;
    ScriptingClassPtr stateMachineBehaviour;
    ScriptingClassPtr sharedBetweenAnimatorsAttribute;
    ScriptingClassPtr discreteEvaluationAttribute;
    ScriptingClassPtr notKeyableAttribute;

    // Playables, and the output that an animator takes.
    ScriptingClassPtr animationClipPlayable;
    ScriptingClassPtr animationLayerMixerPlayable;
    ScriptingClassPtr animationMixerPlayable;
    ScriptingClassPtr animationMotionXToDeltaPlayable;
    ScriptingClassPtr animationOffsetPlayable;
    ScriptingClassPtr animationPlayableOutput;
    ScriptingClassPtr animationPosePlayable;
    ScriptingClassPtr animationRemoveScalePlayable;
    ScriptingClassPtr animationScriptPlayable;
};

inline const AnimationScriptingClasses& GetAnimationScriptingClasses()
{
    return ScriptingClassTable<AnimationScriptingClasses>::Get();
}
