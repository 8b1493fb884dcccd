#pragma once

#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

#include <optional>

class AnimatorControllerPlayable;

/// How far the part of the body is taken to its target: 1 is all the way.
struct TargetMatchWeights
{
    Vector3f position; ///< for each axis of the world
    float rotation;
};

/// Bends the motion of a state so that a part of the body gets to a place at a certain time of the state: a hand to a
/// ledge, say.
class TargetMatch
{
public:
    struct Request
    {
        Vector3f position;
        Quaternionf rotation;
        int32_t bodyPart; ///< of TargetBodyPart
        TargetMatchWeights weights;
        float startTime; ///< of the state's first layer, in times through it; only the fraction counts
        float targetTime;
    };

    bool IsRunning() const { return m_StartTime >= 0; }
    /// Starts a match. It is ignored while another one runs, during a transition, and when the time in a state that
    /// doesn't loop is over. Otherwise it returns when the part will be there, for SetTarget.
    std::optional<float> Start(const Request& request, const AnimatorControllerPlayable& playable);
    void SetCompletes(bool completes) { m_Completes = completes; } ///< also when the state is left before its time
    void Stop() { m_StartTime = -1; }
    void FinishNow() { m_IsFinishing = true; } ///< with the next step

    /// Changes the motion of a step. Call it between ApplyFeetPivot and ApplyMotion. Any thread may do so.
    void Apply(const AnimatorControllerPlayable* playable, AvatarInstance& avatar);

private:
    void CorrectMotion(AvatarInstance& avatar, const xform& part, float share) const;

    float m_StartTime = -1; // below 0 while no match runs
    int32_t m_StateID = 0;
    Vector3f m_Position = Vector3f::kZero;
    Quaternionf m_Rotation = Quaternionf::kIdentity;
    TargetMatchWeights m_Weights = {};
    bool m_IsFinishing = false;
    bool m_Completes = false;
};
