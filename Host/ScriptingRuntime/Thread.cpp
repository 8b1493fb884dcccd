#include "Host/ScriptingRuntime/Thread.h"

#include "Host/ScriptingRuntime/Exports.h"

#include "Host/ScriptingRuntime/Metadata.h"

#define GC_THREADS
#define GC_NO_THREAD_REDIRECTS
#include <gc/gc.h>

#include <thread>

namespace Scripting
{

namespace
{

struct ThreadState
{
    TrenoxThread thread;
    bool attached = false;

    // The collector would wait forever for a thread that ended without telling.
    ~ThreadState()
    {
        if (attached && !IsMainThread())
            GC_unregister_my_thread();
    }
};

thread_local ThreadState s_State;
std::thread::id s_MainThread;

} // namespace

thread_local TrenoxThread::Frame* CallFrame::s_Top = nullptr;

/// Turns "void Game::Lamp::Blink(Game::Lamp::Blink(int)::...Frame*)" into "Game.Lamp:Blink".
static std::string GetCoroutineName(std::string_view function)
{
    function = function.substr(0, function.find('('));
    std::string name(function.substr(function.rfind(' ') + 1));
    const char* separator = ":";
    for (size_t at; (at = name.rfind("::")) != std::string::npos; separator = ".")
        name.replace(at, 2, separator);
    return name;
}

std::string GetStackTrace()
{
    std::string text;
    for (const TrenoxThread::Frame* frame = CallFrame::Top(); frame; frame = frame->caller)
    {
        if (!frame->method)
        {
            text += GetCoroutineName(frame->function) + " ()\n";
            continue;
        }
        text += frame->method->klass->FullName() + ":" + frame->method->name + " (";
        const char* separator = "";
        for (const TrenoxType* parameter : frame->method->parameters)
        {
            text += separator + parameter->klass->FullName();
            separator = ",";
        }
        text += ")\n";
    }
    return text;
}

void AttachMainThread()
{
    s_MainThread = std::this_thread::get_id();
    s_State.attached = true;
}

bool IsMainThread()
{
    return std::this_thread::get_id() == s_MainThread;
}

AttachedThread::AttachedThread() : m_Thread(trenox_thread_current() ? nullptr : trenox_thread_attach(nullptr))
{
    if (m_Thread)
        m_Visits.emplace();
}

AttachedThread::~AttachedThread()
{
    if (m_Thread)
        trenox_thread_detach(m_Thread);
}

} // namespace Scripting

using namespace Scripting;

TrenoxThread* trenox_thread_current()
{
    return s_State.attached ? &s_State.thread : nullptr;
}

TrenoxThread* trenox_thread_attach(TrenoxDomain*)
{
    if (!s_State.attached)
    {
        GC_stack_base stack;
        GC_get_stack_base(&stack);
        GC_register_my_thread(&stack);
        s_State.attached = true;
    }
    return &s_State.thread;
}

void trenox_thread_detach(TrenoxThread* thread)
{
    if (thread != &s_State.thread || !s_State.attached || IsMainThread())
        return;
    GC_unregister_my_thread();
    s_State.attached = false;
}
