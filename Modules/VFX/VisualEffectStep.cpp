// One step of an effect, and what scripts have asked for since the last one.

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Expressions/VFXExpressionEvaluator.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Modules/VFX/Values/VFXEventAttribute.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>
#include <bit>
#include <cstring>

enum VisualEffect::CommandType : uint32_t
{
    kSimulate,  ///< the number of steps, and the seconds of each
    kSendEvent, ///< a name, and the number of words behind the command
    kHasPlayed  ///< the initial event, and the steps that belong to it, are done
};

struct VisualEffect::Command
{
    CommandType type;
    uint32_t value;
    uint32_t secondValue;
};

// --- Commands: they follow one another in a buffer ---

void VisualEffect::WriteCommand(const Command& command, const uint32_t* payload)
{
    AlignedGrowableBuffer& commands = m_Commands[m_CurrentCommands];
    *static_cast<Command*>(commands.Append(sizeof(Command), alignof(Command))) = command;
    if (command.type == kSendEvent && command.secondValue != 0)
        std::memcpy(commands.Append(command.secondValue * sizeof(uint32_t), alignof(uint32_t)), payload,
                    command.secondValue * sizeof(uint32_t));
}

void VisualEffect::QueueStart(bool sendInitialEvent)
{
    if (sendInitialEvent)
    {
        const VisualEffectInfo& info = GetAssetData()->GetInfo();
        WriteCommand({kSendEvent, GetInitialEventName().index, 0});
        WriteCommand({kSimulate, info.preWarmStepCount, std::bit_cast<uint32_t>(info.preWarmDeltaTime)});
        m_Flags.forcedStepPending = info.preWarmStepCount != 0;
    }
    WriteCommand({kHasPlayed, 0, 0});
}

void VisualEffect::ClearCommands()
{
    for (AlignedGrowableBuffer& commands : m_Commands)
        commands.Clear();
    m_CommandPlace = m_StepsDone = 0;
    m_Flags.forcedStepPending = false;
}

/// Whether the effect takes commands now. Commands that nobody reads would pile up: an effect that has played starts
/// over when it is switched on again, and one that nobody ever updates never reads them.
bool VisualEffect::TakesCommands() const
{
    constexpr size_t kMostBytes = 1 << 20;
    return HasInstance() && IsVFXSupportedByDevice() && (IsAddedToManager() || m_Flags.state != kPlayed) &&
           m_Commands[m_CurrentCommands].GetSize() < kMostBytes;
}

void VisualEffect::SendEvent(FastPropertyName name, const VFXEventAttribute* attribute)
{
    static const FastPropertyName s_OnPlay("OnPlay");
    if (m_Flags.resetSeedOnPlay && name == s_OnPlay)
        m_CurrentSeed = DrawSeed();
    if (!TakesCommands())
        return;
    const uint32_t* words = attribute ? attribute->GetWords() : nullptr;
    WriteCommand({kSendEvent, name.index, words ? attribute->GetBuffer().GetStride() : 0}, words);
    // Otherwise, an effect that is unseen for long would gather commands, and take long for them once it is seen.
    constexpr size_t kManyBytes = 1 << 14;
    m_Flags.forcedStepPending |= m_Commands[m_CurrentCommands].GetSize() > kManyBytes;
}

void VisualEffect::Simulate(uint32_t stepCount, float stepDeltaTime)
{
    if (stepCount == 0 || !TakesCommands())
        return;
    WriteCommand({kSimulate, stepCount, std::bit_cast<uint32_t>(stepDeltaTime)});
    m_Flags.forcedStepPending = true;
}

void VisualEffect::ProcessCommands(VFXStepParameters& step, VFXUpdateContext& context)
{
    // What scripts ask for while the commands run waits for the next step.
    m_Flags.forcedStepPending = false;
    if (m_Commands[1 - m_CurrentCommands].GetSize() == 0)
        m_CurrentCommands = 1 - m_CurrentCommands;
    AlignedGrowableBuffer& commands = m_Commands[1 - m_CurrentCommands];

    // A frame with more steps would take too long. The others follow a few at a time, while the game goes on.
    uint32_t room = m_StepsDone == 0 ? 4096 : 64;
    while (m_CommandPlace < commands.GetSize())
    {
        Command command;
        std::memcpy(&command, commands.GetData() + m_CommandPlace, sizeof(command));
        if (command.type == kSimulate)
        {
            const uint32_t count = std::min(command.value - m_StepsDone, room);
            RunSteps(count, std::bit_cast<float>(command.secondValue), step, context);
            room -= count;
            m_StepsDone += count;
            if (m_StepsDone < command.value)
            {
                m_Flags.forcedStepPending = true;
                return;
            }
            m_StepsDone = 0;
        }
        m_CommandPlace += sizeof(command);
        if (command.type == kSendEvent)
        {
            const auto* words = reinterpret_cast<const uint32_t*>(commands.GetData() + m_CommandPlace);
            m_CommandPlace += command.secondValue * sizeof(uint32_t);
            SendEventToSystems(FastPropertyName(command.value), words, command.secondValue, step, context);
        }
        else if (command.type == kHasPlayed)
            m_Flags.state = kPlayed;
    }
    commands.Clear();
    m_CommandPlace = 0;
}

void VisualEffect::RunSteps(uint32_t count, float delta, VFXStepParameters& step, VFXUpdateContext& context)
{
    if (count == 0)
        return;
    const VFXStepParameters before = step;
    step.drawsNothing = true;
    step.isLastOfFrame = false;
    step.deltaTime = step.stepDelta = delta;
    step.needsExpressions = true;
    for (uint32_t i = 0; i < count; ++i)
        SimulateStep(kVFXEvaluate | kVFXSimulate, step, context);
    step.drawsNothing = before.drawsNothing;
    step.isLastOfFrame = before.isLastOfFrame;
    step.deltaTime = before.deltaTime;
    step.stepDelta = before.stepDelta;
}

void VisualEffect::SendEventToSystems(FastPropertyName name, const uint32_t* words, uint32_t wordCount,
                                      VFXStepParameters& step, VFXUpdateContext& context)
{
    const dynamic_array<VFXEventDesc>& events = GetAssetData()->GetEvents();
    const auto event =
        std::find_if(events.begin(), events.end(), [&](const VFXEventDesc& desc) { return desc.name == name; });
    if (event == events.end())
        return;
    // Attributes of another asset may be fewer.
    const VFXCPUBuffer& defaults = GetAssetData()->GetDefaultEventAttribute();
    const uint32_t* const record = defaults.GetRecord(0);
    dynamic_array<uint32_t> attributes(record, record + (record ? defaults.GetStride() : 0), kMemTempJobAlloc);
    std::copy_n(words, std::min<size_t>(wordCount, attributes.size()), attributes.data());
    const uint32_t* const given = attributes.empty() ? nullptr : attributes.data();

    for (const uint32_t index : event->playSystems)
        if (VFXSystem* system = FindSystemByIndex(index))
            system->Play(given, step, context);
    for (const uint32_t index : event->stopSystems)
        if (VFXSystem* system = FindSystemByIndex(index))
            system->Stop(given, step, context);
    for (const uint32_t index : event->initSystems)
        if (VFXSystem* system = FindSystemByIndex(index))
            system->InitFromEvent(given, step);
}

// --- The step ---

void VisualEffect::SimulateStep(uint32_t tasks, VFXStepParameters& step, VFXUpdateContext& context)
{
    if (tasks & kVFXProcessCommands)
    {
        EvaluateCommonExpressions(step, context);
        ProcessCommands(step, context);
    }
    if (tasks & kVFXEvaluate)
        EvaluateCommonExpressions(step, context);
    if (tasks & kVFXGatherBounds)
        GatherBounds(context);
    if (!(tasks & kVFXSimulate))
        return;
    step.outputEvents = &m_OutputEvents;
    for (VFXSystem* system : m_Systems)
        system->Update(step, context);
    if (!m_OutputEvents.empty())
        DeliverOutputEvents();
    step.time += step.deltaTime;
    ++step.stepCounter;
    step.needsExpressions = true;
}

void VisualEffect::EvaluateCommonExpressions(VFXStepParameters& step, VFXUpdateContext& context)
{
    if (!step.needsExpressions)
        return;
    const VFXExpressionContainer& expressions = GetAssetData()->GetExpressions();
    EvaluateExpressions(
        expressions, GetValueStore(), 0, expressions.maxCommonExpressionsIndex,
        {.step = step, .camera = context.camera, .bakedCurves = GetInstance().batch->GetBakedCurveTexture()});
    step.needsExpressions = false;
}

static void ApplyBoundsToRenderer(VisualEffect* const& effect)
{
    if (VFXRenderer* renderer = effect->GetRenderer())
        renderer->SetEffectBounds(effect->GetBounds());
}

void VisualEffect::GatherBounds(VFXUpdateContext& context)
{
    MinMaxAABB bounds;
    for (const VFXSystem* system : m_Systems)
        system->AddBounds(bounds);
    if (bounds.IsEmpty() || bounds == m_Bounds)
        return;
    m_Bounds = bounds;
    if (m_Renderer)
        context.slot.updateCommands.Add<&ApplyBoundsToRenderer>(0, this);
}

// --- Output events ---

namespace
{
struct VFXScriptingClasses
{
    void Find()
    {
        const auto findMethod = [](const char* name)
        { return FindScriptingMethodInClass("QuarnEngine.VFXModule.dll", "QuarnEngine.VFX", "VisualEffect", name); };
        getCachedEventAttribute = findMethod("InvokeGetCachedEventAttributeForOutputEvent_Internal");
        outputEventReceived = findMethod("InvokeOutputEventReceived_Internal");
    }

    ScriptingMethodPtr getCachedEventAttribute;
    ScriptingMethodPtr outputEventReceived;
};
} // namespace

void VisualEffect::DeliverOutputEvents()
{
    const dynamic_array<VFXOutputEvent> events = std::move(m_OutputEvents);
    const VFXScriptingClasses& classes = ScriptingClassTable<VFXScriptingClasses>::Get();
    if (!classes.getCachedEventAttribute || !classes.outputEventReceived)
        return;
    // Scripts may do anything with other effects, except destroy them immediately.
    GetVFXManager()->CompleteUpdateJob();
    const DestructionBan ban;
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(this);
    ScriptingInvocation getAttribute(classes.getCachedEventAttribute);
    getAttribute.AddObject(wrapper);
    const ScriptingObjectPtr holder = getAttribute.Invoke();
    auto* const attribute = holder ? GetScriptingObjectData<VFXEventAttribute*>(holder) : nullptr;
    if (attribute)
        for (const VFXOutputEvent& event : events)
        {
            const VFXBatchedEffect::Location location = GetInstance();
            attribute->InitFromRecord(location.batch->GetCPUBuffers()[event.cpuBufferIndex], location.slot);
            ScriptingInvocation received(classes.outputEventReceived);
            received.AddObject(wrapper);
            received.AddInt(int32_t(GetAssetData()->GetSystems()[event.systemIndex].name.index));
            received.Invoke();
        }
}
