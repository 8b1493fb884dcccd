/*
 * Misbehaves on purpose inside a running game. Each callback of Vandal goes through Act, which
 * looks up the deed from the command line in kDeeds and does it on the spot, in the middle of
 * whatever the player is doing. Constable lives through scene changes and quits with 20 in its
 * twentieth frame. Deeds that set off further callbacks count themselves, so that they come to an
 * end.
 */
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
/// Does the deed that the command line names, whenever the player calls: "-deed destroy", with "-when Awake" only then.
struct Vandal : MonoBehaviour
{
    int32_t deeds = 0;

    void Awake() { Act("Awake"); }
    void OnEnable() { Act("OnEnable"); }
    void Start()
    {
        // The bell is found by its name, so OnBell has to be registered with the class at the end.
        Invoke("OnBell", 0.001F);
        StartCoroutine(Stroll());
        Act("Start");
    }
    void FixedUpdate() { Act("FixedUpdate"); }
    void Update() { Act("Update"); }
    void LateUpdate() { Act("LateUpdate"); }
    void OnBell() { Act("OnBell"); }
    void OnTransformChildrenChanged() { Act("OnTransformChildrenChanged"); }
    void OnApplicationFocus(bool) { Act("OnApplicationFocus"); }
    void OnApplicationPause(bool) { Act("OnApplicationPause"); }
    void OnApplicationQuit() { Act("OnApplicationQuit"); }
    void OnDisable() { Act("OnDisable"); }
    void OnDestroy() { Act("OnDestroy"); }

private:
    IEnumerator* Stroll()
    {
        for (;;)
        {
            // Waiting comes first, so that the first deed is done from the running coroutine and
            // not from within Start.
            co_yield nullptr;
            Act("Stroll");
        }
    }

    void Act(std::string_view when);
};

/// Ends the game after some frames, unless the deed has done so.
struct Constable : MonoBehaviour
{
    static void Begin() { Object::DontDestroyOnLoad(New<GameObject>("Constable")->AddComponent<Constable>()); }

    void Update()
    {
        // Compared with ==, so it asks only once, even if frames go on after that.
        if (++m_Frames == 20)
            Application::Quit(20);
    }

private:
    int32_t m_Frames = 0;
};

template <class Function>
void ForAllOthers(Function function)
{
    Array<Transform*>* all = Object::FindObjectsOfType<Transform>(true);
    // The list is made beforehand, and a deed may take others along, such as the children of what
    // it destroys at once. Each one is therefore checked again before it is touched. The Constable
    // is spared, or nobody would end the game.
    for (uintptr_t i = 0; i < all->Length(); ++i)
        if (Object::Exists((*all)[i]) && (*all)[i]->GetName() != "Constable")
            function((*all)[i]->GetGameObject());
}

struct Deed
{
    const char* name;
    void (*act)(Vandal* self);
};
// Copies and newly loaded scenes bring vandals whose own count starts at 0, so these deeds need a
// count that all share.
int32_t s_Deeds = 0; // of the kinds that would go on forever

const Deed kDeeds[] = {
    {"throw", [](Vandal*) { Throw<System::InvalidOperationException>("on purpose"); }},
    {"follow-null", [](Vandal*) { static_cast<Vandal*>(nullptr)->deeds = 1; }},
    {"destroy", [](Vandal*) { ForAllOthers([](GameObject* other) { Object::Destroy(other); }); }},
    {"destroy-at-once", [](Vandal*) { ForAllOthers([](GameObject* other) { Object::DestroyImmediate(other); }); }},
    {"destroy-itself", [](Vandal* self) { Object::DestroyImmediate(self); }},
    {"switch",
     [](Vandal* self)
     {
         // Switching calls OnDisable or OnEnable, which act again before SetActive returns. The
         // count ends this after 99 switches.
         if (++self->deeds < 100)
             self->GetGameObject()->SetActive(!self->GetGameObject()->IsActiveSelf());
     }},
    {"copy",
     [](Vandal* self)
     {
         if (++s_Deeds < 100)
             Object::Instantiate(self->GetGameObject(), self->GetTransform());
     }},
    {"load",
     [](Vandal*)
     {
         if (++s_Deeds < 100)
             SceneManager::LoadScene("Street");
     }},
    {"load-for-ever",
     [](Vandal* self)
     {
         // Each vandal loads only once, in its first callback, but the new scene has new vandals
         // who do the same. Only the Constable ends it.
         if (self->deeds++ == 0) // in Awake
             SceneManager::LoadScene("Street");
     }},
    {"load-more",
     [](Vandal*)
     {
         if (++s_Deeds < 100)
             SceneManager::LoadSceneAsync("Street", true);
     }},
    {"unload", [](Vandal*) { SceneManager::UnloadSceneAsync(SceneManager::GetSceneAt(0)); }},
    {"clean-up", [](Vandal*) { Resources::UnloadUnusedAssets(); }},
    {"quit", [](Vandal*) { Application::Quit(20); }},
    {"refuse-to-quit",
     [](Vandal*)
     {
         // The check throws instead of giving an answer, and the game is still expected to end
         // with 20.
         Application::SetQuitCheck([]() -> bool { Throw<System::InvalidOperationException>("on purpose"); });
         Application::Quit(20);
     }},
};

void Vandal::Act(std::string_view when)
{
    // Without "-when", every callback does the deed.
    const std::string chosen = Application::GetCommandLineValue("when");
    if (!chosen.empty() && chosen != when)
        return;
    // Names differ, so one deed at most is done. The vandal may be gone afterwards; the rest of
    // the loop doesn't touch it.
    for (const Deed& deed : kDeeds)
        if (Application::GetCommandLineValue("deed") == deed.name)
            deed.act(this);
}

const auto s_Vandal = Class<Vandal, MonoBehaviour>("Game.Vandal").Method("OnBell", &Vandal::OnBell);
const auto s_Constable = Class<Constable, MonoBehaviour>("Game.Constable").StaticMethod("Begin", &Constable::Begin);
} // namespace
