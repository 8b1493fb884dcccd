/*
 * Runs compute programs and binds what shaders read and write: images, storage buffers, buffers
 * seen as textures, and counters. A program is compiled by CreateComputeProgram and reflected by
 * ResolveComputeProgramResources, which yields binding words that hold a place together with flags
 * for its kind and access. Before a dispatch, the uniforms, constant buffers and resources are set
 * with these words. Binding a resource asks for the barriers that its last write calls for, and
 * the dispatch issues them. Graphics shaders take the same path through the random write targets,
 * which are remembered first and bound by FlushRandomWriteTargets.
 */
#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/RandomWritesGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/Programs/GlslGpuProgramGLES.h"
#include "Platform/OpenGL/Programs/GlslReflection.h"
#include "Platform/OpenGL/State/GLTextureRecord.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Serialize/ComputeShaderData.h"

#include <algorithm>

namespace
{
// What a ComputeProgramHandle points to. It holds the name of the program, which
// DestroyComputeProgram deletes, since there is no destructor that would.
class ComputeProgramGLES final : public ComputeProgram
{
public:
    explicit ComputeProgramGLES(GLuint program) : name(program) {}
    GLuint name;
};

// The handle must not be null, which the callers check first.
GLuint GetName(ComputeProgramHandle program)
{
    return static_cast<ComputeProgramGLES*>(program)->name;
}

bool HasCompute()
{
    return GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute);
}

/// Images have no sRGB formats.
GLenum GetImageFormat(GLenum internalFormat)
{
    // GL_SRGB8_ALPHA8 becomes GL_RGBA8, and a format that isn't sRGB comes back unchanged.
    // BindImageTexture compares the result with the texture's format to see whether it needs a
    // view.
    return internalFormat == GL_SRGB8 ? GL_RGB8 : internalFormat == GL_SRGB8_ALPHA8 ? GL_RGBA8 : internalFormat;
}
} // namespace

// --- Images and buffers ---

void GfxDeviceGLES::BindImageTexture(TextureID id, uint32_t binding, uint32_t mip)
{
    GLTextureRecord* const texture = id == kNoTextureID ? nullptr : FindTextureRecord(id);
    if (!texture) // released: the place must not keep another one
        return m_Api.glBindImageTexture(binding & GLBindingWord::kPlaceMask, 0, 0, GL_TRUE, 0, GL_READ_ONLY, GL_RGBA8);
    const GLenum format = GetImageFormat(texture->internalFormat);
    GLuint name = texture->name;
    if (format != texture->internalFormat)
    {
        // Without views an sRGB texture can't be bound as an image, and the place keeps what it
        // has.
        if (!GetGLCaps().hasTextureView)
            return;
        // The view is made at the first use and kept in the texture's record. It shares the
        // storage, so what a shader writes through it shows in the texture.
        if (texture->secondaryName == 0)
        {
            texture->secondaryName = m_Api.GenTexture();
            // A 3D texture counts as one layer in a view, whatever its depth. For other targets
            // the depth is the number of layers.
            const bool isVolume = texture->target == GL_TEXTURE_3D;
            m_Api.glTextureView(texture->secondaryName, texture->target, texture->name, format, 0, texture->mipCount, 0,
                                isVolume ? 1 : texture->depth);
        }
        name = texture->secondaryName;
    }
    GLBarriers& barriers = m_State->barriers;
    // The barrier is for the write before this binding, so it must be asked for before the
    // sequence is replaced by the new one.
    barriers.Require(kGLBarrierShaderImage, texture->writeSequence);
    texture->writeSequence = barriers.GetWriteSequence();
    const bool reads = (binding & GLBindingWord::kReads) != 0;
    // A word without either flag gives write access, as for the random write targets, which pass a
    // bare index. Both flags give read and write access, and kReads alone gives read access.
    const GLenum access = !reads ? GL_WRITE_ONLY : binding & GLBindingWord::kWrites ? GL_READ_WRITE : GL_READ_ONLY;
    // GL_TRUE binds all layers of the mip level, not a single one.
    m_Api.glBindImageTexture(binding & GLBindingWord::kPlaceMask, name, GLint(mip), GL_TRUE, 0, access, format);
}

/// Binds it for programs that see its elements as numbers of one format.
void GfxDeviceGLES::BindTypedBuffer(BufferGLES& buffer, uint32_t binding)
{
    if (!GetGLCaps().hasTextureBuffer)
        return;
    // The ID is made once and stays with the buffer until ForgetComputeState frees it.
    if (buffer.compute.textureView == kNoTextureID)
        buffer.compute.textureView = CreateTextureID();
    // A buffer can get another OpenGL object during its life. The view would go on showing the old
    // one, so it is attached again when the name differs.
    if (buffer.compute.viewedName != buffer.GetName())
    {
        buffer.compute.viewedName = buffer.GetName();
        // Elements count as floats unless the word says that they are integers.
        const GraphicsFormat format = binding & GLBindingWord::kSignedElements     ? kFormatR32_SInt
                                      : binding & GLBindingWord::kUnsignedElements ? kFormatR32_UInt
                                                                                   : kFormatR32_SFloat;
        if (GLTextureRecord* const view = GetOrCreateGLTexture(m_Api, GL_TEXTURE_BUFFER, buffer.compute.textureView))
        {
            m_Api.TexBuffer(view->name, format, buffer.GetName());
            view->internalFormat = m_Api.GetTables().GetGLFormatDesc(format).internalFormat;
        }
    }
    // Here the paths part: without the flag for a texture buffer the view is bound as an image
    // that shaders can write, otherwise it goes to a texture unit for fetches.
    if (!(binding & GLBindingWord::kTextureBuffer))
        return BindImageTexture(buffer.compute.textureView, binding & GLBindingWord::kPlaceMask, 0);
    m_State->barriers.Require(kGLBarrierTextureFetch, buffer.compute.writeSequence);
    if (const GLTextureRecord* const view = FindTextureRecord(buffer.compute.textureView))
        m_State->SetTextureUnit(view->name, GL_TEXTURE_BUFFER, binding & GLBindingWord::kTextureUnitMask);
}

void GfxDeviceGLES::BindComputeBuffer(GfxBufferID id, int32_t place, BufferAccessGLES access, CounterPlaceGLES counter)
{
    BufferGLES* const buffer = FindBuffer(id);
    if (!buffer || !buffer->IsCompute() || !buffer->GetData())
        return access == BufferAccessGLES::Write ? void() : BindEmptyBuffer(place);
    const uint32_t binding = uint32_t(place);
    // The value -1 has every bit set and would pass for a word with these flags, so it must be
    // excluded by name. Such a buffer isn't bound at all, but its use, barriers and counter are
    // still dealt with below.
    if (binding & (GLBindingWord::kImageBuffer | GLBindingWord::kTextureBuffer) && binding != GLBindingWord::kNone &&
        place != -1)
        BindTypedBuffer(*buffer, binding);
    else if (binding != GLBindingWord::kNone && place != -1)
        m_Api.BindShaderStorageBuffer(binding, buffer->GetName());
    // Reads by draws are recorded apart from the other uses.
    if (access == BufferAccessGLES::ReadByDraws)
        buffer->GetData()->RecordShaderRead();
    else
        buffer->GetData()->RecordUse();

    GLBarriers& barriers = m_State->barriers;
    // Read before the sequence is replaced at the end, because the barriers concern the earlier
    // write.
    const uint64_t written = buffer->compute.writeSequence;
    const uint32_t target = buffer->GetDesc().target;
    barriers.Require(kGLBarrierShaderStorage, written);
    // What a shader wrote can next be read by any stage that the buffer was created for, and each
    // of these has a barrier of its own. A buffer for vertices and indirect arguments asks for
    // both, in addition to the one for storage.
    if (target & kGfxBufferIndirectArguments)
        barriers.Require(kGLBarrierCommand, written);
    if (target & kGfxBufferVertex)
        barriers.Require(kGLBarrierVertexAttribArray, written);
    if (target & kGfxBufferIndex)
        barriers.Require(kGLBarrierElementArray, written);
    if (target & kGfxBufferConstant)
        barriers.Require(kGLBarrierUniform, written);
    // From here on, later users of the buffer have to wait for the shader that is about to run.
    if (access == BufferAccessGLES::Write)
        buffer->compute.writeSequence = barriers.GetWriteSequence();
    // A negative binding or offset means that the program doesn't count in this buffer.
    if (counter.binding >= 0 && counter.offset >= 0)
        BindCounter(*buffer, counter.binding, counter.offset);
}

void GfxDeviceGLES::BindEmptyBuffer(int32_t place)
{
    // Places of images are left as they are, and places of texture buffers get texture 0. For
    // storage, one buffer of 65536 bytes is made at the first need and shared by the places that
    // lack one.
    const auto binding = uint32_t(place);
    if (binding == GLBindingWord::kNone || place == -1 || binding & GLBindingWord::kImageBuffer)
        return;
    if (binding & GLBindingWord::kTextureBuffer)
        return m_State->SetTextureUnit(0, GL_TEXTURE_BUFFER, binding & GLBindingWord::kTextureUnitMask);
    constexpr size_t kSize = 1 << 16;
    DataBufferGLES*& empty = m_RandomWrites->emptyBuffer;
    if (!empty)
        empty = GetDataBufferPool().AcquireDataBuffer(kSize, kDataBufferStructured, true);
    m_Api.BindShaderStorageBuffer(binding, empty->GetName());
}

/// Programs count in a buffer that all of them share. A buffer that needs a slot there brings its count along, and
/// takes it back when another buffer needs the slot.
void GfxDeviceGLES::BindCounter(BufferGLES& buffer, int32_t binding, int32_t offset)
{
    constexpr uint32_t kSize = sizeof(uint32_t);
    RandomWritesGLES& writes = *m_RandomWrites;
    // Counters lie 4 bytes apart, so the offset 8 is slot 2.
    const int32_t slot = offset / int32_t(kSize);
    if (!buffer.counter || slot >= RandomWritesGLES::kTargetCount)
    {
        LogWarning("Compute dispatch: trying to set a Compute Buffer that is not compatible.");
        return;
    }
    // One shared buffer with a counter for each slot, made when the first program counts.
    if (!writes.counters)
        writes.counters =
            GetDataBufferPool().AcquireDataBuffer(kSize * RandomWritesGLES::kTargetCount, kDataBufferOther, true);
    GLBarriers& barriers = m_State->barriers;
    BufferGLES::ComputeState& state = buffer.compute;
    state.counterBinding = binding;
    state.counterOffset = offset;

    // A reference into the table, so that the assignments below change the owner of the slot.
    BufferGLES*& owner = writes.counterOwners[slot];
    if (owner && owner != &buffer)
    {
        // The shaders' last increments must have arrived before the count is copied back into the
        // old owner's buffer. With its slot at -1, that buffer is from then on the place where its
        // count is looked up.
        barriers.IssueIfNeeded(m_Api, kGLBarrierAtomicCounter, owner->compute.counterWriteSequence);
        owner->counter->CopyFrom(*writes.counters, size_t(offset), 0, kSize);
        owner->compute.counterSlot = -1;
        owner = nullptr;
    }
    // The count has to be brought into the slot. If the buffer sits in another slot, the newest
    // value is there and not in its own counter: moving from slot 1 to offset 12 copies the bytes
    // from 4 to 12 and frees slot 1. If it has no slot, its own counter is current.
    if (!owner)
    {
        barriers.IssueIfNeeded(m_Api, kGLBarrierAtomicCounter, state.counterWriteSequence);
        if (state.counterSlot >= 0)
        {
            writes.counters->CopyFrom(*writes.counters, size_t(state.counterSlot) * kSize, size_t(offset), kSize);
            writes.counterOwners[state.counterSlot] = nullptr;
        }
        else
            writes.counters->CopyFrom(*buffer.counter, 0, size_t(offset), kSize);
    }
    else
        barriers.Require(kGLBarrierAtomicCounter, state.counterWriteSequence);
    // The owner and the buffer's slot must change together, because eviction, deletion and the
    // reading of counts rely on each pointing to the other.
    state.counterWriteSequence = barriers.GetSequence();
    state.counterSlot = slot;
    owner = &buffer;
    m_Api.BindAtomicCounterBuffer(uint32_t(binding), writes.counters->GetName());
}

// Called before a buffer is deleted. Its count is dropped rather than copied back, and the slot
// becomes free, so that BindCounter doesn't later write to a buffer that is gone.
void GfxDeviceGLES::ForgetComputeState(BufferGLES& buffer)
{
    if (buffer.compute.counterSlot >= 0)
        m_RandomWrites->counterOwners[buffer.compute.counterSlot] = nullptr;
    if (buffer.compute.textureView == kNoTextureID)
        return;
    // The texture goes before its ID is freed, so that no new texture can get the ID while the old
    // record exists.
    DeleteTexture(buffer.compute.textureView);
    FreeTextureID(buffer.compute.textureView);
}

void GfxDeviceGLES::SetBufferCounterValue(GfxBufferID id, uint32_t value)
{
    BufferGLES* const buffer = FindBuffer(id);
    if (!buffer || !buffer->counter)
        return;
    // The buffer's own counter is set in any case, and the shared one as well while the buffer has
    // a slot there, since that is where shaders count.
    buffer->counter->Upload(0, sizeof(value), &value);
    if (buffer->compute.counterSlot >= 0)
        m_RandomWrites->counters->Upload(size_t(buffer->compute.counterSlot) * sizeof(value), sizeof(value), &value);
}

void GfxDeviceGLES::CopyBufferCounter(GfxBufferID sourceID, GfxBufferID destinationID, uint32_t destinationOffset)
{
    BufferGLES* const source = FindBuffer(sourceID);
    BufferGLES* const destination = FindBuffer(destinationID);
    if (!source || !source->counter || !destination || !destination->IsCompute() || !destination->GetData() ||
        destinationOffset + sizeof(uint32_t) > destination->GetDesc().size)
        return;
    GLBarriers& barriers = m_State->barriers;
    // Three writes may be pending: to the source, to its count and to the destination. They are
    // issued at once, because the copy below follows immediately.
    barriers.IssueIfNeeded(m_Api, kGLBarrierBufferUpdate, source->compute.writeSequence);
    barriers.IssueIfNeeded(m_Api, kGLBarrierAtomicCounter, source->compute.counterWriteSequence);
    barriers.IssueIfNeeded(m_Api, kGLBarrierBufferUpdate, destination->compute.writeSequence);
    // The current count is in the shared buffer as long as the source has a slot, at byte 12 for
    // slot 3, and otherwise at the start of its own counter.
    const int32_t slot = source->compute.counterSlot;
    const DataBufferGLES& counters = slot >= 0 ? *m_RandomWrites->counters : *source->counter;
    destination->GetData()->CopyFrom(counters, slot >= 0 ? size_t(slot) * sizeof(uint32_t) : 0, destinationOffset,
                                     sizeof(uint32_t));
}

// --- What graphics shaders write ---

void GfxDeviceGLES::SetRandomWriteTargetTexture(int32_t index, TextureID texture)
{
    SetRandomWriteTarget(index, {texture, kNoGfxBufferID});
}

void GfxDeviceGLES::SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer)
{
    SetRandomWriteTarget(index, {kNoTextureID, buffer});
}

// Remembers the target without binding it. The last index only grows here, even when an empty
// target is set, and goes back to -1 in ClearRandomWriteTargets.
void GfxDeviceGLES::SetRandomWriteTarget(int32_t index, const RandomWritesGLES::Target& target)
{
    if (index < 0 || index >= RandomWritesGLES::kTargetCount)
    {
        LogWarning("Random write target index out of bounds");
        return;
    }
    // FlushRandomWriteTargets goes up to this index, so it must cover each target that was set.
    m_RandomWrites->lastTarget = std::max(m_RandomWrites->lastTarget, index);
    m_RandomWrites->targets[index] = target;
}

void GfxDeviceGLES::ClearRandomWriteTargets()
{
    std::fill(std::begin(m_RandomWrites->targets), std::end(m_RandomWrites->targets), RandomWritesGLES::Target());
    m_RandomWrites->lastTarget = -1;
}

bool GfxDeviceGLES::HasRandomWriteTargetsBound()
{
    return m_RandomWrites->lastTarget != -1;
}

void GfxDeviceGLES::FlushRandomWriteTargets()
{
    // With no targets the last index is -1, and the loop doesn't run. Gaps between targets hold
    // neither a texture nor a buffer and are skipped.
    for (int32_t i = 0; i <= m_RandomWrites->lastTarget; ++i)
    {
        const RandomWritesGLES::Target& target = m_RandomWrites->targets[i];
        // A texture needs nothing from the program, as its index is the place of the image. It is
        // bound with its first mip level.
        if (target.texture != kNoTextureID)
            BindImageTexture(target.texture, uint32_t(i), 0);
        else if (target.buffer != kNoGfxBufferID && m_State->program)
        {
            // A buffer needs the program's binding word, which tells whether it is storage or an
            // image and where its counter lies. The place in the word is compared with the index.
            // An index of -1 is left out first, since its masked bits would look like a place.
            for (const auto& buffer : m_State->program->GetParameters()->m_BufferParams)
                if (buffer.index != -1 && int32_t(uint32_t(buffer.index) & GLBindingWord::kPlaceMask) == i)
                    BindComputeBuffer(target.buffer, buffer.index, BufferAccessGLES::Write,
                                      {buffer.deviceWords[0], buffer.deviceWords[1]});
        }
    }
}

// --- Compute programs ---

ComputeProgramHandle GfxDeviceGLES::CreateComputeProgram(const void* code, size_t size, const char* name)
{
    // Returns null on a device without compute shaders and when compiling or linking fails. The
    // other methods accept a null program and do nothing with it.
    if (!HasCompute())
        return nullptr;
    // The code comes with a size and need not end in a zero, which c_str() provides.
    const core::string source(core::string_ref(static_cast<const char*>(code), size), kMemTempAlloc);
    GLuint shader = m_Api.CompileShader(kGLStageCompute, source.c_str());
    if (!m_Api.CheckShaderCompile(shader, name, 0))
        return nullptr;
    GLuint program = m_Api.CreateLinkedComputeProgram(shader);
    // Once linked, the program runs without the shader object.
    m_Api.DeleteShader(shader);
    if (m_Api.CheckProgramLink(program, name))
        return NewWithLabel<ComputeProgramGLES>(kMemGfxDevice, program);
    LogError("ERROR: Unable to link compute shader: %s", name);
    return nullptr;
}

// Sets the caller's handle to null, so a second call does nothing.
void GfxDeviceGLES::DestroyComputeProgram(ComputeProgramHandle& program)
{
    if (!program)
        return;
    m_Api.DeleteProgram(static_cast<ComputeProgramGLES*>(program)->name);
    DeleteWithLabel(program, kMemGfxDevice);
    program = nullptr;
}

/// Finds the resource in the kernel's data. Returns null when they don't list it.
static ComputeShaderResource* FindResource(dynamic_array<ComputeShaderResource>& resources, FastPropertyName name)
{
    auto* const found = std::find_if(resources.begin(), resources.end(),
                                     [=](const ComputeShaderResource& resource) { return resource.name == name; });
    return found == resources.end() ? nullptr : found;
}

/// Appends a resource, unless the kernel's data list all that there is.
static void AddResource(dynamic_array<ComputeShaderResource>& resources, FastPropertyName name, int32_t place,
                        bool isResolved)
{
    // A resolved kernel already lists its resources, and one that is missing there is not added.
    if (isResolved)
        return;
    ComputeShaderResource& resource = resources.emplace_back();
    resource.name = name;
    resource.bindPoint = place;
}

// Turns the reflected values of a constant buffer into the engine's description of its members.
static dynamic_array<ComputeShaderParam> GetMembers(const GpuProgramParameters::ConstantBufferParameter& buffer)
{
    dynamic_array<ComputeShaderParam> members(kMemShader);
    for (const GpuProgramParameters::ValueParameter& value : buffer.values.values)
    {
        ComputeShaderParam& member = members.emplace_back();
        member.name = value.name;
        member.type = int32_t(value.type);
        // For a value in a constant buffer, the index is its offset in the block.
        member.offset = uint32_t(value.index);
        member.arraySize = value.arraySize > 1 ? uint32_t(value.arraySize) : 0; // OpenGL has 1 for what is no array
        member.rowCount = value.rows;
        member.colCount = value.cols;
    }
    return members;
}

// Asks the linked program for its resources and enters their places into the kernel. With
// `isResolved`, the kernel's lists of buffers, images and textures are taken as complete, and just
// their places are filled in. Otherwise the lists are built from what the program declares. The
// layouts of constant buffers and the loose uniforms are appended to the caller's arrays in both
// cases.
bool GfxDeviceGLES::ResolveComputeProgramResources(ComputeProgramHandle program, ComputeShaderKernel* kernel,
                                                   dynamic_array<ComputeShaderCB>* constantBuffers,
                                                   dynamic_array<ComputeUniform>* uniforms, bool isResolved)
{
    if (!program)
        return false;
    // AddResource appends, so lists left from an earlier call would keep their entries.
    if (!isResolved)
        for (auto* resources : {&kernel->cbs, &kernel->textures, &kernel->inBuffers, &kernel->outBuffers})
            resources->clear();
    UseProgramGLES(GetName(program), false, 0, 0);
    GpuProgramParameters found;
    ReflectGlslProgram(m_Api, GetName(program), true, found, nullptr, nullptr);
    GLint groupSize[3] = {};
    m_Api.glGetProgramiv(GetName(program), GL_COMPUTE_WORK_GROUP_SIZE, groupSize);
    // The group size is part of the shader's code, so the linked program is asked for it.
    kernel->threadGroupSize = {uint32_t(groupSize[0]), uint32_t(groupSize[1]), uint32_t(groupSize[2])};

    // These lie outside of any constant buffer. The index is the location that SetComputeUniform
    // passes to OpenGL.
    for (const GpuProgramParameters::ValueParameter& value : found.m_ValueParams.values)
        uniforms->push_back({value.name, value.index, value.arraySize, value.type, value.rows, value.cols});
    for (const GpuProgramParameters::ConstantBufferParameter& buffer : found.m_ConstantBuffers)
    {
        ComputeShaderCB& layout = constantBuffers->emplace_back();
        layout.name = buffer.name;
        layout.byteSize = int32_t(buffer.size);
        layout.params = GetMembers(buffer);
        AddResource(kernel->cbs, buffer.name, buffer.bindIndex, false);
    }

    // A buffer of which nothing else is known may be written.
    for (const GpuProgramParameters::BufferParameter& buffer : found.m_BufferParams)
    {
        AddResource(kernel->outBuffers, buffer.name, buffer.index, isResolved);
        // An unresolved buffer has just been added to outBuffers. A resolved one can be in either
        // list, and the search in inBuffers is for those that the shader only reads.
        ComputeShaderResource* resource = FindResource(kernel->outBuffers, buffer.name);
        if (!resource)
            resource = FindResource(kernel->inBuffers, buffer.name);
        if (!resource)
            continue;
        resource->bindPoint = buffer.index;
        // The two words are the binding and the offset of the buffer's counter, in the order that
        // BindCounter expects.
        std::copy_n(buffer.deviceWords, 2, resource->counter);
    }
    for (const GpuProgramParameters::UAVParameter& image : found.m_UAVParams)
    {
        constexpr uint32_t kAccess = GLBindingWord::kReads | GLBindingWord::kWrites;
        AddResource(kernel->outBuffers, image.name, image.index, isResolved);
        // The kernel's data know how the shader uses the image, so their access bits stay while
        // all other bits come from the program. An unresolved image needs no such mixing, because
        // AddResource has stored the whole word.
        if (ComputeShaderResource* const resource = isResolved ? FindResource(kernel->outBuffers, image.name) : nullptr)
            resource->bindPoint =
                int32_t((uint32_t(resource->bindPoint) & kAccess) | (uint32_t(image.index) & ~kAccess));
    }
    for (const GpuProgramParameters::TextureParameter& texture : found.m_TextureParams)
    {
        AddResource(kernel->textures, texture.name, texture.index, isResolved);
        if (ComputeShaderResource* const resource = FindResource(kernel->textures, texture.name))
            resource->bindPoint = texture.index;
    }
    // A kernel can list textures that the linked program doesn't use. They have no place there,
    // and what their entries hold must not be bound.
    const auto isUnused = [&](const ComputeShaderResource& resource)
    {
        return std::none_of(found.m_TextureParams.begin(), found.m_TextureParams.end(),
                            [&](const GpuProgramParameters::TextureParameter& texture)
                            { return texture.name == resource.name; });
    };
    erase_if(kernel->textures, isUnused);
    return true;
}

// The handles are resource IDs in the shape of pointers and must not be dereferenced. They lead to
// the buffers in m_ComputeConstants. On a device without compute shaders they are null.
void GfxDeviceGLES::CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        out[i] = nullptr;
        if (!HasCompute())
            continue;
        const GfxBufferID id = AllocateGfxResourceID();
        m_ComputeConstants[id] = GetDataBufferPool().AcquireDataBuffer(sizes[i], kDataBufferConstantDynamic, true);
        out[i] = reinterpret_cast<ConstantBuffer*>(uintptr_t(id));
    }
}

void GfxDeviceGLES::DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        // A null handle and one that was already destroyed are not found, which makes a repeated
        // call harmless to the others.
        const auto found = m_ComputeConstants.find(uint32_t(uintptr_t(buffers[i])));
        if (found == m_ComputeConstants.end())
            continue;
        found->second->Release();
        // The ID is read from the entry, so the entry is erased after this.
        FreeGfxResourceID(GfxBufferID(found->first));
        m_ComputeConstants.erase(found);
        buffers[i] = nullptr;
    }
}

void GfxDeviceGLES::SetComputeUniform(ComputeProgramHandle program, const ComputeUniform& uniform, size_t size,
                                      const void* data)
{
    // Counted in elements of 4 bytes: an array of two 4x4 matrices needs 4 * 4 * 2 = 32 elements,
    // or 128 bytes. Arrays of size 0 count as one value.
    const int32_t expected = uniform.rows * uniform.cols * std::max(uniform.arraySize, 1);
    const int32_t given = int32_t(size / sizeof(uint32_t));
    // OpenGL would read beyond the end of the data. Data that are too long do no harm, since
    // `count` limits what is read.
    if (given < expected)
    {
        LogError("ComputeShader: Trying to set uniform with %i elements whereas %i were expected. Could not set "
                 "uniform.",
                 given, expected);
        return;
    }
    if (given > expected)
        LogWarning("ComputeShader: Trying to set uniform with %i elements whereas only %i were expected. The excess "
                   "data is being discarded.",
                   given, expected);
    if (!program)
        return;
    // The glProgramUniform calls name their program, so it needn't be the current one.
    const GLuint name = GetName(program);
    const GLsizei count = std::max(uniform.arraySize, 1);
    const auto* floats = static_cast<const GLfloat*>(data);
    const auto* integers = static_cast<const GLint*>(data);
    const auto* naturals = static_cast<const GLuint*>(data);
    constexpr uint32_t kFloat = GpuProgramParameters::kShaderParamFloat, kInt = GpuProgramParameters::kShaderParamInt;
    using Floats = decltype(m_Api.glProgramUniform1fv);
    using Matrices = decltype(m_Api.glProgramUniformMatrix4fv);
    if (uniform.type == kFloat && uniform.rows > 1)
    {
        // Picked by rows and columns, each less 2, as matrices start at 2x2. With 3 rows and 4
        // columns this is kSetters[1][2], glProgramUniformMatrix3x4fv. Other sizes set nothing.
        const Matrices kSetters[3][3] = {
            {m_Api.glProgramUniformMatrix2fv, m_Api.glProgramUniformMatrix2x3fv, m_Api.glProgramUniformMatrix2x4fv},
            {m_Api.glProgramUniformMatrix3x2fv, m_Api.glProgramUniformMatrix3fv, m_Api.glProgramUniformMatrix3x4fv},
            {m_Api.glProgramUniformMatrix4x2fv, m_Api.glProgramUniformMatrix4x3fv, m_Api.glProgramUniformMatrix4fv}};
        if (uniform.rows <= 4 && uniform.cols >= 2 && uniform.cols <= 4)
            kSetters[uniform.rows - 2][uniform.cols - 2](name, uniform.location, count, GL_FALSE, floats);
        return;
    }
    // Guards the index into the tables below, which is the number of components less 1.
    if (uniform.cols < 1 || uniform.cols > 4)
        return;
    const Floats kFloatSetters[] = {m_Api.glProgramUniform1fv, m_Api.glProgramUniform2fv, m_Api.glProgramUniform3fv,
                                    m_Api.glProgramUniform4fv};
    const decltype(m_Api.glProgramUniform1iv) kIntegerSetters[] = {
        m_Api.glProgramUniform1iv, m_Api.glProgramUniform2iv, m_Api.glProgramUniform3iv, m_Api.glProgramUniform4iv};
    const decltype(m_Api.glProgramUniform1uiv) kNaturalSetters[] = {
        m_Api.glProgramUniform1uiv, m_Api.glProgramUniform2uiv, m_Api.glProgramUniform3uiv, m_Api.glProgramUniform4uiv};
    // A type that is neither float nor int is set as unsigned.
    if (uniform.type == kFloat)
        kFloatSetters[uniform.cols - 1](name, uniform.location, count, floats);
    else if (uniform.type == kInt)
        kIntegerSetters[uniform.cols - 1](name, uniform.location, count, integers);
    else
        kNaturalSetters[uniform.cols - 1](name, uniform.location, count, naturals);
}

// Uploads the constant buffers whose bits are set in `dirtyMask`, and binds them. A flag in the
// binding tells that a general buffer stands in for one: then the handle is that buffer's ID, and
// offset and size give a range in it. For the others, they say where the contents lie in `data`.
void GfxDeviceGLES::UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                                 size_t dataSize, const void* data, const uint32_t* sizes,
                                                 const uint32_t* offsets, const int32_t* bindings)
{
    constexpr uint32_t kReplaced = 1u << 31;
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint32_t id = uint32_t(uintptr_t(buffers[i]));
        const uint32_t binding = uint32_t(bindings[i]);
        // Must come before the test of the top bit, which is set in -1 too.
        if (bindings[i] == -1)
            continue;
        if (binding & kReplaced)
        {
            const BufferGLES* const buffer = FindBuffer(GfxBufferID(id));
            if (!buffer || !buffer->GetData())
                continue;
            // A general buffer may have been written by a shader, unlike the device's own constant
            // buffers, which are filled by uploads.
            m_State->barriers.Require(kGLBarrierUniform, buffer->compute.writeSequence);
            m_Api.BindUniformBufferRange(binding & ~kReplaced, buffer->GetName(), offsets[i], sizes[i]);
            buffer->GetData()->RecordUse();
            continue;
        }
        const auto found = m_ComputeConstants.find(id);
        if (found == m_ComputeConstants.end())
            continue;
        // A reference into the map, so that a buffer put in here is found under the same handle
        // from now on.
        DataBufferGLES*& buffer = found->second;
        // The mask has 32 bits, and the remainder keeps the shift within them: buffers 1 and 33
        // share bit 1.
        if (dirtyMask >> i % 32 & 1)
        {
            // Dispatches that were issued before may still read the old contents. The buffer is
            // therefore exchanged for another one instead of being overwritten. One that isn't
            // dirty stays, whether in use or not.
            if (buffer->IsInUse())
            {
                buffer->Release();
                buffer = GetDataBufferPool().AcquireDataBuffer(sizes[i], kDataBufferConstantDynamic, true);
            }
            buffer->Upload(0, sizes[i], static_cast<const uint8_t*>(data) + offsets[i]);
        }
        m_Api.BindUniformBufferBase(binding, buffer->GetName());
        // This is what lets the next update see that the buffer is in use.
        buffer->RecordUse();
    }
}

// Binds the textures, then the buffers that are read, then what is written. Should a buffer be
// both read and written, its read thus asks for barriers against the earlier write and not against
// the one to come.
void GfxDeviceGLES::UpdateComputeResources(const ComputeResourceBindings& bindings)
{
    for (uint32_t i = 0; i < bindings.textures.count; ++i)
    {
        const TextureID id = TextureID(bindings.textures.textures[i]);
        const GLTextureRecord* const texture = id == kNoTextureID ? nullptr : FindTextureRecord(id);
        const GLenum target = m_Api.GetTables().GetGLTextureTarget(TextureDimension(bindings.textures.dimensions[i]));
        // The unit is emptied, or the program would sample whatever was bound there before.
        if (!texture)
        {
            m_State->SetTextureUnit(0, target, bindings.textures.bindings[i]);
            continue;
        }
        // Mip levels that are still to be generated must exist before the program samples the
        // texture.
        m_Contexts->mipQueue.GenerateMipsOf(m_Api, id);
        m_State->barriers.Require(kGLBarrierTextureFetch, texture->writeSequence);
        m_State->SetTextureUnit(texture->name, target, bindings.textures.bindings[i], bindings.textures.samplers[i]);
    }
    const auto bindBuffer = [this](uint32_t buffer, uint32_t binding, uint64_t counter, BufferAccessGLES access) {
        // The low half of the counter word is the binding and the high half the offset:
        // 0x0000000800000002 means binding 2 and offset 8. A word with all bits set gives -1 for
        // both, and so no counter.
        BindComputeBuffer(GfxBufferID(buffer), int32_t(binding), access, {int32_t(counter), int32_t(counter >> 32)});
    };
    const auto& buffers = bindings.buffers;
    for (uint32_t i = 0; i < buffers.count; ++i)
        bindBuffer(buffers.buffers[i], buffers.bindings[i], buffers.counters[i], BufferAccessGLES::Read);
    const auto& writes = bindings.randomWrites;
    for (uint32_t i = 0; i < writes.count; ++i)
    {
        // Textures and buffers share this list, and the flag tells which of the arrays holds the
        // ID. It is removed before the word is used, as it says nothing about the place or the
        // access.
        if (writes.bindings[i] & GLBindingWord::kTexture)
            BindImageTexture(TextureID(writes.textures[i]), writes.bindings[i] & ~GLBindingWord::kTexture,
                             writes.mips[i]);
        else
            bindBuffer(writes.buffers[i], writes.bindings[i], writes.counters[i], BufferAccessGLES::Write);
    }
}

// The resources must have been bound before. The counts are numbers of groups, not of threads.
void GfxDeviceGLES::DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z)
{
    if (!program)
        return;
    UseProgramGLES(GetName(program), false, 0, 0);
    // Narrows the barriers that were asked for to the kinds that matter to a dispatch. It must be
    // set before they are flushed.
    m_State->barriers.SetMask(GLBarriers::kDispatchMask);
    m_State->barriers.Flush(m_Api);
    m_Api.DispatchCompute(x, y, z);
}

void GfxDeviceGLES::DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments, uint32_t offset)
{
    // Without storage there are no group counts to read, and nothing is dispatched.
    const BufferGLES* const buffer = FindBuffer(arguments);
    if (!program || !buffer || !buffer->GetData())
        return;
    UseProgramGLES(GetName(program), false, 0, 0);
    m_State->barriers.SetMask(GLBarriers::kDispatchMask);
    m_State->barriers.Flush(m_Api);
    // The group counts may come from a shader, and the GPU must not fetch them before they are
    // written. This barrier is issued by itself, because the buffer wasn't bound as a resource
    // here.
    m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierCommand, buffer->compute.writeSequence);
    // The offset is in bytes and leads to three 32-bit group counts, for x, y and z.
    m_Api.DispatchComputeIndirect(buffer->GetName(), offset);
    buffer->GetData()->RecordUse();
}
