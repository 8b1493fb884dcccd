/*
 * Takes a script object through its life: loading attaches the script, joining the managers runs
 * Awake and OnEnable, and leaving them or being destroyed runs OnDisable and OnDestroy. The host
 * looks up and invokes the methods, while m_DidAwake, m_DidEnable and m_DidStart record what has
 * happened, so that nested calls don't repeat it. A script may destroy its own object during a
 * call, so the helpers that return false for this must be the last thing their caller does with
 * the object. Start waits for a delayed call or for the first update, render or GUI call,
 * whichever comes first.
 */
#include "Runtime/Mono/MonoBehaviour.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Modules/IMGUIModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/ScriptMethodCall.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <cmath>

// --- Stored form ---

namespace
{
// Wraps the bare ID so that it is stored with the type of a script reference, not as a plain
// number.
struct ScriptReference
{
    int32_t instanceID;

    static const char* GetTypeString() { return "PPtr<MonoScript>"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferReference(instanceID, transfer);
    }
};
} // namespace

template <class TransferFunction>
void MonoBehaviour::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);

    ScriptReference script = {m_Host.GetScriptID()};
    transfer.Transfer(script, "m_Script");
    // Reading sets the script even if the ID is unchanged. Other transfers set it only if they
    // replaced the ID. This has to come before the script's own fields, because the class and the
    // instance they are transferred with come from the host.
    if (TransferFunction::kIsReading || script.instanceID != m_Host.GetScriptID())
        m_Host.SetScriptByInstanceID(script.instanceID);

    transfer.Transfer(m_Name, "m_Name", kMetaHidden | kMetaNotInJSON);

    const MonoScriptCachePtr cache = m_Host.GetCache(); // reading may let go of it
    const ScriptingObjectPtr instance = m_Host.GetInstance();
    // Without an instance the script's fields are skipped. If their transfer returns false, the
    // instance is let go, and the methods below that ask HasInstance then leave the script alone.
    if (instance &&
        !TransferManagedObject(transfer, instance, cache->scriptClass, &cache->commands, &m_Host.GetReferences()))
        m_Host.ReleaseInstance();
}
IMPLEMENT_OBJECT_TRANSFER(MonoBehaviour)

static const ManagedHostAttribute kHostAttribute = {
    .getHost = [](Object& object) { return &static_cast<MonoBehaviour&>(object).GetScriptHost(); },
    .setScript = [](Object& object, int32_t scriptInstanceID, ScriptingObjectPtr existing)
    { static_cast<MonoBehaviour&>(object).GetScriptHost().SetScriptByInstanceID(scriptInstanceID, existing); },
    .getExecutionOrder = [](Object& object)
    { return static_cast<MonoBehaviour&>(object).GetScriptHost().GetExecutionOrder(); },
};
// Filed under the address of the kind, by which ManagedHostAttribute::Of finds it.
static const TypeAttribute kAttributes[] = {{&ManagedHostAttribute::GetKind(), &kHostAttribute}};

REGISTER_NATIVE_CLASS(MonoBehaviour, "Core", {.initialize = &MonoBehaviour::InitializeClass}, "", kAttributes)

namespace
{
struct AnimatedProperties
{
    AnimatedProperties()
    {
        // Curves carry floats, so the switch reads as 0 or 1. When written, a value counts as on
        // if it is more than 0.001 away from zero: 0.0005 switches the script off, and -1 switches
        // it on.
        table.Add(
            "m_Enabled", [](Object& target) { return float(static_cast<MonoBehaviour&>(target).GetEnabled()); },
            [](Object& target, float value)
            { static_cast<MonoBehaviour&>(target).SetEnabled(std::abs(value) > 0.001F); },
            &GetValueType(kBoolType));
    }

    AnimationPropertyBindingTable table;
};
} // namespace

void MonoBehaviour::RegisterAnimationBinding()
{
    constexpr uint32_t kBindingIndex = 24; // known to stored clips
    static LazyStaticObject<AnimatedProperties> s_Properties(kMemAnimation, "Animation", "MonoBehaviour");
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(GetClassType(), kBindingIndex, s_Properties->table);
}

void MonoBehaviour::InitializeClass()
{
    GetMessageHandler().RegisterScriptMessageCallbacks(GetClassType(), &HandleMessage, &CanHandleMessage);
    RegisterScriptingClassCacheCallbacks([] {}, &ClearScriptMethodCache);
    RegisterAllowNameConversion("GUISkin", "customStyles", "m_CustomStyles");
    RegisterAllowNameConversion("MonoBehaviour", "m_EditorClassIdentifier", "m_ScriptingClassIdentifier");
    RegisterAnimationBinding();
}

// --- Life ---

MonoBehaviour::MonoBehaviour(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, true) {}

const char* MonoBehaviour::GetName() const
{
    return GetGameObjectPtr() ? GetGameObject().GetName() : m_Name.c_str();
}

// On a game object the name belongs to that object, and m_Name stays as it is. Only without one is
// m_Name written and the change reported here.
void MonoBehaviour::SetName(const char* name)
{
    if (GetGameObjectPtr())
    {
        GetGameObject().SetName(name);
        return;
    }
    m_Name = name;
    ReportObjectChanged(this);
}

void MonoBehaviour::ResetAndAwake(bool awake)
{
    Reset();
    ResetFromComponents();
    if (awake)
        AwakeFromLoad(kAwakeInstantiated);
}

void MonoBehaviour::MainThreadCleanup()
{
    // The instance is released last, after the lists, the audio filter and the coroutines that
    // could still call into it.
    UnlinkFromLists();
    ReleaseAudioFilter();
    StopAllCoroutines();
    m_Host.ReleaseInstance();
}

/// False for state machine behaviours, which the animator runs.
bool MonoBehaviour::CanRun() const
{
    const MonoScriptCache* cache = m_Host.GetCache().get();
    return !cache || !cache->isStateMachineBehaviour;
}

// State machine behaviours are ruled out first, so an object is never both kinds of asset.
// WillDestroyComponent asks the host directly and so does without this exclusion.
bool MonoBehaviour::IsScriptableObject() const
{
    return CanRun() && m_Host.IsScriptableObject();
}

bool MonoBehaviour::IsLiveStateMachineBehaviour() const
{
    // The cache can be used unchecked, since CanRun is false only when there is one. A persistent
    // behaviour counts only if its class is shared between animators.
    return !CanRun() && (m_Host.GetCache()->sharedBetweenAnimators || !IsPersistent());
}

// Asks the script object, not the behaviour, because after a script call `this` may no longer
// exist.
static bool IsAlive(ScriptingObjectPtr instance)
{
    return GetCachedPtrFromScriptingWrapper(instance) != nullptr;
}

// Needs an instance, which callers check for. It is fetched before the call because m_Host may be
// gone afterwards. A missing method counts as success, and a failed invocation is not reported:
// the result tells only whether the behaviour still exists.
bool MonoBehaviour::Call(ScriptMessage message)
{
    const ScriptingObjectPtr instance = m_Host.GetInstance();
    if (const ScriptingMethodPtr method = m_Host.GetMethod(message))
        m_Host.Invoke(method);
    return IsAlive(instance);
}

bool MonoBehaviour::CallAwake()
{
    // Set before the script runs: if Awake switches the script off and on, the nested AddToManager
    // must not call Awake again.
    m_DidAwake = true;
    if (!Call(kScriptInternalAwake))
        return false;
    const ScriptingMethodPtr method = m_Host.GetMethod(kScriptAwake);
    if (!method)
        return true;
    const ScriptingObjectPtr instance = m_Host.GetInstance();
    // A script whose Awake fails is switched off. That can run its OnDisable, which may destroy
    // the object, so the last line asks again whether it is alive.
    if (!m_Host.Invoke(method) && IsAlive(instance))
        SetEnabled(false);
    return IsAlive(instance);
}

bool MonoBehaviour::CallOnDisable()
{
    // The reverse of enabling, where the internal method comes first. The second call is skipped
    // if the first destroyed the object.
    return Call(kScriptOnDisable) && Call(kScriptOnDisableInternal);
}

void MonoBehaviour::AwakeFromLoad(AwakeFromLoadMode mode)
{
    GameObject* gameObject = GetGameObjectPtr();
    const bool isActive = gameObject && gameObject->IsActive();
    if (gameObject)
        gameObject->RecomputeSupportedMessages();
    if (!m_Host.HasInstance())
    {
        Super::AwakeFromLoad(mode);
        return;
    }

    // Returns without the base class's part when the script has destroyed the object; the same
    // goes for the returns below.
    if (mode == kAwakeAnimated && isActive && CanRun() && !Call(kScriptOnDidApplyAnimationProperties))
        return;
    // The script awakes when it is added to its managers. The following are never added, or not yet:
    if (!m_DidAwake && !(CanRun() && GetEnabled() && isActive))
    {
        const bool isAsset = IsScriptableObject() || (IsLiveStateMachineBehaviour() && GetEnabled());
        // A disabled script on an active game object gets Awake here, but OnEnable only once it is
        // enabled. On an inactive object it gets neither. A scriptable object gets Awake and then
        // both OnEnable methods, as no manager will call them.
        if ((isAsset || (CanRun() && isActive)) && !CallAwake())
            return;
        if (isAsset && !(Call(kScriptOnEnableInternal) && Call(kScriptOnEnable)))
            return;
    }
    Super::AwakeFromLoad(mode);
}

void MonoBehaviour::AddToManager()
{
    if (!m_Host.HasInstance() || !CanRun() || m_IsDestroying) // OnDestroy comes last, even if it enables the script
        return;
    // Queued anew each time the script is added before it has started. That does no harm:
    // DelayedStartCall skips scripts that are off, and StartOnce those that an update or a camera
    // has started in the meantime.
    if (!m_DidStart && m_Host.GetMethod(kScriptStart))
        GetDelayedCallManager().CallDelayed(&DelayedStartCall, GetInstanceID(), nullptr, nullptr,
                                            kRunStartupFrame | kRunFixedFrameRate | kRunDynamicFrameRate, -10);
    // Must precede Awake and OnEnable. If one of them switches the script off, RemoveFromManager
    // unlinks the nodes; registering afterwards would put a disabled script back into the lists.
    RegisterInLists();
    // If Awake switches the script off and on, a nested AddToManager has already set m_DidEnable
    // and called OnEnable. This outer call then has to stop, or OnEnable would run twice.
    if (!m_DidAwake && (!CallAwake() || !IsAddedToManager() || m_DidEnable)) // Awake may switch it off, and on again
        return;
    m_DidEnable = true;
    // Asked again before each call, because the script may deactivate its game object in the one
    // before.
    if (GetGameObject().IsActive() && !Call(kScriptOnEnableInternal))
        return;
    if (GetGameObject().IsActive() && !Call(kScriptOnEnable))
        return;
    if (!IsAddedToManager()) // OnEnable may have switched the script off
        return;
    AddImageEffect();
    BypassAudioFilter(false);
}

// A script joins only the lists whose method it has, so one without Update is not visited every
// frame for it.
void MonoBehaviour::RegisterInLists()
{
    const int32_t order = m_Host.GetExecutionOrder();
    if (m_Host.GetMethod(kScriptUpdate))
        GetBehaviourManager().AddBehaviour(m_UpdateNode, order);
    if (m_Host.GetMethod(kScriptFixedUpdate))
        GetFixedBehaviourManager().AddBehaviour(m_FixedUpdateNode, order);
    if (m_Host.GetMethod(kScriptLateUpdate))
        GetLateBehaviourManager().AddBehaviour(m_LateUpdateNode, order);
    if (m_Host.GetMethod(kScriptOnRenderObject))
        GetRenderManager().GetOnRenderObjectCallbacks().PushBack(m_RenderObjectNode);
    if (!m_Host.GetMethod(kScriptOnGUI))
        return;
    if (IMGUIModuleInterface* gui = GetIMGUIModuleInterface())
    {
        m_GUIDisplayMask = gui->GetGUITargetDisplayMask(GetScriptClass());
        gui->AddGUIObject(m_GUINode);
    }
    else
    {
        PrintfConsole("OnGUI function detected on MonoBehaviour, but not called, because IMGUI module is stripped.\n");
    }
}

// Unlinks every node without asking which were added, as that depended on the script's methods.
void MonoBehaviour::UnlinkFromLists()
{
    m_UpdateNode.Unlink();
    m_FixedUpdateNode.Unlink();
    m_LateUpdateNode.Unlink();
    m_RenderObjectNode.Unlink();
    m_GUINode.Unlink();
}

void MonoBehaviour::RemoveFromManager()
{
    // The script leaves the lists and m_DidEnable is cleared before OnDisable runs, so a camera
    // that renders from within OnDisable does not call OnRenderObject on it.
    UnlinkFromLists();
    m_DidEnable = false;
    if (!m_Host.HasInstance())
        return;
    RemoveImageEffect();
    // A script that never had its Awake gets no OnDisable either.
    if (CanRun() && m_DidAwake && !CallOnDisable())
        return;
    BypassAudioFilter(true);
}

void MonoBehaviour::Deactivate(DeactivateOperation operation)
{
    // Only deactivation and cleanup stop the coroutines. RemoveFromManager does not, so they
    // outlast a script that is merely disabled.
    StopAllCoroutines();
    Super::Deactivate(operation);
}

bool MonoBehaviour::PrepareForUnload()
{
    const bool isAsset = m_Host.HasInstance() && (IsScriptableObject() || IsLiveStateMachineBehaviour());
    // Scripts on game objects are left alone and report true; their OnDisable comes from
    // RemoveFromManager.
    return !isAsset || CallOnDisable();
}

void MonoBehaviour::WillDestroyComponent()
{
    if (m_IsDestroying)
    {
        LogError("DestroyImmediate should not be called on the same game object when destroying a MonoBehaviour");
        return;
    }
    // Set before any script code runs, so that destroying the object again from OnDestroy ends in
    // the error above, and AddToManager refuses a script that is enabled from there.
    m_IsDestroying = true;
    if (!m_Host.HasInstance() || !m_DidAwake)
        return;
    // Objects without managers get OnDisable here; scripts on game objects get it when they are
    // removed from theirs.
    if (m_Host.IsScriptableObject() && !CallOnDisable())
        return;
    if (m_HasCancellationToken)
    {
        const ScriptingObjectPtr instance = m_Host.GetInstance();
        // Cancels the token before OnDestroy. Code that reacts to it may itself destroy the
        // object, hence the check that follows.
        ScriptingInvocation(instance, GetCoreScriptingClasses().MonoBehaviour_RaiseCancellation).Invoke();
        if (!IsAlive(instance))
            return;
    }
    Call(kScriptOnDestroy);
}

// --- Start, and the methods that run every frame ---

/// Called before the first update at the latest.
bool MonoBehaviour::StartOnce()
{
    if (m_DidStart)
        return true;
    // Set before the call, so that a Start that makes a camera render does not start the script a
    // second time.
    m_DidStart = true;
    const ScriptingMethodPtr start = m_Host.GetMethod(kScriptStart);
    if (!start)
        return true;
    const ScriptingObjectPtr instance = m_Host.GetInstance();
    // Start may be a coroutine, so it isn't simply invoked like the other methods.
    CallMethodOrStartCoroutine(*this, start, nullptr);
    return IsAlive(instance);
}

int32_t MonoBehaviour::DelayedStartCall(Object* object, void*)
{
    MonoBehaviour& behaviour = *static_cast<MonoBehaviour*>(object);
    // When the script is off by now, m_DidStart stays false, and AddToManager queues the call
    // again.
    if (behaviour.IsAddedToManager())
        behaviour.StartOnce();
    return 0;
}

void MonoBehaviour::CallUpdateMethod(ScriptMessage message)
{
    // The first update of a script that has not started runs Start and then the update method in
    // the same call.
    if (!CanRun() || !m_Host.HasInstance() || !StartOnce())
        return;
    const ScriptingMethodPtr method = m_Host.GetMethod(message);
    if (method && IsAddedToManager()) // Start may have disabled it
        m_Host.Invoke(method);
}

// --- Methods that cameras, the immediate-mode GUI and the sound call ---

void MonoBehaviour::CallOnRenderObject()
{
    if (!m_Host.HasInstance() || !m_DidEnable || !StartOnce()) // in its Awake a script may have a camera render
        return;
    const ScriptingMethodPtr method = m_Host.GetMethod(kScriptOnRenderObject);
    if (method && IsAddedToManager())
        m_Host.Invoke(method);
}

static bool HasAttribute(ScriptingMethodPtr method, ScriptingClassPtr attribute)
{
    // The attribute's class may be null; then no method counts as having it.
    return attribute && scripting_method_has_attribute(method, attribute);
}

void MonoBehaviour::AddImageEffect()
{
    const ScriptingMethodPtr method = m_Host.GetMethod(kScriptOnRenderImage);
    Camera* camera = method ? GetGameObject().GetComponent<Camera>() : nullptr;
    if (!camera)
        return;
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    // Only one queue is chosen: a method marked both as opaque and as after scaling runs after the
    // opaque geometry.
    camera->AddImageFilter({.component = this,
                            .callback = &RenderImageEffect,
                            .transformsToLDR = HasAttribute(method, classes.ImageEffectTransformsToLDR),
                            .usesCommandBuffer = HasAttribute(method, classes.ImageEffectUsesCommandBuffer),
                            .queue = HasAttribute(method, classes.ImageEffectOpaque) ? ImageFilter::kAfterOpaqueGeometry
                                     : HasAttribute(method, classes.ImageEffectAfterScale) ? ImageFilter::kAfterScaling
                                                                                           : ImageFilter::kNormal});
}

void MonoBehaviour::RemoveImageEffect()
{
    if (!m_Host.GetMethod(kScriptOnRenderImage))
        return;
    // The component and the callback are enough to name the filter; the other fields stay at their
    // defaults.
    if (Camera* camera = GetGameObject().GetComponent<Camera>())
        camera->RemoveImageFilter({.component = this, .callback = &RenderImageEffect});
}

void MonoBehaviour::RenderImageEffect(Object& object, RenderTexture* source, RenderTexture* destination)
{
    MonoBehaviour& behaviour = static_cast<MonoBehaviour&>(object);
    if (!behaviour.CanRun() || !behaviour.m_Host.HasInstance() || !behaviour.StartOnce())
        return;
    const ScriptingMethodPtr method = behaviour.m_Host.GetMethod(kScriptOnRenderImage);
    if (!method)
        return;
    ScriptingInvocation invocation(behaviour.m_Host.GetInstance(), method);
    invocation.contextInstanceID = behaviour.GetInstanceID();
    invocation.AddObject(GetOrCreateScriptingWrapper(source));
    invocation.AddObject(GetOrCreateScriptingWrapper(destination));
    invocation.Invoke();
}

ObjectGUIState& MonoBehaviour::GetGUIState()
{
    if (!m_GUIState)
        m_GUIState = std::make_unique<ObjectGUIState>();
    return *m_GUIState;
}

bool MonoBehaviour::CallOnGUI(int32_t display, int32_t layoutType, int32_t skinMode)
{
    IMGUIModuleInterface* gui = GetIMGUIModuleInterface();
    const ScriptingMethodPtr method = m_Host.GetMethod(kScriptOnGUI);
    // False leaves the event to others, also when the script was destroyed in its Start.
    if (!gui || !method || !m_Host.HasInstance() || !StartOnce())
        return false;
    return gui->DoOnGUI(display, GetGUIState(), layoutType, skinMode, method, GetInstanceID());
}

SoundKit::DSP* MonoBehaviour::GetAudioFilterDSP(Object& sourceOrListener)
{
    AudioModuleInterface* audio = GetAudioModuleInterface();
    if (!audio)
        return nullptr;
    // The filter is made only while the script is enabled and active. Once made it is kept: a
    // script that goes off has it bypassed, and MainThreadCleanup destroys it.
    if (!m_AudioFilter && m_Host.GetMethod(kScriptOnAudioFilterRead) && GetEnabled() && GetGameObject().IsActive())
        m_AudioFilter = audio->CreateCustomFilter(*this);
    return m_AudioFilter ? audio->GetCustomFilterDSP(*m_AudioFilter, sourceOrListener) : nullptr;
}

void MonoBehaviour::BypassAudioFilter(bool isBypassed)
{
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        audio->SetCustomFilterBypass(*this, isBypassed);
}

void MonoBehaviour::ReleaseAudioFilter()
{
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        audio->DestroyCustomFilter(m_AudioFilter);
    m_AudioFilter = nullptr;
}

// --- Coroutines ---

void MonoBehaviour::StopAllCoroutines()
{
    if (m_Coroutines.IsEmpty())
        return;
    // Pending continuations are cancelled first, so none can resume a coroutine that is stopped
    // below.
    GetDelayedCallManager().CancelCallDelayed(GetInstanceID(), &Coroutine::ContinueCallback);
    // Takes the first one afresh each time, as Stop removes the coroutine from the list. The loop
    // ends only because of that.
    while (Coroutine* coroutine = m_Coroutines.GetFirst())
        coroutine->Stop();
}
