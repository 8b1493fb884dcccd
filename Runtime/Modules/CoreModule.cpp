#include "Runtime/Export/ApplicationBindings.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

namespace
{
constexpr ComponentRequirement kRequirements[] = {
    {"Camera", "Transform"},
    {"FlareLayer", "Camera"},
    {"BillboardRenderer", "Transform"},
    {"TrailRenderer", "Transform"},
    {"LineRenderer", "Transform"},
    {"Renderer", "Transform"},
    {"Light", "Transform"},
    {"MeshFilter", "Transform"},
    {"Halo", "Transform"},
    {"SkinnedMeshRenderer", "Transform"},
    {"MeshRenderer", "Transform"},
    {"SpriteRenderer", "Transform"},
    {"SortingGroup", "Transform"},
};

// Provisional: the calls of most classes are missing.
void RegisterInternalCalls()
{
    RegisterApplicationBindings();
}
} // namespace

void RegisterModule_Core()
{
    static Module module{.registerInternalCalls = &RegisterInternalCalls, .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
