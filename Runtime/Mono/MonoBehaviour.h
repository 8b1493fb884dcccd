#pragma once

#include "Runtime/GUI/ObjectGUIState.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Mono/Coroutine.h"
#include "Runtime/Mono/ScriptHost.h"

class AudioCustomFilter;
class RenderTexture;
namespace SoundKit
{
class DSP;
}

/// A script on a game object. It decides when the script's methods run: Awake, OnEnable, Start, the updates, OnDisable,
/// OnDestroy, and those that answer messages of the engine. The same class carries scriptable objects, which have no
/// game object.
///
/// A script may disable or destroy its own object in any of these methods. Main thread only, once it is loaded.
class MonoBehaviour final : public Behaviour
{
    DECLARE_NATIVE_CLASS(MonoBehaviour, Behaviour, 114)
    DECLARE_OBJECT_TRANSFER()

public:
    MonoBehaviour(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    bool IsScriptInstance() const override { return true; }
    const char* GetName() const override;
    void SetName(const char* name) override;
    bool HasScriptData() const override { return true; }

    uint32_t GetImplementedMessageMask() override;
    void WillDestroyComponent() override;
    void Deactivate(DeactivateOperation operation) override;

    void Update() override { CallUpdateMethod(kScriptUpdate); }
    void FixedUpdate() override { CallUpdateMethod(kScriptFixedUpdate); }
    void LateUpdate() override { CallUpdateMethod(kScriptLateUpdate); }
    void AddToManager() override;
    void RemoveFromManager() override;

    ScriptHost& GetScriptHost() { return m_Host; }
    const ScriptHost& GetScriptHost() const { return m_Host; }
    ScriptingClassPtr GetScriptClass() const { return m_Host.GetClass(); }
    core::string GetScriptClassName() const { return m_Host.GetScriptClassName(); }
    bool IsDestroying() const { return m_IsDestroying; }

    /// Call it for a behaviour that code has just made, not for one that was loaded.
    void ResetAndAwake(bool awake);

    /// Call it for an asset that is unloaded but stays in its file: its script gets OnDisable, but no OnDestroy.
    /// Returns false when the script has destroyed it.
    bool PrepareForUnload();

    bool GetUseGUILayout() const { return m_UseGUILayout; }
    void SetUseGUILayout(bool use) { m_UseGUILayout = use; }
    /// Called when the script holds a token that ends when the behaviour is destroyed.
    void OnCancellationTokenCreated() { m_HasCancellationToken = true; }

    IntrusiveList<Coroutine>& GetCoroutines() { return m_Coroutines; } ///< running, the oldest first
    void StopAllCoroutines();

    // Cameras, the immediate-mode GUI and the sound call some methods of scripts themselves. The first two start the
    // script if it has not started.
    void CallOnRenderObject();
    bool CallOnGUI(int32_t display, int32_t layoutType, int32_t skinMode); ///< true: the event is used up
    ObjectGUIState& GetGUIState();
    uint32_t GetGUIDisplayMask() const { return m_GUIDisplayMask; }
    /// The script's OnAudioFilterRead for a source or listener next to it; null when it has none or is off.
    SoundKit::DSP* GetAudioFilterDSP(Object& sourceOrListener);
    AudioCustomFilter* GetAudioFilter() const { return m_AudioFilter; } ///< null while nobody has asked for it

    /// Adds the script's OnRenderImage to the camera next to it, if there are both. Cameras that are added later call
    /// it, too.
    void AddImageEffect();

    static void InitializeClass();
    static void RegisterAnimationBinding(); ///< clips can switch scripts on and off

private:
    bool CanRun() const;
    bool IsScriptableObject() const;
    bool IsLiveStateMachineBehaviour() const;

    // The following return false when the script has destroyed the behaviour: then `this` is gone.
    bool Call(ScriptMessage message);
    bool CallAwake();
    bool CallOnDisable();
    bool StartOnce();

    void CallUpdateMethod(ScriptMessage message);
    void RegisterInLists();
    void UnlinkFromLists();
    void RemoveImageEffect();
    static void RenderImageEffect(Object& behaviour, RenderTexture* source, RenderTexture* destination);
    void BypassAudioFilter(bool isBypassed);
    void ReleaseAudioFilter();
    static int32_t DelayedStartCall(Object* object, void* userData);
    static void HandleMessage(Object* receiver, int32_t messageID, MessageArgument& argument);
    static bool CanHandleMessage(Object* receiver, int32_t messageID, MessageArgument& argument);

    core::string m_Name; // of scriptable objects
    ScriptHost m_Host{*this};
    IntrusiveList<Coroutine> m_Coroutines;
    BehaviourListNode m_UpdateNode{this};
    BehaviourListNode m_FixedUpdateNode{this};
    BehaviourListNode m_LateUpdateNode{this};
    ListNode<MonoBehaviour> m_RenderObjectNode{this};
    ListNode<MonoBehaviour> m_GUINode{this};
    std::unique_ptr<ObjectGUIState> m_GUIState; // made when it is first asked for
    AudioCustomFilter* m_AudioFilter = nullptr; // the audio module's, made when it is first asked for
    uint32_t m_GUIDisplayMask = 1;
    bool m_DidAwake = false;
    bool m_DidEnable = false; // since it was last added to its managers
    bool m_DidStart = false;
    bool m_IsDestroying = false;
    bool m_UseGUILayout = true;
    bool m_HasCancellationToken = false;
};
