#pragma once

class AnimationClip;
class GameObject;

/// Shows a game object and all below it as they are at one moment of the clip. Nothing plays afterwards.
void SampleAnimation(GameObject& gameObject, AnimationClip& clip, int wrapMode, float time);

/// Replaces the curves of the target by a part of those of the source, from the earlier to the later time in seconds.
/// The loop frame repeats the first one, a frame behind the last.
void CopyClipRange(const AnimationClip& source, AnimationClip& target, float from, float to, bool addLoopFrame);
