#pragma once

#include "Host/ScriptClasses/Video.h"
#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// Shows one picture of its film, for the painter, and then all that follow.
struct Cinema : MonoBehaviour
{
    VideoPlayer* projector = nullptr; // set in the scene

    IEnumerator* ShowTheFilm();
};
} // namespace Lanterns
