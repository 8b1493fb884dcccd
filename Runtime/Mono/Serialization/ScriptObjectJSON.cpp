/*
 * Turns script objects into JSON text and back by running TransferManagedObject with a JSON
 * transfer. Reading checks the class, the syntax and the root value in turn, and only then makes
 * or touches an object, so a rejected text leaves the target unchanged.
 */
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"

#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/Serialization/TransferManagedObject.h"
#include "Runtime/Serialize/JSONRead.h"
#include "Runtime/Serialize/JSONWrite.h"

core::string ToJson(ScriptingObjectPtr object, bool pretty)
{
    core::string text;
    // Null gives an empty string and not the word null.
    if (!object)
        return text;
    JSONWrite transfer(kTransferWithoutHierarchy);
    TransferManagedObject(transfer, object, scripting_object_get_class(object));
    transfer.OutputToString(text, pretty);
    return text;
}

ScriptingObjectPtr FromJson(core::string_ref text, ScriptingObjectPtr objectToOverwrite, ScriptingClassPtr scriptClass,
                            ScriptingExceptionPtr& exception)
{
    if (scriptClass && scripting_class_get_rank(scriptClass) != 0)
    {
        exception = CreateArgumentException("Return type must represent an object type. Received an array.");
        return nullptr;
    }
    JSONRead transfer(text, kTransferWithoutHierarchy);
    if (const char* error = transfer.GetErrorText())
    {
        exception = CreateArgumentException("JSON parse error: %s", error);
        return nullptr;
    }
    if (!transfer.IsObject())
    {
        exception = CreateArgumentException("JSON must represent an object type.");
        return nullptr;
    }

    // A given object wins over the class, and its own class decides which fields are read. With
    // neither, the result is null without an exception.
    ScriptingObjectPtr object = objectToOverwrite;
    if (!object && scriptClass)
        object = CreateScriptingObjectConstructed(scriptClass);
    if (object)
        TransferManagedObject(transfer, object, scripting_object_get_class(object));
    return object;
}
