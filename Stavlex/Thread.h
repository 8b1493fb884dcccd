#pragma once

#include <cstdint>

/// The system's handle of the calling thread.
uint64_t Stavlex_Thread_GetCurrentThreadId();

/// Gives up the rest of the time slice.
void Stavlex_Thread_YieldExecution();
