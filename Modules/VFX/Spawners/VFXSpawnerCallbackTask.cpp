// A part of a spawner that a script plays.

#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Spawners/VFXSpawnerTask.h"
#include "Modules/VFX/Values/VFXExpressionValues.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

namespace
{
// Lookups that fail leave null here, so Create and SetState test their methods before they invoke
// them.
struct SpawnerScriptingClasses
{
    void Find()
    {
        constexpr const char* kAssembly = "QuarnEngine.VFXModule.dll";
        constexpr const char* kNamespace = "QuarnEngine.VFX";
        callbacks = FindScriptingClassOrError(kAssembly, kNamespace, "VFXSpawnerCallbacks");
        createValues =
            FindScriptingMethodOrError(kAssembly, kNamespace, "VFXExpressionValues", "CreateExpressionValuesWrapper");
        createState = FindScriptingMethodOrError(kAssembly, kNamespace, "VFXSpawnerState", "CreateSpawnerStateWrapper");
        setState = FindScriptingMethodOrError(kAssembly, kNamespace, "VFXSpawnerState", "SetWrapValue");
    }

    ScriptingClassPtr callbacks;
    ScriptingMethodPtr createValues;
    ScriptingMethodPtr createState;
    ScriptingMethodPtr setState;
};

// Plays a script as one task of a spawner. The constructor makes a behaviour for the script and
// two wrappers, one for the state and one for the values; each callback then goes through Call,
// which fills the wrappers and invokes the script. If any part of the set-up fails, m_IsReady
// stays false and calls do nothing.
class VFXSpawnerCallbackTask final : public VFXSpawnerTask
{
public:
    VFXSpawnerCallbackTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect);
    ~VFXSpawnerCallbackTask() override;

    void OnPlay(const VFXSpawnerUpdate& update) override { Call(m_OnPlay, update); }
    void OnStop(const VFXSpawnerUpdate& update) override { Call(m_OnStop, update); }
    void Process(const VFXSpawnerUpdate& update) override
    {
        // Only updates heed this; the script hears of play and stop even while the task is
        // disabled.
        if (IsEnabled(update.effect))
            Call(m_OnUpdate, update);
    }

private:
    bool FindMethods(ScriptingClassPtr scriptClass);
    static bool Create(ScriptingGCHandle& handle, ScriptingInvocation& create);
    static void SetState(ScriptingObjectPtr wrapper, VFXSpawnerState* state);
    void Call(ScriptingMethodPtr method, const VFXSpawnerUpdate& update);

    // Resolved and tested at each use, since the behaviour may have been destroyed in the
    // meantime.
    PPtr<MonoBehaviour> m_Script;
    ScriptingMethodPtr m_OnPlay = nullptr;
    ScriptingMethodPtr m_OnUpdate = nullptr;
    ScriptingMethodPtr m_OnStop = nullptr;
    // What the script is given: the same objects in each call.
    ScriptingGCHandle m_StateWrapper;
    ScriptingGCHandle m_ValuesWrapper;
    // The wrapper of the values points to this member, so the destructor has to clear that
    // pointer.
    VFXExpressionValues m_Values;
    dynamic_array<VFXMapping> m_ValueIndices; // by name
    bool m_IsReady = false;
};

VFXSpawnerCallbackTask::VFXSpawnerCallbackTask(uint32_t enabled, const VFXTaskDesc& desc, VisualEffect& effect)
    : VFXSpawnerTask(enabled)
{
    // The places of the values are looked up once here, so that a call needs only the store of the
    // effect.
    for (const VFXMapping& value : desc.values)
        m_ValueIndices.push_back({value.name, FindSpawnerValue(effect, value.index, 1)});

    auto* const script = dynamic_object_cast<MonoScript>(static_cast<NamedObject*>(desc.processor));
    // Tested before the behaviour is made, so a missing script or method leaves nothing to clean
    // up.
    if (!script || !script->GetClass() || !FindMethods(script->GetClass()))
        return;
    const NativeTypeRecord& type = MonoBehaviour::GetClassType();
    auto& behaviour =
        static_cast<MonoBehaviour&>(*Object::Produce(type, type, 0, effect.GetMemoryLabel(), kCreateObjectDefault));
    m_Script = &behaviour;
    // The behaviour belongs to this task, which deletes it in the destructor, so it must not turn
    // up in saved data.
    behaviour.SetHideFlags(kHiddenAndNeverSaved);
    // Comes before ResetAndAwake, so that the behaviour wakes with its script known.
    behaviour.GetScriptHost().SetScript(script);
    behaviour.ResetAndAwake(true);

    const SpawnerScriptingClasses& classes = ScriptingClassTable<SpawnerScriptingClasses>::Get();
    ScriptingInvocation createState(classes.createState);
    ScriptingInvocation createValues(classes.createValues);
    createValues.AddIntPtr(&m_Values);
    // The wrapper of the state starts out empty and gets its pointers in each call, while that of
    // the values keeps the address of m_Values from here on.
    m_IsReady = Create(m_StateWrapper, createState) && Create(m_ValuesWrapper, createValues);
}

bool VFXSpawnerCallbackTask::FindMethods(ScriptingClassPtr scriptClass)
{
    // The search goes from the script's class up towards the base, so methods inherited from a
    // class in between count. All three are required.
    const ScriptingClassPtr base = ScriptingClassTable<SpawnerScriptingClasses>::Get().callbacks;
    m_OnPlay = FindScriptingMethodUpTo("OnPlay", scriptClass, base);
    m_OnUpdate = FindScriptingMethodUpTo("OnUpdate", scriptClass, base);
    m_OnStop = FindScriptingMethodUpTo("OnStop", scriptClass, base);
    return m_OnPlay && m_OnUpdate && m_OnStop;
}

bool VFXSpawnerCallbackTask::Create(ScriptingGCHandle& handle, ScriptingInvocation& create)
{
    const ScriptingObjectPtr wrapper = create.method ? create.Invoke() : nullptr;
    // Without a strong handle the garbage collector could take the wrapper between calls, as
    // nothing else here refers to it. Returns false if the method is missing or gave no object.
    if (wrapper)
        handle.AcquireStrong(wrapper);
    return wrapper;
}

VFXSpawnerCallbackTask::~VFXSpawnerCallbackTask()
{
    // The script may have kept these objects.
    if (const ScriptingObjectPtr wrapper = m_StateWrapper.Resolve())
        SetState(wrapper, nullptr);
    if (const ScriptingObjectPtr wrapper = m_ValuesWrapper.Resolve())
        GetScriptingObjectData<VFXExpressionValues*>(wrapper) = nullptr;
    // Only now, since the wrappers were reached through these handles.
    m_StateWrapper.ReleaseAndClear();
    m_ValuesWrapper.ReleaseAndClear();
    if (MonoBehaviour* script = m_Script)
        DeleteObjectInternal(script);
}

// Sets the state and its attribute together; a null state clears both.
void VFXSpawnerCallbackTask::SetState(ScriptingObjectPtr wrapper, VFXSpawnerState* state)
{
    ScriptingInvocation set(wrapper, ScriptingClassTable<SpawnerScriptingClasses>::Get().setState);
    if (!set.method)
        return;
    set.AddIntPtr(state);
    set.AddIntPtr(state ? &state->GetEventAttribute() : nullptr);
    set.Invoke();
}

void VFXSpawnerCallbackTask::Call(ScriptingMethodPtr method, const VFXSpawnerUpdate& update)
{
    // All that the call needs is gathered and tested first, so a call that can't be made changes
    // nothing.
    MonoBehaviour* const behaviour = m_IsReady ? static_cast<MonoBehaviour*>(m_Script) : nullptr;
    const ScriptingObjectPtr script = behaviour ? behaviour->GetScriptHost().GetInstance() : nullptr;
    const ScriptingObjectPtr state = m_StateWrapper.Resolve();
    const ScriptingObjectPtr values = m_ValuesWrapper.Resolve();
    if (!script || !state || !values)
        return;
    // Scripts may do anything with other effects, except destroy them immediately.
    GetVFXManager()->CompleteUpdateJob();
    // Held until the function returns. If the script destroyed this effect at once, the task and
    // the state in use below would go with it.
    const DestructionBan ban;
    // The values are lent for this call only: Clear takes them back after it, so a script that
    // keeps the wrapper finds none later.
    m_Values.Set(m_ValueIndices, update.effect.GetValueStore());
    SetState(state, &update.state);
    ScriptingInvocation call(script, method);
    call.AddObject(state);
    call.AddObject(values);
    call.AddObject(GetOrCreateScriptingWrapper(&update.effect));
    call.Invoke();
    m_Values.Clear();
}
} // namespace

VFXSpawnerTask* CreateSpawnerCallbackTask(const VFXTaskDesc& desc, VisualEffect& effect, uint32_t enabled)
{
    // A task is made even if its script can't be used; it then does nothing.
    return NewWithLabel<VFXSpawnerCallbackTask>(effect.GetMemoryLabel(), enabled, desc, effect);
}
