/*
 * Tells scripts about a stage of a camera's rendering, first by a message sent through the camera,
 * then by invoking the matching method of the script class with the camera's wrapper.
 */
#include "Runtime/Camera/Rendering/CameraCallbacks.h"

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

// Compares addresses, not names, so pass the shared message objects themselves; any other message
// counts as kOnPostRender.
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
