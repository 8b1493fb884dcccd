#pragma once

#include <atomic>
#include <cstdint>

class AtomicQueue;

/// Work for the end of a frame, typically the release of something that this frame may still use.
class EndOfFrameCallback
{
public:
    /// Does the work and disposes of the object. Runs on the main thread.
    virtual void Run() = 0;

protected:
    ~EndOfFrameCallback() = default;
};

/// Any thread hands over work; the main thread does it when the frame ends:
///
///     EndOfFrameCallbacks::Get().Enqueue(new ReleaseBuffer(buffer));
///
/// What is left when the engine stops is done then.
class EndOfFrameCallbacks
{
public:
    static EndOfFrameCallbacks& Get();

    EndOfFrameCallbacks();
    EndOfFrameCallbacks(const EndOfFrameCallbacks&) = delete;
    ~EndOfFrameCallbacks();

    void Enqueue(EndOfFrameCallback* callback, bool nextFrame = false);

    /// Called by the main thread, once a frame.
    void Trigger();

private:
    std::atomic<uint32_t> m_Current{0};
    AtomicQueue* m_Queues[2]; // for this frame and for the next, in turn
};
