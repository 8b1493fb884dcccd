#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"

static core::string ToJsonInternal(ScriptingObjectPtr object, bool pretty, ScriptingExceptionPtr* exception)
{
    if (!object)
        *exception = CreateArgumentNullException("obj");
    return ToJson(object, pretty);
}

static ScriptingObjectPtr FromJsonInternal(const core::string& text, ScriptingObjectPtr objectToOverwrite,
                                           ScriptingObjectPtr type, ScriptingExceptionPtr* exception)
{
    return FromJson(text, objectToOverwrite, type ? scripting_class_from_system_type(type) : nullptr, *exception);
}

static void BindJsonUtilityCalls()
{
    BindInternalCall<&ToJsonInternal>("QuarnEngine.JsonUtility::ToJsonInternal");
    BindInternalCall<&FromJsonInternal>("QuarnEngine.JsonUtility::FromJsonInternal");
}

void RegisterModule_JsonUtility()
{
    static Module module{.registerInternalCalls = &BindJsonUtilityCalls};
    ModuleCallbacks::Get().AddModule(module);
}
