#pragma once

#include "Runtime/Core/String.h"

/// The calling thread's native functions, innermost first, a line each: " #2 Texture::Upload(int)". The first
/// `framesToSkip` are left out; this function itself is frame 0. Any thread may call it.
core::string GetNativeStackTrace(uint32_t framesToSkip);

/// Called at the engine's start and end. In between, names that were looked up are kept, since that takes long.
void InitializeNativeStackTraces();
void CleanupNativeStackTraces();

/// Appends the functions of these return addresses. "???" stands for one without a name.
void FormatNativeStackTrace(void* const* frames, int32_t count, uint32_t framesToSkip, core::string& text);
