/*
 * Declares the shader classes to the runtime under their names in the engine's core module, while
 * the library's static variables are initialized at loading.
 */
#include "Host/ScriptingRuntime/Shaders.h"

namespace QuarnEngine
{

static const auto s_Shader =
    Class<Shader, Object>("QuarnEngine.Shader", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();
static const auto s_ComputeShader =
    Class<ComputeShader, Object>("QuarnEngine.ComputeShader", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();
static const auto s_ShaderVariantCollection =
    Class<ShaderVariantCollection, Object>("QuarnEngine.ShaderVariantCollection", "QuarnEngine.CoreModule.dll");

} // namespace QuarnEngine
