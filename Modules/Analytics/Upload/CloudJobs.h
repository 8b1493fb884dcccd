#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Threads/Mutex.h"

#include <memory>
#include <optional>

/// The thread on which events are stored and sent. What is given to it is done piece by piece, in the order in which it
/// came, so that whatever only this work touches needs no lock:
///
///     m_Jobs.Run([this, text = std::move(text)] { m_Queue.SetSessionHeader(text); });
///
/// Any thread may give work. In an engine without jobs it is done at once.
class CloudJobs
{
public:
    ~CloudJobs() { Shutdown(); }

    void Start();
    /// Does all work that it has been given, refuses any other, and ends the thread.
    void Shutdown();

    /// Gives work to the thread. Before the start and after the shutdown, it returns false, and nothing happens.
    template <class Function>
    bool Run(Function function)
    {
        struct Work : AnyWork
        {
            explicit Work(Function&& function) : function(std::move(function)) {}
            void Run() override { function(); }
            Function function;
        };
        return Add(std::make_unique<Work>(std::move(function)));
    }

private:
    struct AnyWork
    {
        virtual ~AnyWork() = default;
        virtual void Run() = 0;
    };

    bool Add(std::unique_ptr<AnyWork> work);
    void RunAll();

    Mutex m_Mutex; // guards the next three. Never held while work is done.
    dynamic_array<std::unique_ptr<AnyWork>> m_Waiting;
    bool m_IsOpen = false;
    bool m_IsRunning = false;
    std::optional<JobQueue> m_Queue;
};
