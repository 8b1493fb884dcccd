#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

/// Hands every message it gets to the test, which may then do anything that a script may: the test registers the
/// internal call "Game.Tracer::Call" (receiver, name of the message).
struct Tracer : MonoBehaviour
{
    int32_t number = 0; // tells tracers apart

    template <const char* kName>
    void Call()
    {
        static InternalCall<void(Tracer*, String*)> s_Call("Game.Tracer::Call");
        s_Call(this, String::New(kName));
    }
};

struct TracerDeclaration
{
    TracerDeclaration()
    {
        static constexpr char kAwake[] = "Awake", kOnEnable[] = "OnEnable", kStart[] = "Start", kUpdate[] = "Update",
                              kFixedUpdate[] = "FixedUpdate", kLateUpdate[] = "LateUpdate", kOnDisable[] = "OnDisable",
                              kOnDestroy[] = "OnDestroy", kOnApplicationQuit[] = "OnApplicationQuit",
                              kCustom[] = "Custom";
        Class<Tracer, MonoBehaviour> declared("Game.Tracer");
        declared.Field("number", &Tracer::number);
        Add<kAwake, kOnEnable, kStart, kUpdate, kFixedUpdate, kLateUpdate, kOnDisable, kOnDestroy, kOnApplicationQuit,
            kCustom>(declared);
    }

    template <const char*... kNames>
    void Add(Class<Tracer, MonoBehaviour>& declared)
    {
        (declared.Method(kNames, &Tracer::Call<kNames>), ...);
    }
} s_Tracer;

/// One that draws after each camera.
struct DrawingTracer : Tracer
{
    void OnRenderObject()
    {
        static InternalCall<void(Tracer*, String*)> s_Call("Game.Tracer::Call");
        s_Call(this, String::New("OnRenderObject"));
    }
};
const auto s_DrawingTracer = Class<DrawingTracer, Tracer>("Game.DrawingTracer");

/// One that holds on to an asset and to a game object of its scene.
struct Keeper : Tracer
{
    TextAsset* note = nullptr;
    GameObject* house = nullptr;

    void Tell(const char* what)
    {
        static InternalCall<void(Tracer*, String*)> s_Call("Game.Tracer::Call");
        s_Call(this, String::New(what));
    }
    void LateUpdate()
    {
        if (!Object::Exists(note) || note->GetText() != "A note.")
            Tell("HasNoNote");
    }
    IEnumerator* Visit()
    {
        co_yield SceneManager::LoadSceneAsync("Forest", true);
        Tell("Arrives");
        co_yield nullptr;
        co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Forest"));
        Tell("Returns");
    }
};
const auto s_Keeper = Class<Keeper, Tracer>("Game.Keeper")
                          .Field("note", &Keeper::note)
                          .Field("house", &Keeper::house)
                          .Method("LateUpdate", &Keeper::LateUpdate)
                          .Method("Visit", &Keeper::Visit);

/// An asset that tells of its end in the same way.
struct AssetTracer : ScriptableObject
{
    void OnDestroy()
    {
        static InternalCall<void(Object*, String*)> s_Call("Game.Tracer::Call");
        s_Call(this, String::New("OnDestroy"));
    }
};
const auto s_AssetTracer =
    Class<AssetTracer, ScriptableObject>("Game.AssetTracer").Method("OnDestroy", &AssetTracer::OnDestroy);

/// Answers messages of the engine, and tells the test what came with them.
struct Ear : MonoBehaviour
{
    void Tell(const std::string& text)
    {
        static InternalCall<void(Ear*, String*)> s_Call("Game.Tracer::Call");
        s_Call(this, String::New(text));
    }
    void OnJointBreak(float force) { Tell("OnJointBreak" + std::to_string(int(force * 10))); }
    void OnAnimatorIK(int32_t layer) { Tell("OnAnimatorIK" + std::to_string(layer)); }
    void OnParticleTrigger() { Tell("OnParticleTrigger"); }
    void OnCollisionEnter2D(System::Object* collision) { Tell(collision ? "Hit" : "Miss"); }
    IEnumerator* OnParticleCollision(GameObject* other)
    {
        Tell("Hears" + other->GetName());
        co_yield nullptr;
        Tell("Remembers");
    }
};
const auto s_Ear = Class<Ear, MonoBehaviour>("Game.Ear");

/// None of its methods has the signature that the message of that name needs. This build has no message OnGhost at all.
struct Misfit : MonoBehaviour
{
    IEnumerator* Update() { co_yield nullptr; }
    void Awake(int32_t number) {}
    void OnAudioFilterRead(Array<float>* samples) {}
    void OnAnimatorIK(String* layer) {}
    void OnJointBreak(float force, float torque) {}
    void OnParticleTrigger(int32_t number) {}
    void OnGhost(String* ghost) {}
};
const auto s_Misfit = Class<Misfit, MonoBehaviour>("Game.Misfit").Method("OnGhost", &Misfit::OnGhost);

} // namespace
