#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingException.h"

// Script objects as JSON text, with a member for each stored field. Scripts call these through JsonUtility.

core::string ToJson(ScriptingObjectPtr object, bool pretty);

/// Reads the text into an object, or into a new one of the class. Fields without a member stay as they are. Returns
/// null, with an exception, when the text is no JSON object.
ScriptingObjectPtr FromJson(core::string_ref text, ScriptingObjectPtr objectToOverwrite, ScriptingClassPtr scriptClass,
                            ScriptingExceptionPtr& exception);
