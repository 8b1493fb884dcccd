#pragma once

#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Player/SteadyVelocity.h"

/// A component that has a place in the sound of the world: those that play, and the one that hears.
class AudioBehaviour : public Behaviour
{
    DECLARE_NATIVE_CLASS(AudioBehaviour, Behaviour, 180)

public:
    /// The moment at which the component measures how fast it moves. Scripts know the numbers.
    enum VelocityUpdateMode : int32_t
    {
        kAutomatic = 0, ///< settled by the first update
        kFixedUpdate = 1,
        kFrameUpdate = 2
    };
    VelocityUpdateMode GetVelocityUpdateMode() const { return m_VelocityUpdateMode; }
    void SetVelocityUpdateMode(VelocityUpdateMode mode) { m_VelocityUpdateMode = mode; }

protected:
    AudioBehaviour(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, true) {}

    /// Whether the component measures its velocity in this kind of step. Rigid bodies move in fixed steps, and all else
    /// in frames. The place, and with it the sound, follows each frame: a halted game has no steps, and in slow motion
    /// they are seldom.
    bool IsUpdatedIn(VelocityUpdateMode step);

    /// Puts it there without counting the way as a movement.
    void AppearAt(const Vector3f& position);
    /// Measures the velocity by the way since the last update. An object that is put elsewhere, alone or with the whole
    /// world, keeps the velocity of before.
    void MeasureVelocity(const Vector3f& position);
    const Vector3f& GetMeasuredVelocity() const { return m_MeasuredVelocity.Get(); }

private:
    VelocityUpdateMode m_VelocityUpdateMode = kAutomatic;
    Vector3f m_MeasuredPosition = Vector3f(0, 0, 0);
    double m_MeasuredFrame = 0; // the game's time at the last measurement, and below the time of fixed steps
    double m_MeasuredStep = 0;
    SteadyVelocity m_MeasuredVelocity;
};
