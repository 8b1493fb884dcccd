#pragma once

#include "Host/Gpu/Object.h"

#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace Host::Gpu
{
/// The types of a shader's variables. Vectors of 2 to 4 follow their scalar; matrices go by columns, then rows.
enum class DataType : uint8_t
{
    None = 0,
    Float = 3,
    Float2,
    Float3,
    Float4,
    Float2x2,
    Float2x3,
    Float2x4,
    Float3x2,
    Float3x3,
    Float3x4,
    Float4x2,
    Float4x3,
    Float4x4,
    Half,
    Half2,
    Half3,
    Half4,
    Half2x2,
    Half2x3,
    Half2x4,
    Half3x2,
    Half3x3,
    Half3x4,
    Half4x2,
    Half4x3,
    Half4x4,
    Int,
    Int2,
    Int3,
    Int4,
    UInt,
    UInt2,
    UInt3,
    UInt4,
    Short,
    Short2,
    Short3,
    Short4,
    UShort,
    UShort2,
    UShort3,
    UShort4,
    Char,
    Char2,
    Char3,
    Char4,
    UChar,
    UChar2,
    UChar3,
    UChar4,
    Bool,
    Bool2,
    Bool3,
    Bool4
};
static_assert(uint32_t(DataType::UInt) == 33 && uint32_t(DataType::Bool) == 53);

enum class PatchType : uint8_t
{
    None,
    Triangle,
    Quad
};

/// An input that a shader reads for each vertex, control point or patch.
struct Attribute
{
    std::string name;
    uint32_t index = 0;
    DataType type = DataType::None;
    bool isPatchData = false;
    bool isPatchControlPointData = false;
};

/// The entry of a compiled shader.
class Function : public Object
{
public:
    const std::string& GetName() const { return m_Name; }
    const std::vector<Attribute>& GetAttributes() const { return m_Attributes; }

    /// The kind of patch that a function behind the tessellator works on; None for all other functions.
    PatchType GetPatchType() const { return m_PatchType; }
    uint32_t GetPatchControlPointCount() const { return m_PatchControlPointCount; }

protected:
    std::string m_Name;
    std::vector<Attribute> m_Attributes;
    PatchType m_PatchType = PatchType::None;
    uint32_t m_PatchControlPointCount = 0;
};

struct FunctionConstant
{
    DataType type; ///< UInt, or Bool with 0 or 1
    uint32_t value;
};
/// The values of constants, by their index in the shader.
using FunctionConstantValues = std::map<uint32_t, FunctionConstant>;

struct CompileOptions
{
    bool isFastMathEnabled = true;
    bool preservesInvariance = false;
    std::map<std::string, int32_t> preprocessorMacros;
};

/// The functions of one compiled source text.
class Library : public Object
{
public:
    /// Null when the text has none of that name, or wants constants that are not given.
    virtual Ref<Function> NewFunction(const std::string& name, const FunctionConstantValues* constants,
                                      std::optional<Error>& error) = 0;
};
} // namespace Host::Gpu
