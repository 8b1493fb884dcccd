#include "ScriptClasses/ReflectionSystem.h"

namespace QuarnEngine
{
namespace
{
constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";

/// The object that the player holds. It stays when the system is replaced by another one.
struct Wrapper : System::Object
{
    RuntimeReflectionSystem* system = nullptr;

    void TickRealtimeProbes(bool& hasUpdated) { hasUpdated = system && system->TickRealtimeProbes(); }
};
const auto s_WrapperClass =
    Class<Wrapper, System::Object>("QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemWrapper",
                                   kAssembly)
        .Method("Internal_ScriptableRuntimeReflectionSystemWrapper_TickRealtimeProbes", &Wrapper::TickRealtimeProbes);

struct BuiltinSystem : RuntimeReflectionSystem
{
    bool TickRealtimeProbes() override
    {
        return CallEngine<"QuarnEngine.Experimental.Rendering.BuiltinRuntimeReflectionSystem::BuiltinUpdate", bool>();
    }
};
const auto s_BuiltinClass =
    Class<BuiltinSystem, System::Object>("QuarnEngine.Experimental.Rendering.BuiltinRuntimeReflectionSystem", kAssembly)
        .StaticMethod("Internal_BuiltinRuntimeReflectionSystem_New",
                      []() -> System::Object* { return New<BuiltinSystem>(); });

Wrapper* GetWrapper()
{
    static Wrapper* s_Wrapper = New<Wrapper>();
    return s_Wrapper;
}

const auto s_SettingsClass =
    Class<void>("QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings", kAssembly)
        .StaticMethod("set_Internal_ScriptableRuntimeReflectionSystemSettings_system", [](System::Object* system)
                      { RuntimeReflectionSystem::Set(static_cast<RuntimeReflectionSystem*>(system)); })
        .StaticMethod("get_Internal_ScriptableRuntimeReflectionSystemSettings_instance",
                      []() -> System::Object* { return GetWrapper(); });
} // namespace

RuntimeReflectionSystem* RuntimeReflectionSystem::Get()
{
    return GetWrapper()->system;
}

void RuntimeReflectionSystem::Set(RuntimeReflectionSystem* system)
{
    GetWrapper()->system = system;
    CallEngine<"QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings::"
               "ScriptingDirtyReflectionSystemInstance">();
}

} // namespace QuarnEngine
