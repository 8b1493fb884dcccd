/*
 * Drives a visual effect's spawner from script callbacks and checks what they may read and set.
 * OnPlay keeps the pointers it gets in file-wide variables, and OnUpdate uses the attribute among
 * them. The static checks go by the first effect the manager lists. UseWhatIsGone needs OnPlay to
 * have run, and only makes sense once the state and values are no longer valid.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/VisualEffects.h"

using namespace QuarnEngine;
using namespace QuarnEngine::VFX;

namespace
{
VFXSpawnerState* s_State;
VFXExpressionValues* s_Values;
VFXEventAttribute* s_Attribute;

/// Spawns as many drops with each update as it is high.
struct Fountain : VFXSpawnerCallbacks
{
    void OnPlay(VFXSpawnerState* state, VFXExpressionValues* values, VisualEffect*)
    {
        Debug::Log("plays");
        s_State = state;
        s_Values = values;
        s_Attribute = state->GetEventAttribute();
    }
    void OnUpdate(VFXSpawnerState* state, VFXExpressionValues* values, VisualEffect*)
    {
        // A Height of 7 asks for seven drops, the number AskState later expects.
        state->SetSpawnCount(values->GetFloat(Shader::PropertyToID("Height")));
        Expect(s_Attribute->GetFloat(Shader::PropertyToID("spawnCount")) == 7);
        // Asking for a value as another type throws, except for a texture, which comes back null.
        ExpectThrows<System::ArgumentException>([&] { values->GetInt(Shader::PropertyToID("Width")); });
        ExpectThrows<System::ArgumentException>([&] { values->GetVector3(Shader::PropertyToID("Height")); });
        ExpectThrows<System::ArgumentException>([&] { values->GetAnimationCurve(0, nullptr); });
        Expect(!values->GetTexture(Shader::PropertyToID("Height")));
    }
    void OnStop(VFXSpawnerState*, VFXExpressionValues*, VisualEffect*) { Debug::Log("stops"); }
};

const auto s_Fountain = Class<Fountain, VFXSpawnerCallbacks>("Game.Fountain")
                            .Method("OnPlay", &Fountain::OnPlay)
                            .Method("OnUpdate", &Fountain::OnUpdate)
                            .Method("OnStop", &Fountain::OnStop);

VisualEffect* GetEffect()
{
    return (*VFXManager::GetComponents())[0];
}

void Listen()
{
    GetEffect()->outputEventReceived = [](VisualEffect*, int32_t name, VFXEventAttribute* attribute)
    {
        Expect(name == Shader::PropertyToID("Told"));
        Debug::Log("Told " + std::to_string(int(attribute->GetFloat(Shader::PropertyToID("spawnCount")))));
    };
}

void AskState()
{
    auto* const state = New<VFXSpawnerState>();
    // A state made by a script starts with loop count -1 and zeros, until GetSpawnSystemInfo fills
    // it.
    Expect(state->GetLoopCount() == -1 && state->GetLoopState() == 0 && state->GetSpawnCount() == 0);
    GetEffect()->GetSpawnSystemInfo("Sparks", state);
    Expect(state->GetSpawnCount() == 7 && !state->IsNewLoop());
    state->SetTotalTime(3);
    state->SetLoopState(2);
    // The 3 set as total time is not kept, while the loop state is.
    Expect(state->GetTotalTime() == 0 && state->GetLoopState() == 2);
    state->Dispose();
}

void UseWhatIsGone()
{
    ExpectThrows<System::ArgumentNullException>([] { s_State->GetSpawnCount(); });
    ExpectThrows<System::ArgumentNullException>([] { s_Values->GetFloat(Shader::PropertyToID("Height")); });
    // Unlike state and values, the attribute can still be written to and is disposed of here.
    s_Attribute->SetFloat(Shader::PropertyToID("spawnCount"), 5);
    s_Attribute->Dispose();
}

const auto s_Checks = Class<void>("Game.FountainChecks")
                          .StaticMethod("Listen", &Listen)
                          .StaticMethod("AskState", &AskState)
                          .StaticMethod("UseWhatIsGone", &UseWhatIsGone);
} // namespace
