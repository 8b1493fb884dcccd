#include "Host/Sound/Threads.h"

#include "Host/Sound/Decoding/Stream.h"
#include "Host/Sound/Mixer.h"
#include "Host/Sound/Output/Output.h"
#include "Host/Sound/System.h"

#include <SDL2/SDL_thread.h>
#include <algorithm>
#include <pthread.h>
#include <vector>
#ifdef __SSE__
#include <xmmintrin.h>
#endif

namespace SoundKit
{
StreamThread::StreamThread(System& system) : m_System(system), m_Thread([this] { Run(); })
{
    pthread_setname_np(m_Thread.native_handle(), "Sound streams");
}

StreamThread::~StreamThread()
{
    m_IsStopping = true;
    Wake();
    m_Thread.join();
}

void StreamThread::Add(Stream& stream)
{
    {
        std::lock_guard lock(m_Lock);
        m_Streams.push_back(&stream);
        m_StreamCount = m_Streams.size();
    }
    Wake();
}

void StreamThread::Remove(Stream& stream)
{
    {
        std::lock_guard lock(m_Lock);
        std::erase(m_Streams, &stream);
        m_StreamCount = m_Streams.size();
    }
    while (m_Decoded == &stream)
        m_Decoded.wait(&stream);
}

void StreamThread::Wake()
{
    ++m_WakeCount;
    m_WakeCount.notify_one();
}

bool StreamThread::TakeStream(size_t index)
{
    std::lock_guard lock(m_Lock);
    if (index >= m_Streams.size())
        return false;
    m_Decoded = m_Streams[index];
    return true;
}

void StreamThread::Run()
{
    while (!m_IsStopping)
    {
        const uint32_t seen = m_WakeCount;
        bool hasMore = false;
        for (size_t i = 0; TakeStream(i); ++i)
        {
            hasMore |= m_Decoded.load()->Decode();
            m_Decoded = nullptr;
            m_Decoded.notify_all();
        }
        if (!hasMore)
            m_WakeCount.wait(seen);
    }
    m_System.SendEvent(kThreadEnds);
}

LoadingThread::LoadingThread(System& system) : m_System(system), m_Thread([this] { Run(); })
{
    pthread_setname_np(m_Thread.native_handle(), "Sound loading");
}

LoadingThread::~LoadingThread()
{
    {
        std::lock_guard lock(m_Lock);
        m_IsStopping = true;
    }
    m_Changed.notify_all();
    m_Thread.join();
}

void LoadingThread::Add(Sound& sound, std::function<void()> open)
{
    {
        std::lock_guard lock(m_Lock);
        m_Tasks.push_back({&sound, std::move(open)});
    }
    m_Changed.notify_all();
}

void LoadingThread::WaitFor(const Sound& sound)
{
    std::unique_lock lock(m_Lock);
    m_Changed.wait(lock,
                   [&] {
                       return std::none_of(m_Tasks.begin(), m_Tasks.end(),
                                           [&](const Task& task) { return task.sound == &sound; });
                   });
}

void LoadingThread::Run()
{
    std::unique_lock lock(m_Lock);
    for (;;)
    {
        m_Changed.wait(lock, [&] { return m_IsStopping || !m_Tasks.empty(); });
        if (m_Tasks.empty())
            break;
        const std::function<void()> open = std::move(m_Tasks.front().open);
        lock.unlock();
        open();
        lock.lock();
        m_Tasks.pop_front();
        m_Changed.notify_all();
    }
    lock.unlock();
    m_System.SendEvent(kThreadEnds);
}

MixerThread::MixerThread(System& system, std::unique_ptr<Output> output)
    : m_System(system), m_Output(std::move(output)), m_Thread([this] { Run(); })
{
    pthread_setname_np(m_Thread.native_handle(), "Sound mixer");
}

MixerThread::~MixerThread()
{
    m_IsStopping = true;
    m_Output->Stop();
    m_Thread.join();
}

void MixerThread::Run()
{
#ifdef __SSE__
    constexpr unsigned kNoDenormals = 0x8040; // sounds that fade away would take a hundred times as long
    _mm_setcsr(_mm_getcsr() | kNoDenormals);
#endif
    Mixer& mixer = *m_System.m_Mixer;
    std::vector<float> block(size_t(mixer.GetBlockFrames()) * size_t(mixer.GetChannels()));
    while (!m_IsStopping)
    {
        mixer.MixBlock(block.data());
        m_Output->Write(block.data(), mixer.GetBlockFrames());
    }
    SDL_TLSCleanup(); // what the library keeps for a thread that isn't its own
    m_System.SendEvent(kThreadEnds);
}
} // namespace SoundKit
