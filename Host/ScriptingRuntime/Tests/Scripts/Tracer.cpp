#include "Host/ScriptingRuntime/Script.h"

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

} // namespace
