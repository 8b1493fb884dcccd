#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/VisualEffects.h"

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
