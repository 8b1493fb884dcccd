#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

struct NativeTypeRecord;

/// Makes the asset for a wrapper that a script has made: a NamedObject with the defaults of its class.
void CreateNamedObjectForScript(const NativeTypeRecord& type, ScriptingObjectPtr wrapper, const core::string& name);

/// Bind it as an internal call.
template <class T>
void CreateForScript(ScriptingObjectPtr wrapper, const core::string& name)
{
    CreateNamedObjectForScript(T::GetClassType(), wrapper, name);
}
