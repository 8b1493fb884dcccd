/*
 * Registers the mesh types, the subsystem and its descriptor with the engine, and hands each
 * finished mesh to the function that was given when it was asked for.
 */
#include "ScriptClasses/XRMeshes.h"

namespace QuarnEngine::XR
{

namespace
{
constexpr char kAssembly[] = "QuarnEngine.XRModule.dll";

const auto s_MeshId = Class<MeshId>("QuarnEngine.XR.MeshId", kAssembly);
const auto s_MeshInfo = Class<MeshInfo>("QuarnEngine.XR.MeshInfo", kAssembly);
const auto s_MeshGenerationResult = Class<MeshGenerationResult>("QuarnEngine.XR.MeshGenerationResult", kAssembly);
const auto s_Delegate =
    Class<XRMeshSubsystem::Delegate, System::Object>("QuarnEngine.XR.XRMeshSubsystem/Delegate", kAssembly);
// The subsystem argument isn't needed: the engine returns the Delegate that GenerateMeshAsync
// made, and it carries the caller's function. That function must not be empty, as calling an empty
// std::function throws.
const auto s_XRMeshSubsystem =
    Class<XRMeshSubsystem, IntegratedSubsystem>("QuarnEngine.XR.XRMeshSubsystem", kAssembly)
        .ConstructedAtBirth()
        .Method("InvokeMeshReadyDelegate", [](XRMeshSubsystem*, const MeshGenerationResult& result,
                                              XRMeshSubsystem::Delegate* delegate) { delegate->function(result); });
const auto s_XRMeshSubsystemDescriptor = Class<XRMeshSubsystemDescriptor, IntegratedSubsystemDescriptor>(
                                             "QuarnEngine.XR.XRMeshSubsystemDescriptor", kAssembly)
                                             .ConstructedAtBirth();
} // namespace

} // namespace QuarnEngine::XR
