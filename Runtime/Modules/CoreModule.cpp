/*
 * Registers the core's script calls and its component requirements as one module, through the same
 * callbacks list that takes modules in general.
 */
#include "Runtime/Export/InternalCalls.h"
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
    // Static, so that the module still exists after this function returns; a second call would add
    // the same object again.
    static Module module{.registerInternalCalls = &CoreInternalCalls::BindAll, .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
