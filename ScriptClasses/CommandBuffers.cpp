/*
 * Registers CommandBuffer under its engine name and assembly during static initialisation.
 */
#include "ScriptClasses/CommandBuffers.h"

namespace QuarnEngine::Rendering
{

static const auto s_CommandBuffer =
    Class<CommandBuffer>("QuarnEngine.Rendering.CommandBuffer", "QuarnEngine.CoreModule.dll");

} // namespace QuarnEngine::Rendering
