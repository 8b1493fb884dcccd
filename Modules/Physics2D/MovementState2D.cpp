#include "Modules/Physics2D/MovementState2D.h"

#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"

#include <cmath>

template <class Function>
static void ForEachState(PhysicsSceneWorld& scene, const Function& function)
{
    const dynamic_array<MovementState2D*>& states = scene.GetMovementStates();
    if (states.empty())
        return;
    ForEachJobBlock(states.size(), size_t(g_SolverSettings2D.jobOptions.m_InterpolationPosesPerJob),
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first; i < end; ++i)
                            function(*states[i]);
                    });
}

static void StartMoves(MovementState2D& state, PhysicsBody2D& body, float inverseStep)
{
    if (state.targetPosition)
    {
        state.ownVelocity = body.linearVelocity;
        body.linearVelocity = (*state.targetPosition - body.transform.position) * inverseStep;
        body.linearDamping = 0;
        if (SqrMagnitude(body.linearVelocity) > 0)
            body.WakeUp();
    }
    if (state.targetAngle)
    {
        const bool canTurn = !(body.flags & PhysicsBody2D::kFixedRotation);
        const float way =
            canTurn ? std::remainder(*state.targetAngle - body.GetAngle(), kFullTurn) : 0; // the shorter one
        state.ownAngularVelocity = body.angularVelocity;
        body.angularVelocity = way * inverseStep;
        body.angularDamping = 0;
        if (way != 0)
            body.WakeUp();
    }
}

void SetupMovementStates(PhysicsSceneWorld& scene, float step)
{
    ForEachState(scene,
                 [step](MovementState2D& state)
                 {
                     const Rigidbody2D& owner = state.owner;
                     if (!owner.GetSimulated())
                         return;
                     state.isPreviousValid = owner.GetInterpolation() != kDontInterpolate2D;
                     if (state.isPreviousValid)
                         state.previous = state.current;
                     if (step > 0) // moves wait for a step that has time for them
                         StartMoves(state, *owner.GetBody(), 1 / step);
                 });
}

bool IsInterpolatedNow(const MovementState2D& state)
{
    const Rigidbody2D& owner = state.owner;
    return state.isPreviousValid && owner.GetSimulated() && owner.GetInterpolation() != kDontInterpolate2D &&
           !owner.IsSleeping() && !(owner.GetBodyType() == kKinematicRigidbody && owner.GetParentBody());
}

void ComputeShownPoses(PhysicsSceneWorld& scene, float part, float elapsed)
{
    ForEachState(scene,
                 [=](MovementState2D& state)
                 {
                     if (!IsInterpolatedNow(state))
                         return;
                     const Vector2f& velocity = state.owner.GetBody()->linearVelocity;
                     if (state.owner.GetInterpolation() == kInterpolate2D)
                         state.shown = {state.previous.position * (1 - part) + state.current.position * part,
                                        Slerp(state.previous.rotation, state.current.rotation, part)};
                     else
                         state.shown = {state.current.position + Vector3f(velocity.x, velocity.y, 0) * elapsed,
                                        state.current.rotation};
                 });
}
