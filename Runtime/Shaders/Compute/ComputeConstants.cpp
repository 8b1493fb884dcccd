/*
 * Writes values into the constant buffers of compute shaders, which are handled as spans of 32-bit
 * words. A value comes either from the caller or from the global properties and built-in
 * constants, and is converted when the shader declares another kind of number. Both writers find
 * their target through the same helper, which relies on the parameter fitting the buffer, so
 * FitsConstantBuffer() has to approve a parameter before either of them runs. Strides tell how far
 * apart elements lie in the source and in the buffer, where those of arrays begin on a new vector.
 */
#include "Runtime/Shaders/Compute/ComputeConstants.h"

#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace
{
enum ParamType : int32_t
{
    kParamFloat = 0,
    kParamInt = 1,
    kParamBool = 4,
    kParamUInt = 5
};

bool HoldsIntegers(int32_t type)
{
    return type == kParamInt || type == kParamBool || type == kParamUInt;
}

// Words are carried as raw bits and change just when one side is an integer and the other isn't.
// The integer word 0xFFFFFFFF becomes -1.0 for a float parameter and stays as it is for an integer
// one.
uint32_t ConvertWord(uint32_t word, bool isInteger, int32_t paramType)
{
    if (isInteger)
        return paramType == kParamFloat ? std::bit_cast<uint32_t>(float(int32_t(word))) : word;
    if (!HoldsIntegers(paramType))
        return word;
    // Numbers outside the integer's range become the nearest one inside.
    const double value = std::bit_cast<float>(word);
    // std::clamp would let NaN through, and converting that to an integer is undefined.
    if (std::isnan(value))
        return 0;
    // The limits are doubles because a float can't hold INT32_MAX or UINT32_MAX exactly. For an
    // unsigned parameter -1.5 becomes 0.
    return paramType == kParamUInt ? uint32_t(std::clamp(value, 0.0, double(UINT32_MAX)))
                                   : uint32_t(int32_t(std::clamp(value, double(INT32_MIN), double(INT32_MAX))));
}

/// Every element of an array begins a new vector of 4; a matrix has one for each column.
size_t GetWordCount(const ComputeShaderParam& param)
{
    // A float3 has 3 words, an array of 3 floats has 3 * 4 = 12, a single matrix with 3 columns
    // also 12, and an array of two matrices with 4 columns 2 * 4 * 4 = 32.
    constexpr size_t kVector = 4;
    const size_t elements = param.arraySize ? param.arraySize * kVector : param.rowCount < 2 ? 1 : kVector;
    return param.rowCount < 2 ? (param.arraySize ? elements : param.colCount) : elements * param.colCount;
}

// The offset is in bytes, the span in words. subspan() doesn't check its bounds, so the parameter
// must have passed FitsConstantBuffer() for this buffer.
std::span<uint32_t> GetDestination(const ComputeShaderParam& param, std::span<uint32_t> buffer)
{
    return buffer.subspan(param.offset / sizeof(uint32_t), GetWordCount(param));
}

/// `count` elements of `width` words. Takes no more than there is, and than there is room for.
void CopyElements(std::span<uint32_t> out, uint32_t outStride, std::span<const uint32_t> in, uint32_t inStride,
                  uint32_t width, uint32_t count, bool areIntegers, int32_t paramType)
{
    for (uint32_t i = 0; i < count; ++i)
        for (uint32_t j = 0; j < width; ++j)
        {
            const size_t from = size_t(i) * inStride + j, to = size_t(i) * outStride + j;
            // Indices grow within an element, so copying ends at the first word that is out of
            // reach. Words between the width and the stride keep what they had.
            if (from >= in.size() || to >= out.size())
                return;
            out[to] = ConvertWord(in[from], areIntegers, paramType);
        }
}
} // namespace

bool FitsConstantBuffer(const ComputeShaderParam& param, uint32_t byteSize)
{
    // The limits keep the word count small, at most 65536 * 4 * 4. The last element of an array
    // counts as a whole vector: 3 floats at offset 0 need 48 bytes, not 36.
    constexpr uint32_t kMostSide = 4, kMostElements = 1 << 16;
    return param.offset % sizeof(uint32_t) == 0 && param.colCount <= kMostSide && param.rowCount <= kMostSide &&
           param.arraySize <= kMostElements && param.offset + GetWordCount(param) * sizeof(uint32_t) <= byteSize;
}

void WriteComputeParam(const ComputeShaderParam& param, const ComputeValue& value, std::span<uint32_t> buffer)
{
    constexpr uint32_t kVector = 4, kMatrix = 16;
    const std::span<uint32_t> out = GetDestination(param, buffer);
    const std::span<const uint32_t> in(value.words.data(), value.words.size());
    const bool isInteger = value.type == ComputeValue::kInt;
    const bool isArray = param.arraySize != 0;

    // Arrays of scalars come with the gaps that they have here.
    uint32_t width = param.rowCount == 1 ? param.colCount : kVector * param.rowCount;
    if (value.type == ComputeValue::kVector)
        width = kVector;
    else if (value.type == ComputeValue::kMatrix)
        width = kVector * param.rowCount;
    // An element of an array is padded to whole vectors, so a float or a float3 takes 4 words
    // there.
    const uint32_t padded = isArray ? RoundUp(width, kVector) : width;
    // Matrices always come as 16 words. From an array of matrices with 3 rows, 12 words of each
    // are taken and written back to back, so the strides are 16 and 12.
    const uint32_t inStride = value.type == ComputeValue::kMatrix ? kMatrix : padded;
    const uint32_t outStride = value.type == ComputeValue::kMatrix && !isArray ? kMatrix : padded;

    const bool converts = isInteger ? param.type == kParamFloat : HoldsIntegers(param.type);
    // Copying word by word is needed when numbers change their kind or the strides differ.
    // Otherwise source and buffer look alike and one block copy does, cut to the shorter of the
    // two.
    if (converts || (inStride != outStride && !isInteger && param.type == kParamFloat))
        CopyElements(out, outStride, in, inStride, width, std::max(param.arraySize, 1U), isInteger, param.type);
    else
        std::copy_n(in.begin(), std::min(in.size(), out.size()), out.begin());
}

void WriteGlobalComputeParam(const ComputeShaderParam& param, const GlobalShaderProperties& globals,
                             const BuiltinShaderParams& builtins, std::span<uint32_t> buffer)
{
    constexpr uint32_t kVector = 4, kMatrix = 16;
    const bool isScalar = param.colCount == 1;
    const bool isVector = !isScalar && param.rowCount == 1;
    const void* data = nullptr;
    uint32_t available = 0;
    uint32_t width = isScalar ? 1 : isVector ? kVector : kMatrix;
    bool isInteger = false;
    const FastPropertyName name = param.name;
    if (name.IsBuiltinVector())
    {
        data = &builtins.vectors[name.GetBuiltinIndex()];
        width = kVector;
        // What is left of the table from this index on, so that an array can't read past its end.
        available = uint32_t(kShaderVecCount) - name.GetBuiltinIndex();
    }
    else if (name.IsBuiltinMatrix())
    {
        data = &builtins.matrices[name.GetBuiltinIndex()];
        width = kMatrix;
        available = uint32_t(kShaderMatCount) - name.GetBuiltinIndex();
    }
    else
    {
        const ShaderPropertySheet& sheet = globals.sheet;
        data = sheet.Find(name,
                          isScalar   ? kShaderPropFloat
                          : isVector ? kShaderPropVector
                                     : kShaderPropMatrix,
                          available);
        // Integers are a second choice for scalars, and a matrix is one for vectors: an array of 4
        // vectors can be filled from a single matrix of 16 words.
        if (!data && isScalar && HoldsIntegers(param.type))
        {
            data = sheet.Find(name, kShaderPropInt, available);
            isInteger = true;
        }
        else if (!data && isVector && (data = sheet.Find(name, kShaderPropMatrix, available)))
            width = kMatrix;
    }

    const std::span<uint32_t> out = GetDestination(param, buffer);
    // Clears before looking at the data, so a global that doesn't exist reads as 0, and so does
    // the end of an array that is longer than its source.
    std::fill(out.begin(), out.end(), 0);
    if (!data)
        return;
    const uint32_t count = std::min(std::max(param.arraySize, 1U), available);
    // Scalars lie close together in the source, but a vector apart in the buffer: 3 floats go to
    // words 0, 4 and 8. If the source is wider than the parameter, as when a float3 reads a vector
    // of 4, CopyElements() stops at the end of the destination.
    const uint32_t outStride = width == 1 && count > 1 ? kVector : width;
    CopyElements(out, outStride, {static_cast<const uint32_t*>(data), size_t(count) * width}, width, width, count,
                 isInteger, param.type);
}
