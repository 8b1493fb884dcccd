/*
 * Registers the request and the listener under the player's names; through Invoke, the player
 * reaches the function that Request has stored.
 */
#include "ScriptClasses/AsyncGPUReadback.h"

namespace QuarnEngine::Rendering
{

static const auto s_Request =
    Class<AsyncGPUReadbackRequest>("QuarnEngine.Rendering.AsyncGPUReadbackRequest", "QuarnEngine.CoreModule.dll");
static const auto s_Listener =
    Class<AsyncGPUReadbackListener>("QuarnEngine.Rendering.AsyncGPUReadbackListener", "QuarnEngine.CoreModule.dll")
        .Method("Invoke", &AsyncGPUReadbackListener::Invoke);

} // namespace QuarnEngine::Rendering
