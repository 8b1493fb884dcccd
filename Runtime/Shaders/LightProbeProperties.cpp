/*
 * Writes light probe data into the built-in vector arrays of a property sheet, and reads the
 * harmonics back for a single draw. Both copying methods go through WriteVectorArrays, which first
 * finds or adds the arrays, then clips the range, and then converts element by element. Source
 * elements count from 0, while destStart shifts only the target.
 */
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"

#include <algorithm>

namespace
{
constexpr FastPropertyName NameOf(uint32_t builtinVector)
{
    return FastPropertyName(FastPropertyName::kVectorKind | builtinVector);
}
} // namespace

/// `convert(index, out)` gives an element of each array.
template <uint32_t kArrayCount, class Convert>
void ShaderPropertySheet::WriteVectorArrays(BuiltinShaderVector first, uint32_t destStart, uint32_t count,
                                            Convert convert)
{
    if (count == 0)
        return;
    uint32_t longest = 0;
    // With destStart at or past kMostElements nothing is added, longest stays 0, and the check
    // below gives up.
    for (uint32_t i = 0; i < kArrayCount && destStart < kMostElements; ++i)
    {
        const FastPropertyName name = NameOf(first + i);
        uint32_t length = 0;
        if (!Find(name, kShaderPropVector, length))
        {
            if (count > kMostElements)
            {
                count = kMostElements;
                LogWarning("Clamp count to %d", count);
            }
            length = count;
            FindOrAddArray(name, kShaderPropVector, length);
        }
        longest = std::max(longest, length);
    }
    if (destStart >= longest)
    {
        LogWarning("destStart is out of range. Ignoring.");
        return;
    }

    // Pointers are taken in a second pass, when the first has already added the missing arrays.
    Vector4f* arrays[kArrayCount];
    uint32_t lengths[kArrayCount];
    for (uint32_t i = 0; i < kArrayCount; ++i)
    {
        lengths[i] = count;
        arrays[i] = static_cast<Vector4f*>(FindOrAddArray(NameOf(first + i), kShaderPropVector, lengths[i]));
    }
    // Cannot wrap, since destStart is below longest here. With longest 10, destStart 8 and count
    // 4, two elements remain.
    count = std::min(count, longest - destStart);
    for (uint32_t element = 0; element < count; ++element)
    {
        Vector4f values[kArrayCount];
        convert(element, values);
        for (uint32_t i = 0; i < kArrayCount; ++i)
        {
            // Existing arrays may differ in length: one of 4 takes element 3 and skips 4, which a
            // longer one still gets.
            if (destStart + element < lengths[i])
                arrays[i][destStart + element] = values[i];
        }
    }
}

void ShaderPropertySheet::CopySHCoefficientArraysFrom(const SphericalHarmonicsL2* probes, uint32_t destStart,
                                                      uint32_t count)
{
    WriteVectorArrays<SphericalHarmonicsL2::kShaderVectorCount>(
        kShaderVecSHAr, destStart, count, [&](uint32_t i, Vector4f(&out)[7]) { probes[i].GetShaderConstants(out); });
}

void ShaderPropertySheet::CopyProbeOcclusionArrayFrom(const Vector4f* occlusion, uint32_t destStart, uint32_t count)
{
    WriteVectorArrays<1>(kShaderVecProbesOcclusion, destStart, count,
                         [&](uint32_t i, Vector4f(&out)[1]) { out[0] = occlusion[i]; });
}

void GetSHConstantsFromPropertySheet(const ShaderPropertySheet* sheet, Vector4f (&out)[7])
{
    // The constants of a default probe stay wherever the sheet is null or lacks a vector. Of an
    // array, the first element is used.
    SphericalHarmonicsL2().GetShaderConstants(out);
    for (uint32_t i = 0; sheet && i < 7; ++i)
    {
        uint32_t count;
        if (const void* value = sheet->Find(NameOf(kShaderVecSHAr + i), kShaderPropVector, count))
            out[i] = *static_cast<const Vector4f*>(value);
    }
}
