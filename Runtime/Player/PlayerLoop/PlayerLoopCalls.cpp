#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Player/PlayerLoop/NativePlayerLoopSystem.h"

template <auto getLoop>
static ScriptingArrayPtr GetLoop()
{
    const std::span<const NativePlayerLoopSystem> nodes = getLoop();
    const ScriptingArrayPtr array =
        scripting_array_new(GetCoreScriptingClasses().PlayerLoopSystemInternal, nodes.size());
    PlayerLoopSystemInternal* system = GetScriptingArrayElements<PlayerLoopSystemInternal>(array);
    for (const NativePlayerLoopSystem& node : nodes)
    {
        if (node.type)
            StoreScriptingReference(&system->type, scripting_class_get_object(node.type));
        StoreScriptingReference(&system->updateDelegate, node.updateDelegate.Resolve());
        system->updateFunction = node.updateFunction;
        system->loopConditionFunction = node.loopConditionFunction;
        system->numSubSystems = int32_t(node.numSubSystems);
        ++system;
    }
    return array;
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&GetLoop<&GetDefaultPlayerLoop>>(
            "QuarnEngine.LowLevel.PlayerLoop::GetDefaultPlayerLoopInternal");
        BindInternalCall<&GetLoop<&GetCurrentPlayerLoop>>(
            "QuarnEngine.LowLevel.PlayerLoop::GetCurrentPlayerLoopInternal");
        BindInternalCall("QuarnEngine.LowLevel.PlayerLoop::SetPlayerLoopInternal",
                         [](std::span<const PlayerLoopSystemInternal> systems) { SetPlayerLoop(systems); });
    });
