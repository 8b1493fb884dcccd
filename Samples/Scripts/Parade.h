#pragma once

#include "Host/ScriptingRuntime/Animation.h"
#include "Host/ScriptingRuntime/Animators.h"
#include "Host/ScriptingRuntime/Renderers.h"
#include "Samples/Scripts/Story.h"

namespace Lanterns
{
/// On the state in which a puppet walks.
struct Step : StateMachineBehaviour
{
    void OnStateEnter(Animator* puppet, AnimatorStateInfo, int32_t)
    {
        Tell("The %s puppet begins to walk.", puppet->GetName().c_str());
    }
};

/// Opens by a clip.
struct Gate : MonoBehaviour
{
    void OnCreak() { Tell("The gate creaks."); }
    void Open();
};

/// Hangs over the gate.
struct GateLamp : MonoBehaviour
{
    void OnEnable() { Tell("A lamp is lit over it."); }
};

/// Two puppets of different size, who have learned one way to walk.
struct Parade : MonoBehaviour
{
    // Set in the scene.
    Array<MeshRenderer*>* wood = nullptr; // boxes from which puppets are cut
    RuntimeAnimatorController* walk = nullptr;
    Gate* gate = nullptr;

    IEnumerator* March();

private:
    Animator* Carve(const char* name, MeshRenderer* box, float height, float x, bool isCrooked);
};
} // namespace Lanterns
