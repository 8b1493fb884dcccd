#include "Modules/IMGUI/Calls/IMGUICalls.h"
#include "Modules/IMGUI/GUIManager.h"
#include "Modules/IMGUI/IMGUIScriptingClasses.h"
#include "Modules/IMGUI/Styles/GUIMaterials.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/IMGUIModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

namespace
{
class IMGUIModule final : public IMGUIModuleInterface
{
public:
    bool DoOnGUI(int32_t display, ObjectGUIState& state, int32_t layoutType, int32_t skinMode,
                 ScriptingMethodPtr method, int32_t instanceID) override
    {
        return m_Manager.DoOnGUI(display, state, layoutType, skinMode, method, instanceID);
    }
    void AddGUIObject(ListNode<MonoBehaviour>& node) override { m_Manager.AddScript(node); }
    uint32_t GetGUITargetDisplayMask(ScriptingClassPtr scriptClass) override;
    void RepaintDisplay(int32_t display) override { m_Manager.RepaintDisplay(display); }

    // Players have no developer console.
    void ClearDeveloperConsole() override {}
    void SetDeveloperConsoleEnabled(bool) override {}
    bool IsDeveloperConsoleEnabled() override { return false; }
    void SetDeveloperConsoleVisible(bool) override {}
    bool IsDeveloperConsoleVisible() override { return false; }

    GUIManager& GetManager() { return m_Manager; }

private:
    GUIManager m_Manager;
};
std::unique_ptr<IMGUIModule> s_Module;
} // namespace

GUIManager& GetGUIManager()
{
    return s_Module->GetManager();
}

uint32_t IMGUIModule::GetGUITargetDisplayMask(ScriptingClassPtr scriptClass)
{
    constexpr uint32_t kFirstDisplay = 1;
    const ScriptingMethodPtr method = GetIMGUIScriptingClasses().GUITargetAttribute_GetGUITargetAttrValue;
    if (!scriptClass || !method)
        return kFirstDisplay;
    ScriptingInvocation invocation(method);
    invocation.logExceptions = false;
    invocation.AddObject(scripting_class_get_object(scriptClass));
    invocation.AddString("OnGUI");
    ScriptingExceptionPtr exception = nullptr;
    const int32_t mask = invocation.InvokeInt(&exception);
    return exception || mask == -1 ? kFirstDisplay : uint32_t(mask);
}

static void Suspend()
{
    GUIGlobalState::Get().isSuspended = true;
}
static void Resume()
{
    GUIGlobalState::Get().isSuspended = false;
}

static void Initialize()
{
    CreateGUIStates();
    s_Module = std::make_unique<IMGUIModule>();
    SetIMGUIModuleInterface(s_Module.get());
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_IMGUISendQueuedEvents, [] { GetGUIManager().SendQueuedEvents(); });
    GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&Suspend);
    GlobalCallbacks::Get().scriptsLoaded.Register(&Resume);
}

static void Cleanup()
{
    GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&Suspend);
    GlobalCallbacks::Get().scriptsLoaded.Unregister(&Resume);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_IMGUISendQueuedEvents, nullptr);
    SetIMGUIModuleInterface(nullptr);
    s_Module.reset();
    DestroyGUIStates();
    ForgetGUIMaterials();
}

static void BindCalls()
{
    BindGUIEventCalls();
    BindGUICalls();
    BindGUIClipCalls();
    BindGUIUtilityCalls();
    BindGUIStyleCalls();
}

void RegisterModule_IMGUI()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
