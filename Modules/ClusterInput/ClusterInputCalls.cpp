#include "Modules/ClusterInput/ClusterInputManager.h"
#include "Modules/ClusterInput/ClusterInputModule.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/ClusterRendererInterface.h"

#define INPUT "QuarnEngine.ClusterInput::"

/// Returns null without a cluster, too.
static ClusterInputManager* GetManager()
{
    return GetClusterRendererInterface() ? GetClusterInputManagerPtr() : nullptr;
}

template <auto kField>
static auto GetValue(const core::string& name)
{
    ClusterInputManager* const manager = GetManager();
    const ClusterInput* const input = manager ? manager->FindInput(name) : nullptr;
    return input ? input->*kField : ClusterInput().*kField;
}

/// Only of inputs that nothing else sets.
template <auto kField, class T>
static void SetValue(const core::string& name, T value)
{
    ClusterInputManager* const manager = GetManager();
    ClusterInput* const input = manager ? manager->FindInput(name) : nullptr;
    if (input && input->m_Type == kClusterCustom)
        input->*kField = value;
}

template <bool (ClusterInputManager::*kFunction)(const ClusterInput&)>
static bool ChangeInput(const core::string& name, const core::string& deviceName, const core::string& serverUrl,
                        int32_t index, int32_t type)
{
    ClusterInputManager* const manager = GetManager();
    return manager && (manager->*kFunction)({name, deviceName, serverUrl, index, type});
}

void BindClusterInput()
{
    using Input = ClusterInput;
    BindInternalCall<&GetValue<&Input::axis>>(INPUT "GetAxis");
    BindInternalCall<&GetValue<&Input::isDown>>(INPUT "GetButton");
    BindInternalCall<&GetValue<&Input::position>>(INPUT "GetTrackerPosition_Injected");
    BindInternalCall<&GetValue<&Input::rotation>>(INPUT "GetTrackerRotation_Injected");
    BindInternalCall<&SetValue<&Input::axis, float>>(INPUT "SetAxis");
    BindInternalCall<&SetValue<&Input::isDown, bool>>(INPUT "SetButton");
    BindInternalCall<&SetValue<&Input::position, const Vector3f&>>(INPUT "SetTrackerPosition_Injected");
    BindInternalCall<&SetValue<&Input::rotation, const Quaternionf&>>(INPUT "SetTrackerRotation_Injected");
    BindInternalCall<&ChangeInput<&ClusterInputManager::AddInput>>(INPUT "AddInput");
    BindInternalCall<&ChangeInput<&ClusterInputManager::EditInput>>(INPUT "EditInput");
    BindInternalCall(INPUT "CheckConnectionToServer",
                     [](const core::string& name)
                     {
                         ClusterInputManager* const manager = GetManager();
                         return manager && manager->CheckConnectionToServer(name);
                     });
}
