#pragma once

#include "Host/ScriptClasses/Navigation.h"
#include "Host/ScriptClasses/Particles.h"
#include "Host/ScriptClasses/Terrain.h"
#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// The sign of an inn. Writes its name, and has a goat walk through the garden.
struct Island : MonoBehaviour
{
    // Set in the scene.
    Terrain* ground = nullptr;
    Transform* wall = nullptr;
    ParticleSystem* fire = nullptr;
    Transform* goat = nullptr;

    IEnumerator* Visit();

    /// The menu hangs beside the picture.
    void OnGUI();

private:
    void WriteName();
    void HangUpPennant();
    void BuildPaths();
    IEnumerator* WalkAround();
};
} // namespace Lanterns
