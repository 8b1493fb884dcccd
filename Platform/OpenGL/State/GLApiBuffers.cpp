/*
 * Binds, fills, maps, copies and deletes OpenGL buffers, and sets the vertex arrays and attributes
 * through which draws read them. Bindings are mirrored in members such as m_Buffers and
 * m_UniformBuffers, and while m_IsCaching is on, a bind that matches its mirror is not sent. Work
 * on a buffer's memory goes through BindForWork, which binds it and gives the target for the call
 * that follows. The mirrors hold only if binds go through these methods, so DeleteGLBuffer takes a
 * dying name out of them first, and the two reset methods bring them and the context back to a
 * known start.
 */
#include "Platform/OpenGL/GLApi.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// Buffers, and the vertices that draws read from them.

static constexpr GLenum kBufferTargets[] = {GL_ELEMENT_ARRAY_BUFFER, GL_ARRAY_BUFFER,      GL_COPY_WRITE_BUFFER,
                                            GL_COPY_READ_BUFFER,     GL_PIXEL_PACK_BUFFER, GL_DISPATCH_INDIRECT_BUFFER,
                                            GL_DRAW_INDIRECT_BUFFER, GL_UNIFORM_BUFFER,    GL_SHADER_STORAGE_BUFFER,
                                            GL_ATOMIC_COUNTER_BUFFER};

// Zero is OpenGL's own "nothing bound", while kNoGLObject marks a deleted handle or an unknown
// binding. Neither may reach a delete call.
static bool IsObject(GLuint name)
{
    return name != 0 && name != kNoGLObject;
}

// The index buffer gets no bind here, because that binding belongs to the vertex array. Its entry
// stays kNoGLObject until ResetVertexArray binds 0.
void GLApi::ResetBufferBindings()
{
    const GraphicsCapsGLES& caps = GetGLCaps();
    std::fill(std::begin(m_Buffers), std::end(m_Buffers), kNoGLObject);
    std::fill(std::begin(m_UniformBuffers), std::end(m_UniformBuffers), IndexedBinding());
    std::fill(std::begin(m_ShaderStorageBuffers), std::end(m_ShaderStorageBuffers), kNoGLObject);
    std::fill(std::begin(m_AtomicCounterBuffers), std::end(m_AtomicCounterBuffers), kNoGLObject);

    BindBuffer(kGLArrayBuffer, 0);
    // Targets that the context lacks would raise a GL error, so each of these binds waits for its
    // capability.
    if (caps.isAtLeastES3)
        BindBuffer(kGLPixelPackBuffer, 0);
    if (caps.hasDrawIndirect)
        BindBuffer(kGLDrawIndirectBuffer, 0);
    if (caps.hasCopyBuffer)
    {
        BindBuffer(kGLCopyReadBuffer, 0);
        BindBuffer(kGLCopyWriteBuffer, 0);
    }
    for (uint32_t i = 0; i < caps.maxUniformBufferBindings; ++i)
        BindUniformBufferBase(i, 0);
    // Storage buffers, atomic counters and indirect dispatch all come with compute, so one test
    // covers the rest.
    if (!GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute))
        return;
    for (uint32_t i = 0; i < caps.maxShaderStorageBufferBindings; ++i)
        BindShaderStorageBuffer(i, 0);
    for (uint32_t i = 0; i < caps.maxAtomicCounterBufferBindings; ++i)
        BindAtomicCounterBuffer(i, 0);
    BindBuffer(kGLDispatchIndirectBuffer, 0);
}

void GLApi::BindBuffer(GLBufferTarget target, GLuint buffer)
{
    // Targets from kGLCachedBufferTargetCount on have no entry in m_Buffers and are bound anew
    // each time.
    if (target < kGLCachedBufferTargetCount)
    {
        if (m_IsCaching && m_Buffers[target] == buffer)
            return;
        m_Buffers[target] = buffer;
        // Only a change of the index buffer raises the flag. It is never lowered here.
        needsReapply |= target == kGLElementArrayBuffer;
    }
    glBindBuffer(kBufferTargets[target], buffer);
}

// Binds the buffer for a call on its memory. Without bindsBuffersAtOwnTarget, the caller's target
// gives way to memoryBufferTarget, so callers must use the returned enum and not their own. As the
// call sits in the argument list of the GL function, the bind is done before that function runs.
GLenum GLApi::BindForWork(GLBufferTarget target, GLuint buffer)
{
    if (!GetGLCaps().bindsBuffersAtOwnTarget)
        target = GLBufferTarget(GetGLCaps().memoryBufferTarget);
    BindBuffer(target, buffer);
    return kBufferTargets[target];
}

// glGenBuffers only reserves a name. The bind inside BufferData makes it a buffer. With null data
// the storage is allocated but its contents are undefined.
GLuint GLApi::CreateGLBuffer(GLBufferTarget target, size_t size, const void* data, GLenum usage)
{
    GLuint buffer = 0;
    glGenBuffers(1, &buffer);
    BufferData(buffer, target, size, data, usage);
    return buffer;
}

// Each binding of the buffer is undone through the normal bind methods, so mirror and context
// change together. If a mirror kept the name and a new buffer received the same one, its first
// bind would look redundant and be skipped.
void GLApi::DeleteGLBuffer(GLuint& buffer)
{
    if (!IsObject(buffer))
        return;
    // OpenGL forgets the name wherever it is bound, and may give it to the next buffer.
    for (uint32_t target = 0; target < kGLCachedBufferTargetCount; ++target)
    {
        if (m_Buffers[target] == buffer)
            BindBuffer(GLBufferTarget(target), 0);
    }
    for (uint32_t i = 0; i < std::size(m_UniformBuffers); ++i)
    {
        if (m_UniformBuffers[i].buffer == buffer)
            BindUniformBufferBase(i, 0);
    }
    for (uint32_t i = 0; i < std::size(m_ShaderStorageBuffers); ++i)
    {
        if (m_ShaderStorageBuffers[i] == buffer)
            BindShaderStorageBuffer(i, 0);
    }
    for (uint32_t i = 0; i < std::size(m_AtomicCounterBuffers); ++i)
    {
        if (m_AtomicCounterBuffers[i] == buffer)
            BindAtomicCounterBuffer(i, 0);
    }
    for (uint32_t i = 0; i < std::size(m_Attributes); ++i)
    {
        if (m_Attributes[i].buffer == buffer)
            DisableVertexAttribute(i);
    }
    glDeleteBuffers(1, &buffer);
    // The caller's variable is overwritten, so a second call with it returns at the top.
    buffer = kNoGLObject;
}

void GLApi::BufferData(GLuint buffer, GLBufferTarget target, size_t size, const void* data, GLenum usage)
{
    glBufferData(BindForWork(target, buffer), GLsizeiptr(size), data, usage);
}

void GLApi::BufferSubData(GLuint buffer, GLBufferTarget target, size_t offset, size_t size, const void* data)
{
    glBufferSubData(BindForWork(target, buffer), GLintptr(offset), GLsizeiptr(size), data);
}

// Returns null when mapping fails. The buffer must be unmapped, with the same target argument,
// before draws or copies use it.
void* GLApi::MapBufferRange(GLuint buffer, GLBufferTarget target, size_t offset, size_t size, GLbitfield access)
{
    return glMapBufferRange(BindForWork(target, buffer), GLintptr(offset), GLsizeiptr(size), access);
}

// False can mean that the contents were lost while mapped, and then the data has to be written
// again.
bool GLApi::UnmapBuffer(GLuint buffer, GLBufferTarget target)
{
    return glUnmapBuffer(BindForWork(target, buffer)) == GL_TRUE;
}

// The offset counts from the start of the mapped range, not of the buffer, and the range must have
// been mapped with GL_MAP_FLUSH_EXPLICIT_BIT.
void GLApi::FlushMappedBufferRange(GLuint buffer, GLBufferTarget target, size_t offset, size_t size)
{
    glFlushMappedBufferRange(BindForWork(target, buffer), GLintptr(offset), GLsizeiptr(size));
}

// The two copy targets exist for this purpose, so vertex, index and uniform bindings stay
// untouched. If source and destination are the same buffer, the ranges must not overlap.
void GLApi::CopyBufferSubData(GLuint source, GLuint destination, size_t sourceOffset, size_t destinationOffset,
                              size_t size)
{
    BindBuffer(kGLCopyReadBuffer, source);
    BindBuffer(kGLCopyWriteBuffer, destination);
    glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, GLintptr(sourceOffset), GLintptr(destinationOffset),
                        GLsizeiptr(size));
}

void GLApi::ZeroBufferRange(GLuint buffer, GLBufferTarget target, size_t offset, size_t size)
{
    // OpenGL refuses to map an empty range.
    if (size == 0)
        return;
    // All the bytes are overwritten, so the driver may drop the old ones instead of waiting for
    // draws that still read them. If mapping fails, nothing is written.
    if (void* memory = MapBufferRange(buffer, target, offset, size, GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT))
    {
        memset(memory, 0, size);
        UnmapBuffer(buffer, target);
    }
}

void GLApi::BindElementArrayBuffer(GLuint buffer)
{
    BindBuffer(kGLElementArrayBuffer, buffer);
}

void GLApi::BindPixelPackBuffer(GLuint buffer)
{
    BindBuffer(kGLPixelPackBuffer, buffer);
}

void GLApi::BindUniformBufferBase(uint32_t index, GLuint buffer)
{
    // Size 0 stands for the whole buffer. It can't be confused with a range, since OpenGL wants a
    // positive size when a range of a buffer is bound.
    const IndexedBinding binding = {buffer, 0, 0};
    if (m_IsCaching && m_UniformBuffers[index] == binding)
        return;
    m_UniformBuffers[index] = binding;
    glBindBufferBase(GL_UNIFORM_BUFFER, index, buffer);
}

void GLApi::BindUniformBufferRange(uint32_t index, GLuint buffer, size_t offset, size_t size)
{
    const IndexedBinding binding = {buffer, offset, size};
    if (m_IsCaching && m_UniformBuffers[index] == binding)
        return;
    m_UniformBuffers[index] = binding;
    glBindBufferRange(GL_UNIFORM_BUFFER, index, buffer, GLintptr(offset), GLsizeiptr(size));
}

// The reference must be the mirror entry for this same target and index, since it is both compared
// and updated here.
void GLApi::BindIndexed(GLenum target, uint32_t index, GLuint& binding, GLuint buffer)
{
    if (m_IsCaching && binding == buffer)
        return;
    binding = buffer;
    glBindBufferBase(target, index, buffer);
}

void GLApi::BindShaderStorageBuffer(uint32_t index, GLuint buffer)
{
    BindIndexed(GL_SHADER_STORAGE_BUFFER, index, m_ShaderStorageBuffers[index], buffer);
}

void GLApi::BindAtomicCounterBuffer(uint32_t index, GLuint buffer)
{
    BindIndexed(GL_ATOMIC_COUNTER_BUFFER, index, m_AtomicCounterBuffers[index], buffer);
}

// Makes sure that a vertex array of the current context is bound, creating one if the handle names
// none, then empties it. The bind must come first, or the index buffer and attributes of the
// previously bound array would be cleared instead.
void GLApi::ResetVertexArray(GLVertexArrayHandle& array)
{
    if (GetGLCaps().hasVertexArrayObjects)
    {
        if (!IsVertexArray(array))
            array = CreateVertexArray();
        BindVertexArray(array);
    }
    // The vertex array remembers the index buffer and the attributes.
    BindBuffer(kGLElementArrayBuffer, 0);
    for (uint32_t i = 0; i < GetGLCaps().maxAttributes; ++i)
        DisableVertexAttribute(i);
}

// Vertex arrays are not shared between contexts, so the handle carries the tag of the one that
// made it.
GLVertexArrayHandle GLApi::CreateVertexArray()
{
    GLVertexArrayHandle array = {0, m_ContextTag};
    glGenVertexArrays(1, &array.name);
    return array;
}

void GLApi::DeleteVertexArray(GLVertexArrayHandle& array)
{
    const GLuint name = GetNameHere(array);
    if (IsObject(name))
        glDeleteVertexArrays(1, &name);
    // OpenGL falls back to array 0 when the bound one is deleted, and the mirror follows.
    if (m_VertexArray == array)
        m_VertexArray = {0, m_ContextTag};
    array = GLVertexArrayHandle();
}

void GLApi::BindVertexArray(const GLVertexArrayHandle& array)
{
    // Name 0 means the same in any context, so two zero handles match even if their tags differ.
    if (m_IsCaching && (array == m_VertexArray || (array.name == 0 && m_VertexArray.name == 0)))
        return;
    m_VertexArray = array;
    glBindVertexArray(GetNameHere(array));
}

bool GLApi::IsVertexArray(const GLVertexArrayHandle& array)
{
    return array.name != 0 && glIsVertexArray(GetNameHere(array)) == GL_TRUE;
}

// Stride 0 means that the mesh has no such data: the array is switched off and a constant takes
// its place. Otherwise the attribute reads from the buffer, with offset in bytes.
void GLApi::SetVertexAttribute(uint32_t index, GLuint buffer, uint32_t vertexFormat, uint32_t components,
                               uint32_t stride, size_t offset)
{
    if (stride == 0)
        DisableVertexAttribute(index);
    else if (!m_IsCaching || (m_EnabledAttributes >> index & 1) == 0)
    {
        m_EnabledAttributes |= 1U << index;
        glEnableVertexAttribArray(index);
    }

    const VertexAttribute attribute = {buffer, uint16_t(vertexFormat), uint16_t(components), stride, offset};
    if (m_IsCaching && m_Attributes[index] == attribute)
        return;
    m_Attributes[index] = attribute;

    if (stride == 0)
    {
        static constexpr GLfloat kTangent[4] = {1, 0, 0, -1};
        static constexpr GLfloat kNormal[4] = {0, 0, -1, 0};
        static constexpr GLfloat kOthers[5][4] = {{0, 0, 0, 0}, {1, 1, 1, 1}, {0, 0, 1, 0}, {1, 0, 0, 1}, {1, 0, 0, 0}};
        const bool isDirection = vertexFormat == 0;
        // For a constant, offset is no address but picks the value. Offset 8 gives kOthers[2],
        // which is {0, 0, 1, 0}, while 6 or 20 fall back to entry 0. Format 0 instead takes the
        // normal at offset 0 and the tangent at any other.
        const size_t other = offset % 4 == 0 && offset <= 16 ? offset / 4 : 0;
        glVertexAttrib4fv(index, !isDirection ? kOthers[other] : offset != 0 ? kTangent : kNormal);
        return;
    }
    const GLVertexFormat& format = m_Tables.GetGLVertexFormat(vertexFormat);
    const void* const pointer = reinterpret_cast<const void*>(offset);
    // The pointer call below captures whichever buffer is bound at GL_ARRAY_BUFFER, so this bind
    // must come first.
    BindBuffer(kGLArrayBuffer, buffer);
    // Integer attributes reach the shader as integers. The others are converted to float, and
    // normalized ones are also scaled to 0..1 or -1..1.
    if (format.mode == kGLAttributeInteger)
        glVertexAttribIPointer(index, GLint(components), format.type, GLsizei(stride), pointer);
    else
        glVertexAttribPointer(index, GLint(components), format.type, format.mode == kGLAttributeNormalized,
                              GLsizei(stride), pointer);
}

void GLApi::DisableVertexAttribute(uint32_t index)
{
    if (m_IsCaching && (m_EnabledAttributes >> index & 1) == 0)
        return;
    m_EnabledAttributes &= ~(1U << index);
    // The record goes too, so it no longer names a buffer that may be about to be deleted.
    m_Attributes[index] = VertexAttribute();
    glDisableVertexAttribArray(index);
}
