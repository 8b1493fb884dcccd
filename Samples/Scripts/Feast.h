#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Particles.h"

namespace Lanterns
{
/// Lanterns rise around a fountain.
struct Feast : MonoBehaviour
{
    // Set in the scene.
    ParticleSystem* moth = nullptr;
    ParticleSystem* fountain = nullptr;
    ParticleSystem* lanterns = nullptr;

    IEnumerator* Celebrate();

private:
    void LetMothFly();
};
} // namespace Lanterns
