#pragma once

#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Threads/Mutex.h"

#include <memory>

/// What an object wants done on the main thread. Tasks that have not run when it goes are dropped:
///
///     MainThreadTasks<AnalyticsService> m_Tasks{*this};
///     m_Tasks.Schedule<&AnalyticsService::OnConfigReceived>();
///
/// Any thread may schedule. The object may go on any thread, also within one of its tasks, which then touches it no
/// more: destroy this member first, or call Drop.
template <class Owner>
class MainThreadTasks
{
public:
    explicit MainThreadTasks(Owner& owner) : m_State(std::make_shared<State>()) { m_State->owner = &owner; }
    MainThreadTasks(const MainThreadTasks&) = delete;
    ~MainThreadTasks() { Drop(); }

    template <auto kTask>
    void Schedule()
    {
        constexpr JobFunction kRun = [](void* userData)
        {
            const std::unique_ptr<std::shared_ptr<State>> state(static_cast<std::shared_ptr<State>*>(userData));
            Mutex::AutoLock lock((*state)->lock);
            if (Owner* const owner = (*state)->owner)
                (owner->*kTask)();
        };
        auto* const state = new std::shared_ptr<State>(m_State);
        if (BackgroundJobQueue* const queue = GetBackgroundJobQueue())
            queue->ScheduleTask(kRun, state,
                                [](void* userData) { delete static_cast<std::shared_ptr<State>*>(userData); });
        else
            kRun(state); // without jobs there is one thread
    }

    /// Waits for a task that runs on another thread.
    void Drop()
    {
        Mutex::AutoLock lock(m_State->lock);
        m_State->owner = nullptr;
    }

private:
    struct State
    {
        Mutex lock; // held while a task runs
        Owner* owner;
    };

    std::shared_ptr<State> m_State;
};
