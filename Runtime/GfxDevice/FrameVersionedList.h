#pragma once

#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <cstdint>

/// The contents of one resource in several frames. While the GPU still reads those of earlier frames, they stay:
///
///     resource->versions.Push(newContents);              // once a frame at most; a second one replaces the first
///     Use(resource->versions.Find(frame));
///
/// Lists with old versions wait in a queue, which the device empties whenever it has completed a frame.
class FrameVersionedList
{
public:
    class Version
    {
    public:
        explicit Version(uint64_t frame) : m_Frame(frame) {}
        virtual ~Version() = default;

        /// Called when nobody needs it any more.
        virtual void Release() = 0;
        /// Called when the resource is gone, though the GPU may still be reading.
        virtual void OnOwnerClosed() {}

    private:
        friend class FrameVersionedList;

        const uint64_t m_Frame;
        std::atomic<Version*> m_Older{nullptr};
    };

    /// Ends with Close, under kMemGfxDevice.
    static FrameVersionedList* Create();
    FrameVersionedList(const FrameVersionedList&) = delete;

    void Push(Version* version);
    /// The version that is valid in a frame that the GPU has not completed, or null. Any thread may ask.
    Version* Find(uint64_t frame) const;
    /// Keeps the version that is valid in the frame, and newer ones. Returns true when there is just one left, or none.
    bool ReleaseOlderThan(uint64_t frame);
    /// Call it when the resource is gone. The list follows once the GPU is done.
    void Close();

    /// Called by the device with the last frame that the GPU has completed.
    static void ReleaseCompletedFrames(uint64_t frame);

private:
    FrameVersionedList() = default;
    ~FrameVersionedList();
    template <class T>
    friend void DeleteWithLabel(T* object, struct MemLabelId label);

    void Queue();

    Mutex m_Mutex; // for every change
    std::atomic<Version*> m_Newest{nullptr};
    bool m_IsClosed = false;
    bool m_IsQueued = false;
};
