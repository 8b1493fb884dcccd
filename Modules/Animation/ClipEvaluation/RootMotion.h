#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"
#include "Modules/Animation/ClipEvaluation/MotionOutput.h"

/// How a clip is played in one step. Times count 1 for each time through: see ComputeClipTime.
struct ClipMuscleInput
{
    double time = 0;
    double previousTime = 0;
    float speed = 1;
    float cycleOffset = 0;
    float frameRate = -1;         ///< above 0, only whole frames are shown
    bool mirror = false;          ///< right becomes left
    bool accumulateLoops = false; ///< the motion goes on where the last time through has led
    bool relativeToStart = false; ///< as seen from where the clip starts
};

/// The motion of a bone, for clips without curves of their own for the motion.
struct RootMotionReference
{
    xform previousX;
    xform currentX;
    xform stopX; ///< where the clip stops
    xform startX;
    bool positionActive = false;
    bool rotationActive = false;
};

struct RootMotionResult
{
    xform motionX; ///< where the object is now
    xform rootX;   ///< the body as seen from there
    xform currentX;
    xform stopX;
    xform startX;
    bool positionActive = false; ///< the bone that leads the motion takes the position, too
    bool rotationActive = false;
};

/// The values that tell how a clip moves its object. Motion curves go first; then the body's, as far as the clip's
/// settings leave their motion to the object; then the reference.
struct RootMotionSource
{
    const float* previousValues; ///< of the clip's curves, at the times of the input
    const float* currentValues;
    const RootMotionReference* reference = nullptr; ///< null: there is none
    bool isHuman = false;
    bool loops = false;
    bool ignoresCurves = false; ///< only the reference counts
};

/// How a clip moves the object that plays it, between two times:
///
///     EvaluateClipRootMotion(clip, input, {.previousValues = before, .currentValues = now}, motion, root);
void EvaluateClipRootMotion(const ClipMuscleConstant& constant, const ClipMuscleInput& input,
                            const RootMotionSource& source, MotionOutput& motion, RootMotionResult& result);

/// The part of a rotation that remains about the vertical when the body stands upright.
Float4 GetYaw(Float4 rotation);
/// A rotation about the vertical.
Float4 GetTurn(float degrees);
