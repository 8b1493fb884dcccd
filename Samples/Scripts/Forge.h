#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Particles.h"

namespace Lanterns
{
/// Sparks over a smith's fire.
struct Forge : MonoBehaviour
{
    IEnumerator* Work();

    /// Called when a spark has fallen into the trough.
    void OnParticleTrigger() { m_HasHissed = true; }

private:
    bool m_HasHissed = false;
};
} // namespace Lanterns
