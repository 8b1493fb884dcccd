#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Audio.h"
#include "ScriptClasses/Renderers.h"

namespace Lanterns
{
/// What comes from far away. The environment variables POST_OFFICE and STRANGER tell from where.
struct Post : MonoBehaviour
{
    AudioSource* musicBox = nullptr;
    MeshFilter* present = nullptr;

    IEnumerator* Arrive();

private:
    IEnumerator* ReadLetter(std::string sender);
};
} // namespace Lanterns
