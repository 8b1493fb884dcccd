/*
 * Ties the readback request to its script name and module during static initialization.
 */
#include "Host/ScriptClasses/AsyncGPUReadback.h"

namespace QuarnEngine::Rendering
{

static const auto s_Request =
    Class<AsyncGPUReadbackRequest>("QuarnEngine.Rendering.AsyncGPUReadbackRequest", "QuarnEngine.CoreModule.dll");

} // namespace QuarnEngine::Rendering
