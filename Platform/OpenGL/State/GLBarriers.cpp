/*
 * Collects the barriers that coming reads need and issues them together before a draw, or one at
 * once, numbering them so that a write already covered asks for no other.
 */
#include "Platform/OpenGL/State/GLBarriers.h"

#include "Platform/OpenGL/GLApi.h"

// Indexed by GLBarrierKind, whose order it must keep.
static constexpr GLbitfield kBarrierBits[kGLBarrierKindCount] = {
    GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT, GL_ELEMENT_ARRAY_BARRIER_BIT,       GL_UNIFORM_BARRIER_BIT,
    GL_TEXTURE_FETCH_BARRIER_BIT,       GL_SHADER_IMAGE_ACCESS_BARRIER_BIT, GL_COMMAND_BARRIER_BIT,
    GL_PIXEL_BUFFER_BARRIER_BIT,        GL_TEXTURE_UPDATE_BARRIER_BIT,      GL_BUFFER_UPDATE_BARRIER_BIT,
    GL_FRAMEBUFFER_BARRIER_BIT,         GL_ATOMIC_COUNTER_BARRIER_BIT,      GL_SHADER_STORAGE_BARRIER_BIT};

void GLBarriers::Require(GLBarrierKind kind, uint64_t writeSequence)
{
    if (IsNeeded(kind, writeSequence))
        m_Pending |= kBarrierBits[kind];
}

// A barrier gets the number before its own. The next draw's buffers are bound already: what it writes must count as
// written after the barrier.
void GLBarriers::IssueIfNeeded(GLApi& api, GLBarrierKind kind, uint64_t writeSequence)
{
    if (!IsNeeded(kind, writeSequence))
        return;
    api.glMemoryBarrier(kBarrierBits[kind]);
    // With m_Sequence at 4 the barrier is recorded as 4, so a write numbered 5 still needs one.
    m_LastBarriers[kind] = m_Sequence++;
    m_Pending &= ~kBarrierBits[kind];
}

void GLBarriers::Flush(GLApi& api)
{
    const GLbitfield bits = m_Pending & m_Mask;
    // A mask holds for one Flush, even if that issues nothing. Pending bits outside it stay for a
    // later one.
    m_Mask = kDrawMask;
    if (bits == 0)
        return;
    api.glMemoryBarrier(bits);
    for (uint32_t kind = 0; kind < kGLBarrierKindCount; ++kind)
    {
        if (bits & kBarrierBits[kind])
            m_LastBarriers[kind] = m_Sequence;
    }
    ++m_Sequence;
    m_Pending &= ~bits;
}
