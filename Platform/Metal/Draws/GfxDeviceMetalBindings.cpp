/*
 * Gathers what the next draw or dispatch reads and hands it to two keepers: the context's binder
 * for buffers and constant data, and m_TextureBindings for textures. Nothing reaches an encoder
 * until one of the apply methods runs. BeforeDrawCall leads the way for a draw: it gets a render
 * encoder, writes the built-in matrices, binds the random write targets and applies the textures,
 * while the draw applies the buffers itself once its streams are bound. Programs have to be set
 * first, because slots, places and bind indices are looked up through the programs and parameters
 * in the context's state.
 */
#include "Platform/Metal/Draws/ProgramValues.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/FlatMatrix.h"

#include <utility>

// --- Programs and what they read ---

void GfxDeviceMetalBase::SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                              const uint8_t* const (&data)[kShaderTypeCount])
{
    m_Context.SetShaderPrograms(programs, params, data);
}

void GfxDeviceMetalBase::SetTextures(ShaderType shaderType, int32_t count, const GfxTextureParam* textures)
{
    // Later stages are ignored here, so the index into the parameters and the cast to Gpu::Stage
    // are used for the vertex and fragment stages alone.
    if (shaderType > kShaderFragment)
        return;
    // The -1 stands where UpdateComputeResources passes the mip of a random write: no mip is
    // chosen for textures that are set this way.
    for (const GfxTextureParam& texture : std::span(textures, size_t(count)))
        m_TextureBindings.BindTexture(Gpu::Stage(shaderType), m_Context.state.parameters[shaderType],
                                      texture.textureSlot, texture.samplerSlot, -1, texture.texture);
}
// SetTextures and others cast a ShaderType straight to Gpu::Stage, which holds only while both
// enums number these two stages alike.
static_assert(uint32_t(Gpu::Stage::Vertex) == kShaderVertex && uint32_t(Gpu::Stage::Fragment) == kShaderFragment);

// Packs the sheet's values into a byte image by the stage's parameters, then lets
// ApplyGpuProgramParameters read that image by the same parameters. Both calls must get the same
// parameters object, or values would be read from the wrong places. A stage without a program or
// parameters is passed over.
void GfxDeviceMetalBase::SetShaderPropertiesCopied(const ShaderPropertySheet& properties)
{
    if (properties.IsEmpty())
        return;
    dynamic_array<uint8_t> image(kMemTempAlloc);
    for (const ShaderType stage : {kShaderVertex, kShaderFragment})
    {
        const GpuProgramMetal* const program = GetMetalProgram(m_Context.state.programs[stage]);
        const GpuProgramParameters* const parameters = m_Context.state.parameters[stage];
        if (!program || !parameters)
            continue;
        // The image's layout belongs to one stage, so each stage starts with an empty one.
        image.clear();
        parameters->PrepareValuesFromSheet(properties, this, image);
        ApplyGpuProgramParameters(*this, *program, *parameters, image.data());
    }
}

bool GfxDeviceMetalBase::HasBuffer(GfxBufferID buffer) const
{
    return FindMetalBuffer(buffer) != nullptr;
}

// The low 16 bits of packedBinding are the buffer's binding. The high 16 bits are the counter's
// binding plus one, so that 0 can mean no counter. For example, 0x00050002 binds the buffer at 2
// and its counter at 4.
void GfxDeviceMetalBase::BindComputeBuffer(Gpu::Stage stage, GfxBufferID id, uint32_t packedBinding, bool isWritten)
{
    const uint32_t binding = packedBinding & 0xFFFF, counterBinding = packedBinding >> 16;
    MetalConstantBufferBinder& binder = m_Context.binder;
    GfxBufferMetal* const buffer = id == kNoGfxBufferID ? nullptr : FindMetalBuffer(id);
    // An absent id and an id whose buffer can't be found are treated alike: the binder notes the
    // gap, and the counter's binding isn't touched.
    if (!buffer)
        return binder.MarkMissingBuffer(stage, binding);
    const MetalBufferSlice& slice = buffer->GetSlice();
    binder.SetBoundBuffer(stage, binding, slice.buffer, slice.offset);
    if (counterBinding != 0)
        binder.SetBoundBuffer(stage, counterBinding - 1, buffer->SetBufferCounterBuffer(), 0);
    // With a counter bound, the buffer counts as written even if the caller only reads it, since
    // the shader can change the counter.
    if (isWritten || counterBinding != 0)
        buffer->MarkWrittenByGpu();
}

// --- Constant buffers by name ---

static uint64_t GetKey(const ConstantBuffer* buffer)
{
    // Only the pointer's bits matter. Nothing is read through it, so it needn't point to an
    // object.
    return uint64_t(uintptr_t(buffer)); // see GetNamedConstantBuffer
}

void GfxDeviceMetalBase::UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size)
{
    MetalConstantBufferBinder& binder = m_Context.binder;
    // Null data leaves the contents as they are.
    if (data)
        binder.SetConstantBufferData(binder.FindConstantBuffer(GetKey(buffer)), 0, data, uint32_t(size));
}

void GfxDeviceMetalBase::SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* replacements,
                                            uint32_t)
{
    for (size_t i = 0; i < count; ++i)
        m_Context.binder.SetConstantBufferSize(GetKey(buffers[i]), replacements[i]);
}

// Tells the binder at which index each stage wants the buffers with these keys. The indices come
// from the parameters of the programs now set, so this has to follow SetShadersThreadable.
void GfxDeviceMetalBase::SetConstantBufferRanges(size_t count, const uint64_t* keys)
{
    MetalConstantBufferBinder& binder = m_Context.binder;
    for (const ShaderType stage : {kShaderVertex, kShaderFragment})
    {
        const GpuProgramParameters* const parameters = m_Context.state.parameters[stage];
        if (!parameters)
            continue;
        // A key covers both name and size: a buffer of the same name but another size doesn't
        // match. A negative entry means that the binder has no buffer for the key.
        for (const uint64_t key : std::span(keys, count))
            for (const GpuProgramParameters::ConstantBufferParameter& buffer : parameters->m_ConstantBuffers)
                if (const int32_t entry = binder.FindConstantBuffer(key);
                    entry >= 0 && MetalConstantBufferBinder::MakeKey(buffer.name.index, buffer.size) == key)
                    binder.SetConstantBufferBindIndex(entry, Gpu::Stage(stage), buffer.bindIndex);
    }
}

// --- Before each draw ---

void GfxDeviceMetalBase::WritePerDrawMatrix(BuiltinPerDrawMatrix matrix, const Matrix4x4f& value)
{
    // One matrix can have several places, as the stages may keep it in different constant buffers.
    for (const MetalContext::State::MatrixPlace& place : m_Context.state.matrices[matrix])
        m_Context.binder.SetConstantBufferData(place.entry, place.offset, &value, sizeof(value));
}

/// The object's matrices are new for most draws, the camera's for few.
void GfxDeviceMetalBase::WriteMatrices()
{
    const auto& matrices = m_BuiltinParams.matrices;
    WritePerDrawMatrix(kShaderPerDrawObjectToWorld, m_WorldMatrix);
    // The inverse is worked out only if a place for it exists, as a negative entry marks an unused
    // place.
    const auto& inversePlaces = m_Context.state.matrices[kShaderPerDrawWorldToObject];
    if (inversePlaces[0].entry >= 0 || inversePlaces[1].entry >= 0)
        WritePerDrawMatrix(kShaderPerDrawWorldToObject, GetWorldToObject(m_WorldMatrix));
    // Taking the flags also clears them, so the camera's matrices are written once for each change
    // and not for each draw.
    const uint32_t changed = std::exchange(m_TransformChangedFlags, 0);
    if (changed & kViewChanged)
    {
        WritePerDrawMatrix(kShaderPerDrawMatrixV, matrices[kShaderMatMatrixV]);
        WritePerDrawMatrix(kShaderPerDrawMatrixInvV, matrices[kShaderMatMatrixInvV]);
    }
    if (changed & kProjectionChanged)
        WritePerDrawMatrix(kShaderPerDrawMatrixProjection, GetDeviceProjectionMatrix());
    // The combined matrix depends on both others, so either flag renews it. If only the view
    // changed, V, InvV and VP are written and the projection is left alone.
    if (changed != 0)
        WritePerDrawMatrix(kShaderPerDrawMatrixVP, matrices[kShaderMatMatrixVP]);
}

void GfxDeviceMetalBase::BindRandomWriteTargets()
{
    const MetalContext::State& state = m_Context.state;
    const GpuProgramMetal* const program = GetMetalProgram(state.programs[kShaderFragment]);
    // The last index is included, so a negative one means no targets. Where both a texture and a
    // buffer are set at an index, the texture wins. The counter table holds bindings plus one, as
    // BindComputeBuffer expects: index 1 with table value 6 packs to 0x00060001, which binds the
    // buffer at 1 and the counter at 5.
    for (int32_t i = 0; i <= state.lastRandomWriteTarget; ++i)
    {
        const GfxTextureParam texture = {.textureSlot = i, .texture = state.randomWriteTextures[i]};
        if (texture.texture != kNoTextureID)
            SetTextures(kShaderFragment, 1, &texture);
        else if (state.randomWriteBuffers[i] != kNoGfxBufferID)
            BindComputeBuffer(Gpu::Stage::Fragment, state.randomWriteBuffers[i],
                              uint32_t(i) | (program ? program->GetCounterTable()[i] << 16 : 0), true);
    }
}

void GfxDeviceMetalBase::BeforeDrawCall()
{
    constexpr uint32_t kRateMapBinding = 27;
    if (!EnsureRenderEncoder())
        return;
    WriteMatrices();
    m_StereoState.BeginDraw();
    // Must come before the textures are applied below, since a random write target can be a
    // texture.
    BindRandomWriteTargets();
    if (Gpu::Buffer* rates = m_Context.GetRasterizationRateParameters())
        m_Context.binder.SetBoundBuffer(Gpu::Stage::Fragment, kRateMapBinding, rates, 0);
    ApplyDeviceTextureBindings(false); // the buffers follow with the draw's own
}

// --- For encoders that come and go ---

void GfxDeviceMetalBase::ApplyDeviceBufferBindings(bool isAccumulated, Gpu::Stage first, Gpu::Stage last)
{
    m_Context.binder.ApplyBufferBindings(isAccumulated, first, last);
}

void GfxDeviceMetalBase::ApplyDeviceTextureBindings(bool isAccumulated)
{
    if (Gpu::RenderCommandEncoder* encoder = m_Context.GetRenderEncoder())
        m_TextureBindings.ApplyRenderTextureBindings(*encoder, isAccumulated);
}

// Forgets what the last encoder was given, because a new Metal encoder inherits none of it. The
// null pipeline makes ApplyDrawState set one again. The null compute program does the same in
// PrepareComputeProgram, and until that is called, BeginDispatch refuses to dispatch.
void GfxDeviceMetalBase::MarkEncoderStateDirty()
{
    MetalContext::State& state = m_Context.state;
    state.isRasterStateDirty = state.isDepthStencilDirty = true;
    state.computeProgram = nullptr;
    state.renderPipeline = nullptr;
}
