#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

/// Finds a number or a truth value in the objects of a script class, so that it can be animated.
///
///     ScriptFieldBinding binding;
///     if (ResolveScriptFieldPath("settings.brightness", behaviour, binding))
///         WriteScriptFieldValue(binding, behaviour, 0.5F);
struct ScriptFieldBinding
{
    int32_t type = 0; ///< the runtime's code
    int32_t offset = 0;
};

/// Finds the field at the end of a path, which may lead through structs. Returns false when it ends nowhere, or at
/// something that cannot be animated.
bool ResolveScriptFieldPath(core::string_ref path, ScriptingObjectPtr object, ScriptFieldBinding& binding);

/// A truth value becomes true unless the value is 0, give or take 0.001.
void WriteScriptFieldValue(const ScriptFieldBinding& binding, ScriptingObjectPtr object, float value);
