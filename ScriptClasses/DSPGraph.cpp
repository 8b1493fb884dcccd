#include "ScriptClasses/DSPGraph.h"

namespace QuarnEngine
{

static constexpr const char* kAssembly = "Quarn.Audio.DSPGraph.dll";
static const auto s_EventSender = Class<DSPEventSender>("Quarn.Audio.DSPEventSender", kAssembly);
static const auto s_UpdateRequest = Class<DSPUpdateRequest>("Quarn.Audio.DSPUpdateRequest", kAssembly);

} // namespace QuarnEngine
