/*
 * Ties GPUCacheSetting, registered without a base, and Resolver, a System::Object, to their script
 * names as the program loads.
 */
#include "ScriptClasses/VirtualTexturing.h"

namespace QuarnEngine::Rendering::VirtualTexturing
{

static constexpr char kAssembly[] = "QuarnEngine.VirtualTexturingModule.dll";

static const auto s_GPUCacheSetting =
    Class<GPUCacheSetting>("QuarnEngine.Rendering.VirtualTexturing.GPUCacheSetting", kAssembly);
static const auto s_Resolver =
    Class<Resolver, System::Object>("QuarnEngine.Rendering.VirtualTexturing.Resolver", kAssembly);

} // namespace QuarnEngine::Rendering::VirtualTexturing
