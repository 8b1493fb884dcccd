#pragma once

#include <cstdint>

/// A slot that holds a value of its own in each thread, for code that learns only at run time that it needs one.
/// Elsewhere `thread_local` is simpler and faster.
using Stavlex_TLS_Handle = uint64_t;

/// Ends the process when the system has no slot left.
Stavlex_TLS_Handle Stavlex_TLS_Alloc();
void Stavlex_TLS_Free(Stavlex_TLS_Handle slot);

void Stavlex_TLS_Set(Stavlex_TLS_Handle slot, uint64_t value);
/// Returns 0 in a thread that has set nothing.
uint64_t Stavlex_TLS_Get(Stavlex_TLS_Handle slot);
