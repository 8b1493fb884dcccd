/*
 * Ties the C++ shader and ray tracing types to the names of their script classes and to the
 * assembly that holds them. The constants are not read again here: what counts is that they are
 * built during static initialisation.
 */
#include "ScriptClasses/Shaders.h"

#include "ScriptClasses/RayTracing.h"

namespace QuarnEngine
{

static const auto s_Shader =
    Class<Shader, Object>("QuarnEngine.Shader", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();
static const auto s_ComputeShader =
    Class<ComputeShader, Object>("QuarnEngine.ComputeShader", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();
static const auto s_RayTracingShader =
    Class<RayTracingShader, Object>("QuarnEngine.Experimental.Rendering.RayTracingShader", "QuarnEngine.CoreModule.dll")
        .ConstructedAtBirth();
static const auto s_RayTracingAccelerationStructure = Class<RayTracingAccelerationStructure>(
    "QuarnEngine.Experimental.Rendering.RayTracingAccelerationStructure", "QuarnEngine.CoreModule.dll");
static const auto s_RayTracingInstanceMaterialCRC = Class<RayTracingInstanceMaterialCRC>(
    "QuarnEngine.Experimental.Rendering.RayTracingInstanceMaterialCRC", "QuarnEngine.CoreModule.dll");
// Its constructor calls the engine to create the collection, while those of Shader and
// ComputeShader are empty.
static const auto s_ShaderVariantCollection =
    Class<ShaderVariantCollection, Object>("QuarnEngine.ShaderVariantCollection", "QuarnEngine.CoreModule.dll");

} // namespace QuarnEngine
