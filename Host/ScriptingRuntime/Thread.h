#pragma once

#include "Host/ScriptingRuntime/EngineVisit.h"
#include "Host/ScriptingRuntime/TrenoxApi.h"

#include <optional>
#include <string>

/// A thread that may touch objects.
struct TrenoxThread
{
    struct Frame
    {
        const TrenoxMethod* method; ///< null in a function with `co_yield`,
        const char* function;       ///< whose name in C++ is here
        Frame* caller;
    };
};

namespace Scripting
{

/// One script call of this thread. It lives on the stack while the call runs.
class CallFrame
{
public:
    explicit CallFrame(const TrenoxMethod* method) : m_Frame{method, nullptr, s_Top} { s_Top = &m_Frame; }
    explicit CallFrame(const char* function) : m_Frame{nullptr, function, s_Top} { s_Top = &m_Frame; }
    ~CallFrame() { s_Top = m_Frame.caller; }
    CallFrame(const CallFrame&) = delete;
    CallFrame& operator=(const CallFrame&) = delete;

    static const TrenoxThread::Frame* Top() { return s_Top; }

private:
    TrenoxThread::Frame m_Frame;
    static thread_local TrenoxThread::Frame* s_Top;
};

/// Returns the running script calls of this thread, the innermost first. Each is "Game.Lamp:Start ()" and a line feed.
std::string GetStackTrace();

void AttachMainThread();
bool IsMainThread();

/// Lets a thread that a script starts touch objects:
///
///     std::thread worker([] {
///         AttachedThread attached;
///         ...
///     });
///
/// Wait in OnApplicationQuit or OnDestroy for what has to be finished: afterwards, a thread ends where it calls the
/// player.
class AttachedThread
{
public:
    AttachedThread();
    ~AttachedThread();
    AttachedThread(const AttachedThread&) = delete;
    AttachedThread& operator=(const AttachedThread&) = delete;

private:
    TrenoxThread* m_Thread; // null if the thread was attached already
    std::optional<EngineVisit::Thread> m_Visits;
};

} // namespace Scripting
