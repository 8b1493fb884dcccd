#pragma once

#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/ManagedTypeName.h"

// Script classes as stored data names them. Any thread that is attached to the runtime may call these.

/// A nested class is named "Outer/Inner", and has the namespace of the outermost one.
ManagedTypeName GetManagedTypeName(ScriptingClassPtr scriptClass);

/// Finds the class of that name, or the class that once had it or has replaced it, as the attributes of the classes
/// tell. Returns null when there is none.
ScriptingClassPtr FindClassWithRedirection(const ManagedTypeName& name);
