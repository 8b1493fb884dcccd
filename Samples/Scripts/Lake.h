#pragma once

#include "Host/ScriptClasses/VisualEffects.h"
#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// From a jetty, people let lanterns go.
struct Lake : MonoBehaviour
{
    // Set in the scene.
    VFX::VisualEffectAsset* effect = nullptr;
    VFX::VisualEffect* lanterns = nullptr;
    VFX::VisualEffect* mirrored = nullptr;

    IEnumerator* LetLanternsGo();
};
} // namespace Lanterns
