#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Sprites.h"

namespace Lanterns
{
/// Two puppets under a moon that has to be brought first.
struct PuppetTheatre : MonoBehaviour
{
    // Set in the scene.
    SpriteRenderer* moon = nullptr;
    SpriteRenderer* moth = nullptr;
    Sprite* grass = nullptr;
    Array<SortingGroup*>* puppets = nullptr;

    /// From now on, skies that are missing come out of their bundles.
    static void BringSkies();
    IEnumerator* Play();

private:
    void RaiseHill();
    void ReleaseMoths();
    void TellWhoIsInFront();
};
} // namespace Lanterns
