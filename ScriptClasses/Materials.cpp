/*
 * Registers both material types; only Material is ConstructedAtBirth, as a property block's
 * constructor fetches its own engine pointer.
 */
#include "ScriptClasses/Materials.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
static const auto s_Material = Class<Material, Object>("QuarnEngine.Material", kAssembly).ConstructedAtBirth();
static const auto s_PropertyBlock = Class<MaterialPropertyBlock>("QuarnEngine.MaterialPropertyBlock", kAssembly);

} // namespace QuarnEngine
