#pragma once

#include <cstdint>

class GLApi;

/// The ways to read what shaders may have written.
enum GLBarrierKind : uint32_t
{
    kGLBarrierVertexAttribArray,
    kGLBarrierElementArray,
    kGLBarrierUniform,
    kGLBarrierTextureFetch,
    kGLBarrierShaderImage,
    kGLBarrierCommand,
    kGLBarrierPixelBuffer,
    kGLBarrierTextureUpdate,
    kGLBarrierBufferUpdate,
    kGLBarrierFramebuffer,
    kGLBarrierAtomicCounter,
    kGLBarrierShaderStorage,
    kGLBarrierKindCount
};

/// Makes reads wait for what shaders have written. OpenGL orders everything else by itself, but must be told of these
/// writes. A resource that shaders write remembers when, and its next readers ask:
///
///     texture.writeSequence = barriers.GetWriteSequence();              // a shader writes
///     ...
///     barriers.Require(kGLBarrierTextureFetch, texture.writeSequence);  // the next draw samples it
///     barriers.Flush(api);                                              // right before the draw
///
/// There is one barrier for a draw at most, and none when no shader writes.
class GLBarriers
{
public:
    // The barriers that may wait until the next draw, dispatch or indirect draw, as bits of glMemoryBarrier.
    static constexpr uint32_t kDrawMask = 0x3C2F;
    static constexpr uint32_t kDispatchMask = 0x382C;
    static constexpr uint32_t kIndirectDrawMask = 0x3C6F;

    /// The number that the next write gets.
    uint64_t GetWriteSequence() const { return m_Sequence + 1; }
    /// The number of the last write that the barriers given now cover.
    uint64_t GetSequence() const { return m_Sequence; }
    bool IsNeeded(GLBarrierKind kind, uint64_t writeSequence) const { return m_LastBarriers[kind] < writeSequence; }

    /// Notes what the next draw or dispatch reads.
    void Require(GLBarrierKind kind, uint64_t writeSequence);
    /// Issues the barrier now, for what the next call of OpenGL reads or replaces itself.
    void IssueIfNeeded(GLApi& api, GLBarrierKind kind, uint64_t writeSequence);
    /// Sets the barriers that the next Flush may issue, if it is not for a plain draw. Other barriers go on waiting.
    void SetMask(uint32_t mask) { m_Mask = mask; }
    void Flush(GLApi& api);

private:
    uint64_t m_LastBarriers[kGLBarrierKindCount] = {}; // the sequence at the time
    uint64_t m_Sequence = 0;
    uint32_t m_Pending = 0; // bits of glMemoryBarrier
    uint32_t m_Mask = kDrawMask;
};
