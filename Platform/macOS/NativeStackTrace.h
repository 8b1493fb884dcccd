#pragma once

#include "Runtime/Core/String.h"

/// The calling thread's native frames as text, a line each, without the first `framesToSkip`.
core::string GetNativeStackTrace(uint32_t framesToSkip);
