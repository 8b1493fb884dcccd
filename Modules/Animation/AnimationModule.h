#pragma once

// How a clip moves a bone, from folder to folder:
//
// - When an Animator binds its clips, each transform and property that any of them drives gets a place in one
//   ValueArray (ClipBuilding/ClipBindingSet.h). AnimatorBindings (Animator/) know what stands behind each place.
// - In each frame all animators go through two passes (Animator/AnimatorUpdate.cpp): how their objects move as a whole,
//   then their poses.
// - In both they ask playables (Playables/). That of a controller runs its state machines (StateMachine/), which say
//   what clips play, and mixes these.
// - For one clip, EvaluateClip (ClipEvaluation/) reads the curves, and an AnimationClipPlayable puts the numbers in
//   their places.
// - Clips of humans move muscles. An AvatarInstance (Avatar/) makes a pose of the skeleton of them, with Human/ and
//   Retargeting/.
// - AnimatorRig::WriteTransforms (Animator/) has the transforms take the pose.
//
// Jobs of scripts may change the pose on its way (Streams/), and constraints pull at the transforms afterwards
// (Constraints/). The component called Animation needs nothing of all this: it plays curves by itself (Legacy/).

/// Starts and ends the module's managers and services, which live as long as the engine. Tests without an engine call
/// them.
void InitializeAnimationModule();
void CleanupAnimationModule();
