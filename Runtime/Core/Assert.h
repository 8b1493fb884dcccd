#pragma once

[[noreturn, gnu::cold]] void ReportBrokenPromise(const char* promise, const char* file, int line);

/// Checks a promise where breaking it would show only later, and elsewhere:
///
///     Assert(!m_Job.IsRunning(), "while the job runs, the state is the job's");
///
/// A broken promise is told on the error output with its place, and ends the player there, so that a debugger or the
/// crash report shows who broke it. `dev` and the sanitizer builds check. Elsewhere compilers drop the condition: it
/// only asks, with inline or [[gnu::pure]] functions.
///
/// What files, scripts or players may bring about is no promise: it is answered, in every build.
#if ENGINE_ASSERTIONS
[[gnu::always_inline]] constexpr void Assert(bool condition, const char* promise, const char* file = __builtin_FILE(),
                                             int line = __builtin_LINE())
{
    if (!condition) [[unlikely]]
        ReportBrokenPromise(promise, file, line);
}
#else
constexpr void Assert(bool, const char*, const char* = nullptr, int = 0) {}
#endif
