#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Animation.h"
#include "ScriptClasses/Animators.h"
#include "ScriptClasses/PlayableDirector.h"
#include "ScriptClasses/Renderers.h"

namespace Lanterns
{
/// Stands on the state in which a puppet walks.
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

/// Lifts a paper lantern as long as it is played.
struct Ascent : PlayableBehaviour
{
    void OnBehaviourPlay(PlayableHandle, FrameData) { Tell("A paper lantern is let go, and a moth flies after it."); }
    void ProcessFrame(PlayableHandle playable, FrameData, System::Object*);

    Transform* lantern = nullptr;
};
struct AscentAsset : PlayableAsset
{
    PlayableHandle CreatePlayable(PlayableGraph graph, GameObject* owner) override;
    double GetDuration() override { return 2; }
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
    PlayableDirector* SendUpLantern();
    Animator* Carve(const char* name, MeshRenderer* box, float height, float x, bool isCrooked);
};
} // namespace Lanterns
