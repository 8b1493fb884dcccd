/*
 * Walks through a packed parameter image and hands its contents to the device and the constant
 * buffer binder. The image has no directory: what comes next is known only from what was read
 * before, so ApplyGpuProgramParameters must read the parts in their order and also read those it
 * doesn't use. Values pass through ValueWriter, which converts them to the shader's types and
 * spacing. Buffers that replace whole constant buffers come last.
 */
#include "Platform/Metal/Draws/ProgramValues.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Runtime/GfxDevice/ParameterImage.h"
#include "Runtime/Math/HalfFloat.h"

#include <algorithm>
#include <bit>

namespace
{
using Parameters = GpuProgramParameters;

uint32_t GetComponentSize(uint32_t type)
{
    switch (type)
    {
    case Parameters::kShaderParamBool:
        return 1;
    case Parameters::kShaderParamHalf:
    case Parameters::kShaderParamShort:
        return 2;
    default:
        return 4;
    }
}

/// Towards zero, and the nearest number for what is out of range.
uint32_t ToInteger(float value)
{
    // A double holds both limits exactly, which a float can't. The step through int64_t gives
    // negative numbers their two's complement: -1.5 becomes -1 and then 0xFFFFFFFF, while 5e9 ends
    // at 4294967295 and NaN at 0.
    constexpr double kLeast = INT32_MIN, kMost = UINT32_MAX;
    return value == value ? uint32_t(int64_t(std::clamp<double>(value, kLeast, kMost))) : 0;
}

/// The lower bytes are what the shader reads.
uint32_t Convert(uint32_t word, bool isInteger, uint32_t type)
{
    const float real = isInteger ? float(int32_t(word)) : std::bit_cast<float>(word);
    switch (type)
    {
    case Parameters::kShaderParamFloat:
        return std::bit_cast<uint32_t>(real);
    case Parameters::kShaderParamBool:
        return real != 0.0F;
    case Parameters::kShaderParamHalf:
        return FloatToHalf(real);
    default:
        // Integers skip the way through float, which would round those above 2^24. Shorts keep the
        // lower two bytes, so 70000 arrives as 4464.
        return isInteger ? word : ToInteger(real);
    }
}

/// How an element lies in the image, and in the constant buffer.
struct ElementLayout
{
    uint32_t words;      ///< from one to the next in the image
    uint32_t components; ///< that the shader knows
    uint32_t stride;     ///< from one to the next in the constant buffer, in components
};

// Matrices with one to three cols take that many vectors, others the full size. A vector of three
// takes the room of four, as Metal's float3 does, unless arrays are padded: then the components
// stay as they are and just the stride grows to a vector.
ElementLayout GetElementLayout(const Parameters::ValueParameter& value, bool hasPaddedArrays)
{
    const uint32_t words = GetWordsPerElement(value);
    if (words == kMatrixWords)
    {
        const uint32_t components = value.cols > 0 && value.cols < 4 ? value.cols * kVectorWords : kMatrixWords;
        return {words, components, components};
    }
    if (hasPaddedArrays)
        return {words, value.cols, kVectorWords};
    const uint32_t components = value.cols == 3 ? kVectorWords : value.cols;
    return {words, components, components};
}

class ValueWriter
{
public:
    ValueWriter(MetalConstantBufferBinder& binder, bool hasPaddedArrays)
        : m_Binder(binder), m_HasPaddedArrays(hasPaddedArrays)
    {
    }

    void Write(int32_t entry, const Parameters::ValueParameter& value, const uint32_t* words, uint32_t count,
               bool areIntegers)
    {
        if (entry < 0 || count == 0)
            return;
        const ElementLayout layout = GetElementLayout(value, m_HasPaddedArrays);
        const uint32_t size = GetComponentSize(value.type);
        // The last element counts without its padding, so that what follows it isn't overwritten.
        // Three padded scalars take 2 * 4 + 1 = 9 components.
        const uint32_t total = (count - 1) * layout.stride + layout.components;
        // Floats that lie the same way on both sides are copied in one piece. For a single element
        // the spacing doesn't matter.
        const bool isSame = !areIntegers && value.type == Parameters::kShaderParamFloat &&
                            (count == 1 || layout.words == layout.stride);
        if (isSame)
        {
            m_Binder.SetConstantBufferData(entry, uint32_t(value.index), words, total * size);
            return;
        }
        // The array is reused between values, and resize sets only new bytes to 0. Without clear,
        // the gaps between elements would keep bytes of an earlier value.
        m_Bytes.clear();
        m_Bytes.resize(size_t(total) * size, 0);
        for (uint32_t i = 0; i < count; ++i)
            for (uint32_t k = 0; k < layout.components; ++k)
            {
                const uint32_t converted = Convert(words[i * layout.words + k], areIntegers, value.type);
                memcpy(&m_Bytes[size_t(i * layout.stride + k) * size], &converted, size);
            }
        m_Binder.SetConstantBufferData(entry, uint32_t(value.index), m_Bytes.data(), uint32_t(m_Bytes.size()));
    }

private:
    MetalConstantBufferBinder& m_Binder;
    const bool m_HasPaddedArrays; // elements of arrays begin 16 bytes apart
    dynamic_array<uint8_t> m_Bytes{kMemTempAlloc};
};

/// Binds somebody's buffer in place of one with values.
void ReplaceConstantBuffer(GfxDeviceMetalBase& device, Gpu::Stage stage, int32_t binding,
                           const ConstantBufferBinding& replacement)
{
    // If the buffer isn't found or the offset lies beyond its end, the binding stays as it was.
    GfxBufferMetal* const buffer = replacement.buffer == kNoGfxBufferID ? nullptr : FindMetalBuffer(replacement.buffer);
    if (!buffer || replacement.offset > buffer->GetSlice().length)
        return;
    MetalConstantBufferBinder& binder = device.GetContext().binder;
    const MetalBufferSlice& slice = buffer->GetSlice();
    binder.SetBoundBuffer(stage, uint32_t(binding), slice.buffer, slice.offset + replacement.offset);
    binder.UnbindConstantBufferIndex(binding, stage);
}
} // namespace

void ApplyGpuProgramParameters(GfxDeviceMetalBase& device, const GpuProgramMetal& program,
                               const GpuProgramParameters& parameters, const uint8_t* data)
{
    const auto shaderType = ShaderType(program.GetKind());
    const Gpu::Stage stage = shaderType == kShaderVertex ? Gpu::Stage::Vertex : Gpu::Stage::Fragment;
    MetalConstantBufferBinder& binder = device.GetContext().binder;
    ParameterImageReader image{data};
    // The empty function is there for the reading itself, which moves the reader on to the
    // constant buffers.
    image.ReadValues(parameters.m_ValueParams,
                     [](const Parameters::ValueParameter&, const uint32_t*, uint32_t, bool) {});

    ValueWriter writer(binder, program.HasFlag(kProgramFlagSplitHullKernels));
    for (const Parameters::ConstantBufferParameter& buffer : parameters.m_ConstantBuffers)
    {
        const int32_t entry =
            binder.FindConstantBuffer(MetalConstantBufferBinder::MakeKey(buffer.name.index, buffer.size));
        image.ReadValues(buffer.values,
                         [&](const Parameters::ValueParameter& value, const uint32_t* words, uint32_t count,
                             bool areIntegers) { writer.Write(entry, value, words, count, areIntegers); });
    }

    if (const uint32_t count = image.Read<uint32_t>())
        device.SetTextures(shaderType, int32_t(count), image.ReadArray<GfxTextureParam>(count));

    // Each entry has an index, a count and that many IDs, of which the first is bound. A count of
    // 0 binds no buffer.
    for (uint32_t index; (index = image.Read<uint32_t>()) != Parameters::kBufferListEnd;)
    {
        const uint32_t count = image.Read<uint32_t>();
        const GfxBufferID* const buffers = image.ReadArray<GfxBufferID>(count);
        device.BindComputeBuffer(stage, count > 0 ? buffers[0] : kNoGfxBufferID,
                                 uint32_t(parameters.m_BufferParams[index].index), false);
    }
    const uint32_t samplerCount = image.Read<uint32_t>(); // they are a part of the program's text
    image.ReadArray<uint64_t>(samplerCount);

    for (uint32_t count = image.Read<uint32_t>(); count > 0; --count)
    {
        // The index comes before the binding in the image. Two statements keep that order, which
        // the arguments of one call wouldn't guarantee.
        const int32_t binding = parameters.m_ConstantBuffers[image.Read<uint32_t>()].bindIndex;
        ReplaceConstantBuffer(device, stage, binding, image.Read<ConstantBufferBinding>());
    }
}
