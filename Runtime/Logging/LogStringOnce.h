#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Logging/LogEntry.h"

/// Logs a message the first time only, for what could otherwise come every frame. Another mode or another object makes
/// it another message. Any thread may call it.
void LogStringOnce(const core::string& message, uint32_t mode, int32_t instanceID = 0);

/// Lets every message appear once more.
void ClearLogStringOnceSet();
