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
} // namespace

void RegisterModule_Core()
{
    // Provisional: the core module's internal calls are missing.
    static Module module{.requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
