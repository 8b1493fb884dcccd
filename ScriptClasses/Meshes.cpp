/*
 * Ties the C++ mesh types to their engine names and assembly; of them, only Mesh derives from
 * Object and is marked ConstructedAtBirth.
 */
#include "ScriptClasses/Meshes.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
static const auto s_Mesh = Class<Mesh, Object>("QuarnEngine.Mesh", kAssembly).ConstructedAtBirth();
static const auto s_BoneWeight = Class<BoneWeight>("QuarnEngine.BoneWeight", kAssembly);
static const auto s_CombineInstance = Class<CombineInstance>("QuarnEngine.CombineInstance", kAssembly);

} // namespace QuarnEngine
