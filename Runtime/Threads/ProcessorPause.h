#pragma once

/// Tells the processor that this thread spins: saves power, and leaves more to its twin on the same core.
inline void ProcessorPause()
{
#if defined(__x86_64__)
    __builtin_ia32_pause();
#else
    asm volatile("yield");
#endif
}
