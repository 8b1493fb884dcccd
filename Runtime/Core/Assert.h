#pragma once

[[noreturn, gnu::cold]] void ReportBrokenPromise(const char* promise, const char* file, int line);

/// Checks a promise where breaking it would show only later, and elsewhere:
///
///     Assert(!m_Job.IsRunning(), "while the job runs, the state is the job's");
///
/// A broken promise is told on the error output with its place, and ends the player there, so that a debugger or the
/// crash report shows who broke it. `dev` and the sanitizer builds check. Other builds drop the condition, so it must
/// change nothing: it may only call inline or [[gnu::pure]] functions.
///
/// Faults that files, scripts or players can cause are not for Assert: handle them in every build.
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
