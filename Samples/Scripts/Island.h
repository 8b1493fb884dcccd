#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Navigation.h"
#include "ScriptClasses/Particles.h"
#include "ScriptClasses/Terrain.h"

namespace Lanterns
{
/// The sign of an inn. Writes its name, and has animals walk over the hill.
struct Island : MonoBehaviour
{
    // Set in the scene.
    Terrain* ground = nullptr;
    Transform* wall = nullptr;
    ParticleSystem* fire = nullptr;
    Transform* goat = nullptr;
    MeshRenderer* sheep = nullptr; // pieces to be copied
    MeshRenderer* plank = nullptr;

    IEnumerator* Visit();

    /// The menu hangs beside the picture.
    void OnGUI();

private:
    void WriteName();
    void HangUpPennant();
    void DigForTreasure();
    void BuildPaths();
    IEnumerator* WalkAround();
    IEnumerator* CrossTheDitch();
    IEnumerator* CallTheSheep();

    /// A place on the hill's top, seen from its middle.
    Vector3 GetPlace(float east, float north);
};
} // namespace Lanterns
