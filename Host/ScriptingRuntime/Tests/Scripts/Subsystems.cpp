#include "ScriptClasses/Subsystems.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;
using Subsystems::ExampleSubsystem;
using Subsystems::ExampleSubsystemDescriptor;

namespace
{
IntegratedSubsystem* s_Kept;

void Use()
{
    auto* const descriptors = SubsystemManager::GetSubsystemDescriptors<ExampleSubsystemDescriptor>();
    Expect(descriptors->Count() == 2);
    ExampleSubsystemDescriptor* const first = (*descriptors)[0];
    Expect(first->GetId() == "lamp" && first->SupportsEditorMode() && !first->DisablesBackbufferMSAA());
    Expect(!first->HasStereoscopicBackbuffer() && first->UsesPBufferEGL());

    IntegratedSubsystem* const lamp = first->Create();
    Expect(lamp && first->Create() == lamp && !lamp->IsRunning());
    Expect(SubsystemManager::GetSubsystems<ExampleSubsystem>()->Count() == 1);
    Expect(!As<ExampleSubsystem>(lamp)->GetBool());
    Expect(lamp->Start() == 0 && lamp->IsRunning());
    lamp->Stop();
    Expect(!lamp->IsRunning() && lamp->Start() == 0);
    lamp->Destroy();
    ExpectThrows<System::ArgumentNullException>([&] { lamp->Start(); });
    lamp->Destroy();
    Expect(SubsystemManager::GetAllSubsystems()->Count() == 0);

    Expect(!(*descriptors)[1]->Create()); // nobody serves it
    s_Kept = first->Create();
    Expect(s_Kept && s_Kept != lamp && s_Kept->Start() == 0);
}

void UseWhatIsGone()
{
    ExpectThrows<System::ArgumentNullException>([] { s_Kept->Stop(); });
    Expect(SubsystemManager::GetAllSubsystems()->Count() == 0);
    Expect(SubsystemManager::GetAllSubsystemDescriptors()->Count() == 2);
}
const auto s_Calls = Class<void, System::Object>("Game.Subsystems")
                         .StaticMethod("Use", &Use)
                         .StaticMethod("UseWhatIsGone", &UseWhatIsGone);
} // namespace
