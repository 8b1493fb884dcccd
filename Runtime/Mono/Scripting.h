#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

class Object;

/// The native object that a wrapper stands for: the field behind the 16-byte header of every script object.
inline void SetCachedPtrOnScriptingWrapper(ScriptingObjectPtr wrapper, Object* object)
{
    *reinterpret_cast<Object**>(reinterpret_cast<char*>(wrapper) + 16) = object;
}
