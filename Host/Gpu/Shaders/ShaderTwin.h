/*
 * Carries values between an Invocation and the typed parameters and results of a shader function.
 * Attributes and colours are converted by value, while varyings keep the bits of integers. The
 * argument structs hold an untyped pointer or place and convert themselves to whatever type the
 * parameter has, so the code around a shader need not spell that type out. The getters rely on the
 * invocation's bindings being set and do not check indices.
 */
#pragma once

#include "Host/Gpu/Shaders/CompiledShader.h"
#include "Host/Gpu/Shaders/MetalLibrary.h"

/// What WriteShaderTwin puts around a shader's text: arguments from an Invocation, and results back into it.
namespace Host::Gpu::Twin
{
// True for bool as well, but not for half, which thus travels as a float.
template <class T>
constexpr bool kIsInteger = std::is_integral_v<T>;
template <class T, int N>
constexpr bool kIsInteger<metal::vec<T, N>> = std::is_integral_v<T>;

template <class T>
struct ScalarOf
{
    using Type = T;
};
template <class T, int N>
struct ScalarOf<metal::vec<T, N>>
{
    using Type = T;
};

template <class T>
constexpr DataType GetDataType()
{
    using S = typename ScalarOf<T>::Type;
    // A type that is not listed falls through to Bool.
    constexpr DataType kScalar = std::is_same_v<S, float>           ? DataType::Float
                                 : std::is_same_v<S, metal::half>   ? DataType::Half
                                 : std::is_same_v<S, int>           ? DataType::Int
                                 : std::is_same_v<S, metal::uint>   ? DataType::UInt
                                 : std::is_same_v<S, short>         ? DataType::Short
                                 : std::is_same_v<S, metal::ushort> ? DataType::UShort
                                 : std::is_same_v<S, char>          ? DataType::Char
                                 : std::is_same_v<S, metal::uchar>  ? DataType::UChar
                                                                    : DataType::Bool;
    // Relies on DataType listing the widths 1 to 4 of a scalar one after the other: float3 is
    // Float + 3 - 1, two places behind Float.
    return DataType(int(kScalar) + metal::kWidth<T> - 1);
}

template <class T>
void FromColor(const Color& color, T& value)
{
    // The parameter's width decides how much is read; further components of the colour are
    // ignored.
    if constexpr (metal::kWidth<T> == 1)
        value = T(color[0]);
    else
        for (int i = 0; i < metal::kWidth<T>; ++i)
            value[i] = typename ScalarOf<T>::Type(color[i]);
}
template <class T>
void ToColor(const T& value, Color& color)
{
    // Fills what the value does not have, so a float2 of (0.5, 0.25) becomes (0.5, 0.25, 0, 1).
    color = {0, 0, 0, 1};
    if constexpr (metal::kWidth<T> == 1)
        color[0] = double(value);
    else
        for (int i = 0; i < metal::kWidth<T>; ++i)
            color[i] = double(value[i]);
}

/// Integers keep their bits.
template <class T>
void FromVarying(const Float4& values, T& value)
{
    // Undoes ToVarying. A short of -2 was widened to 0xFFFFFFFE, and cutting that down to 16 bits
    // gives -2 again.
    const auto convert = [](float from)
    {
        using S = typename ScalarOf<T>::Type;
        if constexpr (kIsInteger<T>)
            return S(std::bit_cast<uint32_t>(from));
        else
            return S(from);
    };
    if constexpr (metal::kWidth<T> == 1)
        value = convert(values[0]);
    else
        for (int i = 0; i < metal::kWidth<T>; ++i)
            value[i] = convert(values[i]);
}
template <class T>
void ToVarying(const T& value, Float4& values)
{
    // Converting an integer to float would round large ones, such as 16777217. Its bits are stored
    // in the float instead, which must then be handed on unchanged, since arithmetic on it would
    // destroy the integer. Components beyond the width of T are left as they were.
    const auto convert = [](auto from)
    {
        if constexpr (kIsInteger<T>)
            return std::bit_cast<float>(uint32_t(from));
        else
            return float(from);
    };
    if constexpr (metal::kWidth<T> == 1)
        values[0] = convert(value);
    else
        for (int i = 0; i < metal::kWidth<T>; ++i)
            values[i] = convert(value[i]);
}

/// Converts to whatever type of pointer the parameter has.
struct BufferPointer
{
    void* data;
    template <class T>
    operator T*() const
    {
        return static_cast<T*>(data);
    }
};
struct BufferReference
{
    // For parameters that are references. The data must hold a T at this place, as nothing here
    // checks its type or size.
    void* data;
    template <class T>
    operator T&() const
    {
        return *static_cast<T*>(data);
    }
};
struct TextureArgument
{
    SoftwareTexture* texture;
    template <class T>
    operator T() const
    {
        // Written as a cast because the constructors of the texture types are explicit.
        return T(texture);
    }
};
/// Three parts of a triangle's corners, or two coordinates of a square.
struct PatchPosition
{
    // A reference, so the position has to outlive this object.
    const Float4& position;
    operator metal::float3() const { return {position[0], position[1], position[2]}; }
    operator metal::float2() const { return {position[0], position[1]}; }
};
/// A place in a grid, in as many dimensions as are wanted.
struct GridPlace
{
    Extent place;
    // In one dimension the width alone is the place.
    operator metal::uint() const { return place.width; }
    operator metal::uint2() const { return {place.width, place.height}; }
    operator metal::uint3() const { return {place.width, place.height, place.depth}; }
};

/// The buffer is bound: CompiledFunction::CheckBuffers has looked.
inline void* GetBuffer(const Invocation& invocation, uint32_t index)
{
    const Bindings::BufferPlace& place = invocation.bindings->buffers[index];
    // The offset is included, so element 0 of the shader's pointer lies where the binding begins.
    return place.buffer->GetGpuData() + place.offset;
}
inline TextureArgument GetTexture(const Invocation& invocation, uint32_t index)
{
    // The pointer is passed on as it is, even if it is null.
    return {invocation.bindings->textures[index]};
}
inline metal::sampler GetSampler(const Invocation& invocation, uint32_t index)
{
    return SamplerSettings::Of(invocation.bindings->samplers[index]);
}
inline metal::float4 GetPosition(const Invocation& invocation)
{
    const Float4& p = invocation.position;
    return {p[0], p[1], p[2], p[3]};
}
// Writes the field that GetPosition reads, so a vertex function's result and a fragment function's
// input share one place.
inline void SetPosition(Invocation& invocation, const metal::float4& position)
{
    invocation.position = {position.x, position.y, position.z, position.w};
}
} // namespace Host::Gpu::Twin
