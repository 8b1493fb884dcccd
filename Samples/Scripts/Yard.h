#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Cloth.h"
#include "ScriptClasses/Vehicles.h"

namespace Lanterns
{
/// Lies in the garden behind a wall, and hears what falls into it.
struct Yard : MonoBehaviour
{
    // Set in the scene.
    Transform* wall = nullptr;
    HingeJoint* ball = nullptr;
    Rigidbody* cart = nullptr;
    Cloth* flag = nullptr;

    /// An iron ball swings against the wall.
    IEnumerator* TearDownTheWall();

    void OnTriggerEnter(Collider* other)
    {
        (other->GetAttachedRigidbody() == cart ? m_HasCartArrived : m_HasStoneFallen) = true;
    }

private:
    IEnumerator* BringTheCart();
    void DriveCart(float motorTorque, float brakeTorque);
    int32_t CountFallenStones() const;
    bool IsFlagWaving() const;

    bool m_HasStoneFallen = false;
    bool m_HasCartArrived = false;
};
} // namespace Lanterns
