#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingException.h"

// Script objects as JSON text: their stored fields, a member for each. What scripts call through JsonUtility.

core::string ToJson(ScriptingObjectPtr object, bool pretty);

/// Reads the text into an object, or into a new one of the class. Fields without a member stay as they are. Null, with
/// an exception, when the text is no JSON object.
ScriptingObjectPtr FromJson(core::string_ref text, ScriptingObjectPtr objectToOverwrite, ScriptingClassPtr scriptClass,
                            ScriptingExceptionPtr& exception);
