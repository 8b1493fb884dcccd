#pragma once

#include "Host/Sound/SoundKit.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace SoundKit
{
class Output;
class Stream;

/// Fills the streams' buffers whenever the mixer has taken something.
class StreamThread
{
public:
    explicit StreamThread(System& system);
    ~StreamThread();

    void Add(Stream& stream);
    void Remove(Stream& stream); ///< waits until nobody decodes it
    void Wake();                 ///< from any thread, without waiting
    bool HasStreams() const { return m_StreamCount != 0; }

private:
    void Run();
    bool TakeStream(size_t index); ///< so that nobody removes it

    System& m_System;
    std::mutex m_Lock;
    std::vector<Stream*> m_Streams;
    std::atomic<size_t> m_StreamCount{0};    // for those who don't hold the lock
    std::atomic<Stream*> m_Decoded{nullptr}; // the one that is being decoded now
    std::atomic<uint32_t> m_WakeCount{0};
    std::atomic<bool> m_IsStopping{false};
    std::thread m_Thread;
};

/// Opens sounds that nobody waits for.
class LoadingThread
{
public:
    explicit LoadingThread(System& system);
    ~LoadingThread(); ///< opens all that is left

    void Add(Sound& sound, std::function<void()> open);
    void WaitFor(const Sound& sound);

private:
    void Run();

    struct Task
    {
        Sound* sound;
        std::function<void()> open;
    };

    System& m_System;
    std::mutex m_Lock;
    std::condition_variable m_Changed;
    std::deque<Task> m_Tasks; // the first one is being done
    bool m_IsStopping = false;
    std::thread m_Thread;
};

/// Mixes as fast as an output takes it.
class MixerThread
{
public:
    MixerThread(System& system, std::unique_ptr<Output> output);
    ~MixerThread();

private:
    void Run();

    System& m_System;
    std::unique_ptr<Output> m_Output;
    std::atomic<bool> m_IsStopping{false};
    std::thread m_Thread;
};
} // namespace SoundKit
