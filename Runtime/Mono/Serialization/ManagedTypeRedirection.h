#pragma once

#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/ManagedTypeName.h"

// Script classes as stored data names them. From any thread that is attached to the runtime.

/// A nested class is named "Outer/Inner", and has the namespace of the outermost one.
ManagedTypeName GetManagedTypeName(ScriptingClassPtr scriptClass);

/// The class of that name; or the one that had it once, or that has come in its place, as the attributes of the classes
/// tell. Null when there is none.
ScriptingClassPtr FindClassWithRedirection(const ManagedTypeName& name);
