#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Video.h"

namespace Lanterns
{
/// Shows one picture of its film, for the painter, and then all that follow.
struct Cinema : MonoBehaviour
{
    VideoPlayer* projector = nullptr; // set in the scene

    IEnumerator* ShowTheFilm();
};
} // namespace Lanterns
