#pragma once

#include <cstdint>

class GraphicsBuffer;
class RenderingCommandBuffer;
struct AsyncGPUReadbackRequest;

/// Brings numbers back from the graphics device, some frames later. The object that waits for them may be destroyed
/// meanwhile:
///
///     if (request.IsCompleted())
///     {
///         request.Reset();
///         ...                                      // what OnReadback has kept
///     }
///     else if (!request.IsBusy())
///     {
///         request.MarkRequested();
///         request.Request(commands, buffer, size, offset);
///     }
///
/// Main thread only.
class VFXReadbackRequest
{
public:
    VFXReadbackRequest();
    VFXReadbackRequest(const VFXReadbackRequest&) = delete;
    virtual ~VFXReadbackRequest();

    void Request(RenderingCommandBuffer& commands, const GraphicsBuffer& buffer, uint32_t size, uint32_t offset);
    void MarkRequested() { m_State = kRequested; }
    /// Makes the result of the transfer that is under way be ignored.
    void Cancel();
    void Reset() { m_State = kIdle; }

    bool IsBusy() const { return m_State != kIdle; } ///< also when it is completed, until Reset
    bool IsCompleted() const { return m_State == kCompleted; }

protected:
    /// Called when the data are there, or couldn't be had.
    virtual void OnReadback(const AsyncGPUReadbackRequest& result) = 0;

private:
    enum State
    {
        kIdle,
        kRequested,
        kCompleted,
        kCancelled ///< but still under way
    };

    static void OnReadbackComplete(const AsyncGPUReadbackRequest& result, uint64_t id, uint64_t);

    const uint64_t m_ID;
    State m_State = kIdle;
};
