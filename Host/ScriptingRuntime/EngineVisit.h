#pragma once

#include <atomic>

namespace Scripting
{

/// A call of the engine, as threads that scripts have started see it. Such threads may outlive the game, so they learn
/// here that the engine goes:
///
/// - Until the game quits, they come and go as they like.
/// - From then on they get in only while the main thread runs a script: OnDestroy may wait for what they do. At other
///   times it takes the engine apart, and they wait outside.
/// - Who is still outside when nothing of the engine is left ends there, as if by pthread_exit().
///
/// Other threads take no part: those of the engine end with it.
class EngineVisit
{
public:
    /// Returns false while scripts have no thread of their own.
    static bool IsNeeded() { return s_ThreadCount.load(std::memory_order_relaxed) != 0; }

    EngineVisit();
    ~EngineVisit();
    EngineVisit(const EngineVisit&) = delete;
    EngineVisit& operator=(const EngineVisit&) = delete;

    /// Returns whether the thread may use the engine. Destructors of a thread that ends here may not: the engine may be
    /// gone.
    bool IsWelcome() const { return m_IsWelcome; }

    /// Counts one thread's visits, from its start to its end.
    class Thread
    {
    public:
        Thread();
        ~Thread();
        Thread(const Thread&) = delete;
        Thread& operator=(const Thread&) = delete;

    private:
        friend EngineVisit;

        bool TryToEnter();
        void WaitOutside();

        std::atomic<bool> m_IsInside = false;
        int m_Depth = 0; // more than one if the engine calls scripts
        bool m_IsEnding = false;
    };

    /// Called when the game quits. From then on, only scripts of the main thread open the engine again, each while it
    /// runs.
    static void CloseEngine();
    static void CloseEngineForGood();

    /// Stands around each script call of the engine. It does nothing on other threads.
    class ScriptOfMainThread
    {
    public:
        ScriptOfMainThread() : m_Opens(s_IsClosed.load(std::memory_order_relaxed) && OpenEngine()) {}
        ~ScriptOfMainThread()
        {
            if (m_Opens) [[unlikely]]
                CloseEngine();
        }
        ScriptOfMainThread(const ScriptOfMainThread&) = delete;
        ScriptOfMainThread& operator=(const ScriptOfMainThread&) = delete;

    private:
        bool m_Opens;
    };

private:
    static bool OpenEngine();

    static std::atomic<int> s_ThreadCount;
    static std::atomic<bool> s_IsClosed;

    bool m_IsWelcome = true;
};

} // namespace Scripting
