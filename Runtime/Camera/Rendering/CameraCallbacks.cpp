#include "Runtime/Camera/Rendering/CameraCallbacks.h"

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Transform/Transform.h"

static ScriptingMethodPtr GetCameraEvent(const MessageIdentifier& message)
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    return &message == &kOnPreCull     ? classes.Camera_FireOnPreCull
           : &message == &kOnPreRender ? classes.Camera_FireOnPreRender
                                       : classes.Camera_FireOnPostRender;
}

void SendCameraCallback(Camera& camera, const MessageIdentifier& message)
{
    camera.SendMessage(message, {});
    ScriptingInvocation invocation(GetCameraEvent(message));
    if (!invocation.method)
        return;
    invocation.AddObject(GetOrCreateScriptingWrapper(&camera));
    invocation.Invoke();
}

// --- Cameras that may not be destroyed ---

Camera::InUseScope* Camera::InUseScope::s_Innermost = nullptr;

bool Camera::IsInUse() const
{
    for (const InUseScope* scope = InUseScope::s_Innermost; scope; scope = scope->m_Outer)
        if (&scope->m_Camera == this)
            return true;
    return false;
}

bool Camera::IsAnyInUse(const GameObject& gameObject)
{
    for (const InUseScope* scope = InUseScope::s_Innermost; scope; scope = scope->m_Outer)
        for (const Transform* transform = scope->m_Camera.GetGameObject().GetTransform(); transform;
             transform = transform->GetParent())
            if (transform->GetGameObjectPtr() == &gameObject)
                return true;
    return false;
}
