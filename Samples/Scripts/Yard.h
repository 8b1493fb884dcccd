#pragma once

#include "Host/ScriptingRuntime/Joints.h"
#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// Lies in the garden behind a wall, and hears what falls into it.
struct Yard : MonoBehaviour
{
    // Set in the scene.
    Transform* wall = nullptr;
    HingeJoint* ball = nullptr;

    /// An iron ball swings against the wall.
    IEnumerator* TearDownTheWall();

    void OnTriggerEnter() { m_HasStoneFallen = true; }

private:
    int32_t CountFallenStones() const;

    bool m_HasStoneFallen = false;
};
} // namespace Lanterns
