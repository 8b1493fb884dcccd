/*
 * Binds the script calls that write an object as JSON text and read it back, passing the work to
 * ToJson and FromJson.
 */
#include "Runtime/Export/InternalCalls.h"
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
    // A null type is passed on as a null class without being looked up. Errors land in the
    // caller's exception slot, which goes on by reference.
    return FromJson(text, objectToOverwrite, type ? scripting_class_from_system_type(type) : nullptr, *exception);
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&ToJsonInternal>("QuarnEngine.JsonUtility::ToJsonInternal");
        BindInternalCall<&FromJsonInternal>("QuarnEngine.JsonUtility::FromJsonInternal");
    });
