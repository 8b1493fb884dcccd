#include "ScriptClasses/XRMeshes.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
XRMeshSubsystem* GetSubsystem()
{
    return (*SubsystemManager::GetSubsystems<XRMeshSubsystem>())[0];
}

std::string Describe(const MeshGenerationResult& result)
{
    return "mesh " + std::to_string(result.meshId.words[0]) + ": status " + std::to_string(result.status) +
           ", attributes " + std::to_string(result.attributes) + ", time " + std::to_string(result.timestamp) + ", x " +
           std::to_string(int(result.position.x)) +
           (result.mesh ? ", " + std::to_string(result.mesh->GetVertexCount()) + " vertices" : "");
}

/// Makes a delegate that logs what it gets.
System::Object* MakeDelegate()
{
    return New<XRMeshSubsystem::Delegate>([](const MeshGenerationResult& result) { Debug::Log(Describe(result)); });
}

/// Makes a delegate that asks for the next mesh, and ends the subsystem before that can come.
System::Object* MakeGreedyDelegate()
{
    return New<XRMeshSubsystem::Delegate>(
        [subsystem = GetSubsystem()](const MeshGenerationResult& result) // others keep it alive
        {
            Debug::Log(Describe(result));
            const auto log = [](const MeshGenerationResult& next) { Debug::Log("next " + Describe(next)); };
            subsystem->GenerateMeshAsync(result.meshId, nullptr, nullptr, 0, log);
            subsystem->Destroy();
        });
}

void LogInfos()
{
    auto* const infos = New<List<MeshInfo>>();
    if (!GetSubsystem()->TryGetMeshInfos(infos))
        return Debug::Log("no infos");
    std::string text;
    for (const MeshInfo& info : *infos)
        text += std::to_string(info.meshId.words[0]) + ":" + std::to_string(info.changeState) + ":" +
                std::to_string(info.priorityHint) + " ";
    Debug::Log(text);
}

void Use()
{
    XRMeshSubsystem* const subsystem = GetSubsystem();
    Expect(subsystem->GetMeshInfos()->Length() == 2 && subsystem->GetMeshDensity() == 1);
    subsystem->SetMeshDensity(-5);
    Expect(subsystem->GetMeshDensity() == -5);
    Expect(subsystem->SetBoundingVolume({1, 2, 3}, {4, 5, 6}));
    const std::vector<MeshTransform> transforms = subsystem->GetUpdatedMeshTransforms();
    Expect(transforms.size() == 2 && transforms[1].bytes[63] == 'z');
}

const auto s_Calls = Class<void, System::Object>("Game.XRMeshes")
                         .StaticMethod("MakeDelegate", &MakeDelegate)
                         .StaticMethod("MakeGreedyDelegate", &MakeGreedyDelegate)
                         .StaticMethod("LogInfos", &LogInfos)
                         .StaticMethod("Use", &Use);
} // namespace
