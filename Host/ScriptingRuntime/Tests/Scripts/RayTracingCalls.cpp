/*
 * Calls the ray tracing script API where no rays can be traced, and expects it to stay quiet
 * rather than fail. Building, culling and dispatching go through without effect, while null
 * arguments and a released structure still throw.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/RayTracing.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
/// Expects one shader, and a device that can't trace rays.
void CheckRays()
{
    auto* structure = New<RayTracingAccelerationStructure>();
    auto* renderer = New<GameObject>("wall")->AddComponent<MeshRenderer>();
    structure->AddInstance(renderer);
    structure->Build();
    // The renderer added above isn't counted, even after the build.
    Expect(structure->GetInstanceCount() == 0);
    const auto results = structure->CullInstances();
    Expect(results.materialsCRC->Length() == 0 && !results.transformsChanged);
    ExpectThrows<System::ArgumentNullException>([=] { structure->AddInstance(nullptr); });

    auto* shaders = CallEngine<"QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", Array<Object*>*>(
        Type::Of<RayTracingShader>());
    // Takes the first loaded shader without checking the length, so one must be loaded before this
    // runs.
    auto* shader = static_cast<RayTracingShader*>((*shaders)[0]);
    const int32_t property = Shader::PropertyToID("_Scene");
    Expect(shader->GetMaxRecursionDepth() == 1);
    shader->SetFloat(property, 2);
    shader->SetAccelerationStructure(property, structure);
    shader->Dispatch("Main", 4, 4, 1);
    ExpectThrows<System::ArgumentNullException>([=] { shader->SetTexture(property, nullptr); });

    structure->Release();
    // A second release is harmless. Afterwards the structure counts as null, both as the object
    // called and as an argument.
    structure->Release();
    ExpectThrows<System::ArgumentNullException>([=] { structure->GetInstanceCount(); });
    ExpectThrows<System::ArgumentNullException>([=] { shader->SetAccelerationStructure(property, structure); });
}

const auto s_RayTracingCalls = Class<void>("Game.RayTracingCalls").StaticMethod("CheckRays", &CheckRays);
} // namespace
