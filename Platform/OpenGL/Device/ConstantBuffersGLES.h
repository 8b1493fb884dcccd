#pragma once

#include "Platform/OpenGL/GLApi.h"

#include <memory>

/// The constant buffers of shaders. Programs that have one of the same name and size share it. Each is a block of
/// memory here, and becomes a buffer of OpenGL's when a draw needs it and something in it has changed:
///
///     const int32_t buffer = buffers.GetConstantBufferIndex(MakeKey(nameID, size));
///     buffers.SetConstantBufferBinding(buffer, bindIndex, false);
///     buffers.SetConstantBufferData(buffer, offset, &value, sizeof(value));
///     buffers.UpdateConstantBuffers(kStereoEyeMono, false);      // before the draw
///
/// The device owns it; only the device's thread uses it.
class ConstantBuffersGLES
{
public:
    static constexpr uint64_t MakeKey(uint32_t nameID, uint32_t size) { return uint64_t(size) << 32 | nameID; }

    explicit ConstantBuffersGLES(GLApi& api);
    ConstantBuffersGLES(const ConstantBuffersGLES&) = delete;
    ~ConstantBuffersGLES();

    /// Returns -1 when there is none.
    int32_t GetConstantBufferIndex(uint64_t key) const;
    /// Finds or makes a buffer. Without data, a new one holds zeros, and an old one keeps what it has. What lies behind
    /// the data doesn't count any more.
    int32_t CreateConstantBuffer(uint64_t key, const void* data, size_t size);
    /// Notes that somebody's own buffer has taken the buffer's place, until SetConstantBufferBinding ends that by
    /// `force`.
    void MarkConstantBufferOverridden(uint64_t key);
    /// Does the same for the buffer that is bound to `bindIndex`.
    void MarkBindingOverridden(int32_t bindIndex);
    // Both do nothing for an index of -1.
    void SetConstantBufferBinding(int32_t index, int32_t bindIndex, bool force);
    void SetConstantBufferData(int32_t index, uint32_t offset, const void* data, size_t size);
    /// Binds the buffer `to` in place of the buffer `from`. Makes `to` if it doesn't exist.
    void MoveBinding(uint64_t from, uint64_t to);
    /// Call it before a program binds the buffers that it reads.
    void ResetBindings();

    /// Gives each eye a buffer of its own, which stands in for the target.
    void LinkConstantBufferVariants(uint32_t left, uint32_t right, uint32_t target, uint32_t size);
    /// Uploads what has changed, and binds the buffers. `eye` is a StereoEye; `skipUnchanged` leaves out what is the
    /// same for both.
    void UpdateConstantBuffers(uint32_t eye, bool skipUnchanged);
    /// Notes that the GPU reads the buffers that are bound.
    void RecordUse();

private:
    struct Record;
    dynamic_array<Record*> m_Buffers; // in the order in which they were made
    GLApi& m_Api;
};
