#pragma once

#include "Modules/Animation/Data/HumanPoseMask.h"
#include "Modules/Animation/Data/Xform.h"

/// One foot of a human, in a step.
struct FootMotion
{
    xform x;      ///< as seen from where the human has got to
    xform deltaX; ///< its movement since the last step, as seen from there
    float speed = 0;
    float angularSpeed = 0;
};

/// How an animated object moves as a whole in one step. Clips make such outputs, and mixers and layers combine them.
struct MotionOutput
{
    float deltaTime = 0; ///< what the step lasted, in seconds
    Float4 deltaPosition{};
    Float4 deltaRotation = kIdentityRotation;
    float gravityWeight = 0;
    float planarWeight = 0; ///< how much of the way over the ground comes from the body's curves
    xform motionX;
    FootMotion feet[2]; ///< left, right

    xform GetDelta() const { return {deltaPosition, deltaRotation}; }
    void SetDelta(const xform& delta)
    {
        deltaPosition = delta.t;
        deltaRotation = delta.q;
    }
    Float4 GetVelocity() const; ///< 0 when no time has passed, as is the next
    Float4 GetAngularVelocity() const;
};

// These mix outputs. The caller sets the time of the step. With `humanoid`, the mask chooses the parts: the root, and
// each foot by its goal. Without it, the feet and the planar weight are not mixed.
//
//     MotionOutputClearForBlend(sum, true);
//     MotionOutputAccumulate(sum, walk, true, mask, 0.3F); ...
//     MotionOutputNormalize(sum, true, mask, 0.3F + ...);

/// Resets everything but the two weights.
void MotionOutputResetMotion(MotionOutput& output);
void MotionOutputClearForBlend(MotionOutput& output, bool humanoid);
void MotionOutputAccumulate(MotionOutput& output, const MotionOutput& source, bool humanoid, const HumanPoseMask& mask,
                            float weight);
void MotionOutputNormalize(MotionOutput& output, bool humanoid, const HumanPoseMask& mask, float weightSum);
void MotionOutputCopy(MotionOutput& output, const MotionOutput& source, bool humanoid, const HumanPoseMask& mask);
/// Mixes the source into the output: at weight 0 the output stays, and at 1 it becomes the source.
void MotionOutputLerp(MotionOutput& output, const MotionOutput& source, bool humanoid, const HumanPoseMask& mask,
                      float t);
/// Changes the output to a longer or shorter step, at the same speed.
void MotionOutputStretch(MotionOutput& output, float deltaTime);
