/*
 * Declares Light and RenderSettings, with their parents and assembly, through static objects built
 * while the library loads.
 */
#include "Host/ScriptingRuntime/Lights.h"

namespace QuarnEngine
{

static const auto s_Light =
    Class<Light, Behaviour>("QuarnEngine.Light", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();
static const auto s_RenderSettings =
    Class<RenderSettings, Object>("QuarnEngine.RenderSettings", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();

} // namespace QuarnEngine
