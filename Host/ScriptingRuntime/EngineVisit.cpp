#include "Host/ScriptingRuntime/EngineVisit.h"

#include "Host/ScriptingRuntime/Thread.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <pthread.h>
#include <thread>
#include <vector>

namespace Scripting
{

namespace
{

using namespace std::chrono_literals;

constexpr auto kPause = 1ms; // between two looks

/// For how long a thread waits at most. It may be stuck in the engine, while the engine waits for a lock that a thread
/// outside holds.
constexpr auto kPatience = 3s;

struct Threads
{
    std::mutex mutex;
    std::vector<EngineVisit::Thread*> list;
};

/// Never destroyed: threads may still run when the process exits.
Threads& GetThreads()
{
    static Threads& s_Threads = *new Threads;
    return s_Threads;
}

thread_local EngineVisit::Thread* s_Current;
std::atomic<bool> s_IsClosedForGood;

} // namespace

std::atomic<int> EngineVisit::s_ThreadCount;
std::atomic<bool> EngineVisit::s_IsClosed;

EngineVisit::Thread::Thread()
{
    s_Current = this;
    Threads& threads = GetThreads();
    std::lock_guard lock(threads.mutex);
    threads.list.push_back(this);
    ++s_ThreadCount;
}

EngineVisit::Thread::~Thread()
{
    Threads& threads = GetThreads();
    std::lock_guard lock(threads.mutex);
    std::erase(threads.list, this);
    --s_ThreadCount;
    s_Current = nullptr;
}

/// When the engine is closed at the same moment, then either this thread sees that, or the thread that closes it sees
/// this one inside.
bool EngineVisit::Thread::TryToEnter()
{
    m_IsInside = true;
    if (!s_IsClosed)
        return true;
    m_IsInside = false;
    return false;
}

void EngineVisit::Thread::WaitOutside()
{
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (!TryToEnter())
    {
        if (s_IsClosedForGood || std::chrono::steady_clock::now() > end)
        {
            m_IsEnding = true;
            pthread_exit(nullptr);
        }
        std::this_thread::sleep_for(kPause);
    }
}

EngineVisit::EngineVisit()
{
    if (!s_Current)
        return;
    m_IsWelcome = !s_Current->m_IsEnding;
    if (m_IsWelcome && s_Current->m_Depth == 0 && !s_Current->TryToEnter())
        s_Current->WaitOutside();
    ++s_Current->m_Depth;
}

EngineVisit::~EngineVisit()
{
    if (s_Current && --s_Current->m_Depth == 0)
        s_Current->m_IsInside = false;
}

void EngineVisit::CloseEngine()
{
    static auto s_Patience = std::chrono::steady_clock::duration(kPatience); // for all times together
    s_IsClosed = true;
    Threads& threads = GetThreads();
    const auto isAnyoneInside = [&]
    {
        std::lock_guard lock(threads.mutex);
        return std::ranges::any_of(threads.list, [](const Thread* thread) { return thread->m_IsInside.load(); });
    };
    for (; s_Patience > 0s && isAnyoneInside(); s_Patience -= kPause)
        std::this_thread::sleep_for(kPause);
}

void EngineVisit::CloseEngineForGood()
{
    CloseEngine();
    s_IsClosedForGood = true;
}

bool EngineVisit::OpenEngine()
{
    if (!IsMainThread() || s_IsClosedForGood)
        return false;
    s_IsClosed = false;
    return true;
}

} // namespace Scripting
