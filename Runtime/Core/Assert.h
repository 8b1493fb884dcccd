#pragma once

/// Checks a promise where breaking it would show only later, and elsewhere:
///
///     Assert(!m_Job.IsRunning(), "while the job runs, the state is the job's");
///
/// A broken promise is told on the error output with its place, and ends the player there, so that a debugger or the
/// crash report shows who broke it. `dev` and the sanitizer builds check; elsewhere the condition isn't evaluated.
/// What files, scripts or players may bring about is no promise: it is answered, in every build.
#if ENGINE_ASSERTIONS
#define Assert(condition, promise)                                                                                     \
    (__builtin_expect(static_cast<bool>(condition), true) ? void() : ReportBrokenPromise(promise, __FILE__, __LINE__))
#else
#define Assert(condition, promise) (true ? void() : static_cast<void>(static_cast<bool>(condition)))
#endif

[[noreturn, gnu::cold]] void ReportBrokenPromise(const char* promise, const char* file, int line);
