#pragma once

#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Mono/ScriptingProxyRegistry.h"

// These bind what scripts can call. See Runtime/Export/InternalCalls.h.

void BindFaceCalls();
void BindAtlasCalls();
void BindOpenTypeCalls();

/// Lets scripts pass arrays of `type`, whose script class has the given name.
#define FONT_ENGINE_CLASS(type, name)                                                                                  \
    template <>                                                                                                        \
    ScriptingClassPtr GetScriptingClassOf<type>()                                                                      \
    {                                                                                                                  \
        return GetScriptingProxyRegistry()                                                                             \
            .Get("::Scripting::QuarnEngine::TextCore::LowLevel::" name "Proxy")                                        \
            .scriptClass;                                                                                              \
    }
