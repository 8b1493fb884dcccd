#pragma once

#include <cstdint>

namespace Enlighten
{
/// A part of the solver's work.
class ITask
{
public:
    /// Several threads call it at once, each with its own number. Bit 0 of the result is set while there is more to do.
    virtual uint32_t Run(uint32_t worker) = 0;

protected:
    ~ITask() = default;
};

class ICancelQuery
{
public:
    virtual bool IsCancelled() = 0;

protected:
    ~ICancelQuery() = default;
};

/// The work of one thread.
struct TaskRecord
{
    ITask* task = nullptr;
    ICancelQuery* cancel = nullptr; ///< asked after every call; null when the task may always end
    uint32_t worker = 0;
};

/// The threads that the solver works on. The game provides them.
class IThreadGroup
{
public:
    virtual void Release() = 0;
    /// Starts the threads. Those that run already are ended first.
    virtual void Start() = 0;
    virtual void Stop() = 0;
    virtual int32_t GetThreadCount() const = 0;
    /// Takes a record for each thread. Returns when all have finished.
    virtual void Execute(TaskRecord* tasks) = 0;

protected:
    virtual ~IThreadGroup() = default;
};
} // namespace Enlighten
