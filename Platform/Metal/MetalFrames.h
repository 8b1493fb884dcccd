#pragma once

#include <compare>
#include <condition_variable>
#include <cstdint>
#include <mutex>

// Counters of the device. Each counter has a type of its own, since they have nothing in common.

/// Frames that were handed to the GPU. What frame n has used is the CPU's again once GetCompletedFrame() is above n.
struct SubmittedFrame
{
    uint32_t value = 0;

    auto operator<=>(const SubmittedFrame&) const = default;
};

/// Steps in one device's commands: a new one begins with each render pass, flush and frame. Buffers and textures have a
/// version for each step that has changed them, so that those before it keep what they saw.
struct CommandSequence
{
    uint64_t value = 1;

    auto operator<=>(const CommandSequence&) const = default;
};

// Any thread may ask.

/// The frame being recorded.
SubmittedFrame GetCurrentFrame();
/// The last frame that the GPU is done with.
SubmittedFrame GetCompletedFrame();

// For the device: its thread begins a frame, and the GPU's handlers complete them, in order.
void BeginNextFrame();
void SetCompletedFrame(SubmittedFrame frame);

/// Keeps the main thread from running ahead of the GPU and the screen: it takes a count before each frame, which comes
/// back when the frame is done. Any thread may give it back.
class FramesInFlightSemaphore
{
public:
    explicit FramesInFlightSemaphore(uint32_t cap) : m_Cap(cap), m_Count(cap) {}

    void Wait();
    /// Gives a count back. It never rises above the cap.
    void Signal();
    uint32_t GetCount();

private:
    const uint32_t m_Cap;
    std::mutex m_Mutex;
    std::condition_variable m_Signalled;
    uint32_t m_Count;
};

constexpr uint32_t kMaxMetalFramesInFlight = 3;
FramesInFlightSemaphore& GetFramesInFlight();
