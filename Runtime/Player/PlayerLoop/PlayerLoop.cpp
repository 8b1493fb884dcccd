#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/MemoryUsage.h"
#include "Runtime/Player/PlayerLoop/NativePlayerLoopSystem.h"
#include "Runtime/Player/TimeManager.h"

#include <utility>

namespace
{
using LoopCondition = NativePlayerLoopSystem::LoopCondition;

struct Phase
{
    ScriptingClassPtr CoreScriptingClasses::*type;
    PlayerLoopSystem firstSystem;
    LoopCondition loopCondition = nullptr;
};
/// Whether another fixed step is due.
bool FixedUpdatePhaseCondition()
{
    return GetTimeManager().StepFixedTime();
}
constexpr Phase kPhases[] = {
    {&CoreScriptingClasses::TimeUpdate, PlayerLoopSystem::TimeUpdate_WaitForLastPresentationAndUpdateTime},
    {&CoreScriptingClasses::Initialization, PlayerLoopSystem::Initialization_ProfilerStartFrame},
    {&CoreScriptingClasses::EarlyUpdate, PlayerLoopSystem::EarlyUpdate_PollPlayerConnection},
    {&CoreScriptingClasses::FixedUpdate, PlayerLoopSystem::FixedUpdate_ClearLines, &FixedUpdatePhaseCondition},
    {&CoreScriptingClasses::PreUpdate, PlayerLoopSystem::PreUpdate_PhysicsUpdate},
    {&CoreScriptingClasses::Update, PlayerLoopSystem::Update_ScriptRunBehaviourUpdate},
    {&CoreScriptingClasses::PreLateUpdate, PlayerLoopSystem::PreLateUpdate_AIUpdatePostScript},
    {&CoreScriptingClasses::PostLateUpdate, PlayerLoopSystem::PostLateUpdate_PlayerSendFrameStarted},
};

constexpr ScriptingClassPtr CoreScriptingClasses::*kSystemTypes[] = {
#define ENGINE_SYSTEM_TYPE(phase, system) &CoreScriptingClasses::phase##_##system,
    PLAYER_LOOP_SYSTEMS(ENGINE_SYSTEM_TYPE)
#undef ENGINE_SYSTEM_TYPE
};

struct PlayerLoopState
{
    NativePlayerLoopSystem defaultLoop[1 + std::size(kPhases) + kPlayerLoopSystemCount];
    dynamic_array<NativePlayerLoopSystem> scriptLoops[2];
    uint32_t nextScriptLoop = 0;                     // for scripts to set: the other one may be running
    const NativePlayerLoopSystem* current = nullptr; // null until the default loop exists
    const NativePlayerLoopSystem* pending = nullptr; // takes over when the next frame begins
    bool isSetFromScripts = false;
    bool isRunning = false;
    bool skipsRendering = false;
};
PlayerLoopState s_State;

std::span<const NativePlayerLoopSystem> GetNodes(const NativePlayerLoopSystem& root)
{
    return {&root, root.numSubSystems + 1};
}

/// Builds it even if it exists: the scripts, and with them the types, may be there only now.
void BuildDefaultPlayerLoop()
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    NativePlayerLoopSystem* node = s_State.defaultLoop;
    *node++ = {.numSubSystems = std::size(s_State.defaultLoop) - 1};
    for (const Phase& phase : kPhases)
    {
        const size_t first = size_t(phase.firstSystem);
        const size_t end = &phase == std::end(kPhases) - 1 ? kPlayerLoopSystemCount : size_t((&phase + 1)->firstSystem);
        *node++ = {
            .numSubSystems = end - first, .type = classes.*phase.type, .loopConditionFunction = phase.loopCondition};
        for (size_t system = first; system < end; ++system)
            *node++ = {.type = classes.*kSystemTypes[system], .updateFunction = &g_PlayerLoopStepTable[system]};
    }
    if (!s_State.current)
        s_State.current = s_State.defaultLoop;
}

/// The phase that runs by itself, before the rest of the frame. Without scripts no phase has a type.
bool IsTimeUpdatePhase(const NativePlayerLoopSystem& node)
{
    return &node == &s_State.defaultLoop[1] || (node.type && node.type == GetCoreScriptingClasses().TimeUpdate);
}

void ExecutePlayerLoop(const NativePlayerLoopSystem& group)
{
    const NativePlayerLoopSystem* end = &group + 1 + group.numSubSystems;
    ResetMainThreadManagedTempMem();
    do
    {
        if (group.loopConditionFunction && !group.loopConditionFunction())
            return;
        ManagedTempMemScope pass(kTrimManagedTempMem);
        for (const NativePlayerLoopSystem* node = &group + 1; node < end; ++node)
        {
            if (node->updateFunction)
            {
                if (const PlayerLoopStep step = *node->updateFunction)
                    step();
            }
            else if (node->updateDelegateInvoke)
            {
                ManagedTempMemScope scope;
                ScriptingInvocation(node->updateDelegate.Resolve(), node->updateDelegateInvoke).Invoke();
            }
            else
            {
                if (!IsTimeUpdatePhase(*node))
                    ExecutePlayerLoop(*node);
                node += node->numSubSystems;
            }
        }
    } while (group.loopConditionFunction);
}

void FreeScriptLoop(dynamic_array<NativePlayerLoopSystem>& loop)
{
    for (NativePlayerLoopSystem& node : loop)
        node.updateDelegate.Release();
    loop.clear_dealloc();
}

bool IsFrameToBeRendered()
{
    if (VRDeviceInterface* vrDevice = GetVRDeviceInterface(); vrDevice && vrDevice->HasEyeTexture())
        return true;
    const int32_t interval = GetRenderFrameInterval();
    return interval <= 1 || (GetTimeManager().GetFrameCount() + 1) % interval == 0;
}
} // namespace

void BeginPlayerLoopFrame()
{
    if (!s_State.current)
        BuildDefaultPlayerLoop();
    if (s_State.pending)
    {
        s_State.nextScriptLoop ^= 1;
        FreeScriptLoop(s_State.scriptLoops[s_State.nextScriptLoop]);
        s_State.current = std::exchange(s_State.pending, nullptr);
    }
    for (const NativePlayerLoopSystem& node : GetNodes(*s_State.current).subspan(1))
        if (IsTimeUpdatePhase(node))
            return ExecutePlayerLoop(node);
}

void PlayerLoop()
{
    if (s_State.isRunning)
    {
        LogError("An abnormal situation has occurred: the PlayerLoop internal function has been called recursively. "
                 "Please contact Customer Support with a sample project so that we can reproduce the problem and "
                 "troubleshoot it.");
        return;
    }
    s_State.isRunning = true;
    DeliverPendingMemoryUsage();
    s_State.skipsRendering = !IsFrameToBeRendered();
    ExecutePlayerLoop(*s_State.current);
    s_State.isRunning = false;
}

bool WillCurrentFrameRender()
{
    return !s_State.skipsRendering;
}

std::span<const NativePlayerLoopSystem> GetDefaultPlayerLoop()
{
    BuildDefaultPlayerLoop();
    return s_State.defaultLoop;
}

std::span<const NativePlayerLoopSystem> GetCurrentPlayerLoop()
{
    const NativePlayerLoopSystem* root = s_State.pending ? s_State.pending : s_State.current;
    return s_State.isSetFromScripts && root ? GetNodes(*root) : GetDefaultPlayerLoop();
}

void SetPlayerLoop(std::span<const PlayerLoopSystemInternal> systems)
{
    dynamic_array<NativePlayerLoopSystem>& loop = s_State.scriptLoops[s_State.nextScriptLoop];
    FreeScriptLoop(loop);
    loop.reserve(systems.size());
    for (const PlayerLoopSystemInternal& system : systems)
    {
        NativePlayerLoopSystem& node =
            loop.emplace_back(NativePlayerLoopSystem{.numSubSystems = uint64_t(int64_t(system.numSubSystems)),
                                                     .updateFunction = system.updateFunction,
                                                     .loopConditionFunction = system.loopConditionFunction});
        if (system.type)
            node.type = scripting_class_from_system_type(system.type);
        if (system.updateDelegate)
        {
            node.updateDelegate.AcquireStrong(system.updateDelegate);
            node.updateDelegateInvoke =
                FindScriptingMethodByName(scripting_object_get_class(system.updateDelegate), "Invoke");
        }
    }
    s_State.pending = loop.empty() ? nullptr : loop.data();
    s_State.isSetFromScripts = true;
}

void ShutdownPlayerLoop()
{
    for (dynamic_array<NativePlayerLoopSystem>& loop : s_State.scriptLoops)
        FreeScriptLoop(loop);
    s_State.current = s_State.pending = nullptr;
    s_State.isSetFromScripts = false;
}
