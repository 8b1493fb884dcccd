#include "Host/Gpu/Raster/RowThreads.h"

#include <algorithm>

namespace Host::Gpu
{
RowThreads& RowThreads::Get()
{
    static thread_local RowThreads t_Threads;
    return t_Threads;
}

RowThreads::RowThreads()
{
    const uint32_t count = std::clamp(std::thread::hardware_concurrency(), 1u, 8u);
    for (uint32_t i = 1; i < count; ++i)
        m_Threads.emplace_back([this] { Help(); });
}

RowThreads::~RowThreads()
{
    const std::scoped_lock lock(m_Mutex);
    m_IsEnding = true;
    m_HasWork.notify_all();
}

void RowThreads::Run(const std::function<void()>& work)
{
    {
        const std::scoped_lock lock(m_Mutex);
        m_Work = &work;
        ++m_Round;
    }
    m_HasWork.notify_all();
    work();
    std::unique_lock lock(m_Mutex);
    m_Work = nullptr; // threads that wake up from here on find no work
    m_IsDone.wait(lock, [this] { return m_HelperCount == 0; });
}

void RowThreads::Help()
{
    std::unique_lock lock(m_Mutex);
    for (uint64_t round = 0;;)
    {
        m_HasWork.wait(lock, [&] { return m_IsEnding || (m_Work && m_Round != round); });
        if (m_IsEnding)
            return;
        round = m_Round;
        const std::function<void()>& work = *m_Work;
        ++m_HelperCount;
        lock.unlock();
        work();
        lock.lock();
        if (--m_HelperCount == 0)
            m_IsDone.notify_one();
    }
}
} // namespace Host::Gpu
