/*
 * Turns a material's property sheet into the bytes of its constant buffer, and has the small
 * lookups that go with the batching data of a shader. Packing clears the buffer, then takes the
 * members of the layout one after the other, finds the property by name and type, and writes it
 * component by component in the type that the shader declared. The sizes and types that it needs
 * come from the member's own methods, so these must agree with what is written.
 */
#include "Runtime/Shaders/Batching/ShaderBatching.h"

#include "Runtime/Math/HalfFloat.h"

#include <algorithm>
#include <bit>
#include <cstring>

// The messages are indexed by BatchingProblem, so their order must follow the enum; a reason added
// there needs its text at the same position here.
const char* GetBatcherCompatibilityMessage(int32_t problem)
{
    static constexpr const char* kMessages[kBatchingProblemCount] = {
        "OK",
        "Not initialized",
        "Builtin property is not float type",
        "Builtin property should be 4 elements width (vec4 or vec4x4)",
        "Builtin property is not 16 bytes aligned",
        "Builtin property is not 8 bytes aligned",
        "Builtin property is out of bound of the cbuffer",
        "Builtin property offset in cbuffer overlap other stages",
        "Builtin cbuffer size is not the same for all stages",
        "Builtin property found in another cbuffer than \"QuarnPerDraw\"",
        "Material property is found in another cbuffer than \"QuarnPerMaterial\"",
        "Material uses Compute or UAV Buffer (not supported in SRP batcher)",
        "Builtin texture is used in more than 1 shader stage",
        "Builtin property type should be float or half",
        "Builtin property is not using 32bits elements",
        "QuarnPerMaterial CBuffer inconsistent size inside a SubShader",
        "Material property type mismatch between CBUFFER and shader Properties section",
        "This specific builtin property could not be half",
        "Some of possible half builtin vars are not declared as half",
        "QuarnPerMaterial var is not declared in shader property section",
        "Too many variants in shader fallback chain",
        "Shader has a variant shared by inconsistent other shader fallback",
        "This builtin property isn't supported by SRP Batcher",
        "Not enough binding slots (Too many shader buffers)",
        "Inconsistent binding slot across all variants",
        "Material CBuffer layout is inconsistent across shader variants",
        "Material contains grab pass",
    };
    // The cast makes negative numbers huge, so one comparison catches both ends of the range.
    return uint32_t(problem) < kBatchingProblemCount ? kMessages[problem] : "Unknown compatibility code";
}

int32_t ShaderBatching::FindTexture(FastPropertyName name) const
{
    const auto found = std::ranges::find(textures, name, &Texture::name);
    return found == textures.end() ? -1 : int32_t(found - textures.begin());
}

// --- The values of materials ---

namespace
{
using Parameters = GpuProgramParameters;

constexpr int32_t kElementStride = 16; // of arrays and matrices

// Converting a float that doesn't fit is undefined in C++, so such values become INT32_MIN. NaN
// does too, since it fails both comparisons. The upper bound is exclusive because 2^31 itself is
// no int32_t.
int32_t ToInteger(float value)
{
    return value >= -2147483648.0F && value < 2147483648.0F ? int32_t(value) : INT32_MIN;
}

/// `word` comes from a sheet, and is a float or an integer.
void WriteComponent(uint32_t word, bool isInteger, uint32_t type, uint8_t* destination)
{
    const float real = isInteger ? float(int32_t(word)) : std::bit_cast<float>(word);
    // Copies as many bytes as the value's type has: 2 for halves and shorts, 4 for the rest, as
    // GetComponentSize() says. memcpy also spares the destination any need for alignment.
    const auto write = [destination](auto value) { memcpy(destination, &value, sizeof(value)); };
    switch (type)
    {
    case Parameters::kShaderParamFloat:
        return write(real);
    case Parameters::kShaderParamHalf:
        return write(FloatToHalf(real));
    case Parameters::kShaderParamShort:
        // Keeps the low 16 bits: -1 becomes 65535, and 70000 becomes 4464.
        return write(isInteger ? uint16_t(word) : uint16_t(ToInteger(real)));
    default:
        return write(isInteger ? word : uint32_t(ToInteger(real)));
    }
}
} // namespace

// Integer members count as floats here; PackMaterialValues() tries the integer property when there
// is no float one.
ShaderPropertyType MaterialBufferMember::GetPropertyType() const
{
    if (place.flags & GpuProgramParameters::kValueIsMatrix)
        return kShaderPropMatrix;
    return place.cols >= 2 ? kShaderPropVector : kShaderPropFloat;
}

uint32_t MaterialBufferMember::GetComponentSize() const
{
    return place.type == Parameters::kShaderParamHalf || place.type == Parameters::kShaderParamShort ? 2 : 4;
}

// All vectors but the last take a full 16 bytes, and the last ends with its final component. An
// array of 3 floats has 2 * 16 + 4 = 36 bytes, a matrix of 3 by 3 has 2 * 16 + 12 = 44.
uint32_t MaterialBufferMember::GetSize() const
{
    const bool isMatrix = GetPropertyType() == kShaderPropMatrix;
    const uint32_t vectorCount = place.GetElementCount() * (isMatrix ? place.cols : 1);
    const uint32_t lastVector = isMatrix ? place.rows : place.cols;
    return (vectorCount - 1) * kElementStride + lastVector * GetComponentSize();
}

// The destination must have room for materialBufferSize bytes, and the layout must have a material
// buffer: without one the size is -1, which would turn into a huge count for memset.
void PackMaterialValues(const ShaderBatching& layout, const ShaderPropertySheet& properties, uint8_t* destination)
{
    // Comes first, so that gaps, missing properties and the ends of arrays that the sheet doesn't
    // fill are 0.
    memset(destination, 0, size_t(layout.materialBufferSize));
    for (const MaterialBufferMember& value : layout.values)
    {
        const GpuProgramParameters::ValueParameter& place = value.place;
        ShaderPropertyType type = value.GetPropertyType();
        uint32_t count = 0;
        const void* source = properties.Find(place.name, type, count);
        if (!source && type == kShaderPropFloat)
            source = properties.Find(place.name, type = kShaderPropInt, count);
        if (!source)
            continue;
        const bool isMatrix = type == kShaderPropMatrix;
        const uint32_t columns = isMatrix ? place.cols : 1, rows = isMatrix ? place.rows : place.cols;
        // A sheet has 4 words for a vector and 16 for a matrix, whatever the shader uses of them.
        // A vec2 reads words 0 and 1 and skips two; the second column of a 3 by 3 matrix starts at
        // word 4.
        const uint32_t wordsPerColumn = place.cols == 1 ? 1 : 4, wordsPerElement = isMatrix ? 16 : wordsPerColumn;
        const uint32_t componentSize = value.GetComponentSize();
        const auto* words = static_cast<const uint32_t*>(source);
        uint8_t* vector = destination + place.index;
        // The shorter of the sheet's and the shader's arrays sets the end. The destination moves
        // on by 16 bytes for each column, even for scalars: floats of an array at index 32 go to
        // 32, 48, 64.
        for (uint32_t i = 0; i < std::min(count, place.GetElementCount()); ++i, words += wordsPerElement)
            for (uint32_t column = 0; column < columns; ++column, vector += kElementStride)
                for (uint32_t row = 0; row < rows; ++row)
                    WriteComponent(words[column * wordsPerColumn + row], type == kShaderPropInt, place.type,
                                   vector + row * componentSize);
    }
}
