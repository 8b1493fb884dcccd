#pragma once

#include "Runtime/Mono/ScriptingException.h"

class VirtualTexturingManager;

// What scripts call.

void BindVirtualTexturing();
void BindProceduralStacks();

/// Returns null, with an exception, when the project doesn't use virtual texturing.
VirtualTexturingManager* GetEnabledVirtualTexturing(ScriptingExceptionPtr* exception);
