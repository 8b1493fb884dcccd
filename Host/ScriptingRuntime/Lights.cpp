#include "Host/ScriptingRuntime/Lights.h"

namespace QuarnEngine
{

static const auto s_Light =
    Class<Light, Behaviour>("QuarnEngine.Light", "QuarnEngine.CoreModule.dll").ConstructedAtBirth();

} // namespace QuarnEngine
