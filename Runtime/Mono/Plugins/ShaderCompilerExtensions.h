#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Native plug-ins that have shader variants of their own: each says which keywords select these, and for which
// programs. Any thread may call these.

using ShaderCompilerExtEvent = void (*)(int32_t event, void* data);

/// Asks a plug-in that has just been loaded. A plug-in without keywords is left out.
void RegisterShaderCompilerExtension(ShaderCompilerExtEvent function);

/// The keywords of all plug-ins, in the order in which they were first named.
dynamic_array<core::string> GetShaderCompilerExtensionKeywords();
bool HasShaderCompilerExtensionKeywords();

bool ShaderCompilerExtensionHandlesGpuProgramType(uint32_t type);
bool ShaderCompilerExtensionHandlesProgramKind(uint32_t kind);
