#pragma once

#include <string>
#include <string_view>
#include <vector>

/// A field or a parameter.
struct Declaration
{
    std::string type; ///< its last word: "float4", or a structure's name
    std::string name;
    std::vector<std::string> attributes; ///< such as "buffer(0)"
    bool isPointer = false;
    bool isControlPoints = false; ///< of the type, for a whole patch

    /// The text in brackets behind the attribute, or "" without brackets. Null when there is no such attribute.
    const std::string* Find(std::string_view attribute) const;

private:
    mutable std::string m_Value;
};

struct Structure
{
    std::string name;
    std::vector<Declaration> fields;
};

struct EntryFunction
{
    std::string qualifier; ///< "vertex", "fragment" or "kernel"
    std::string result;    ///< its type
    std::string name;
    std::string patch; ///< such as "triangle,3", for vertex functions behind the tessellator
    std::vector<Declaration> parameters;
};

/// What a shader text declares, and the text in C++: without attributes and address spaces, and with calls instead of
/// swizzles. Throws std::runtime_error when it can't be read.
struct ShaderText
{
    explicit ShaderText(const std::string& source);

    const Structure* FindStructure(const std::string& name) const;

    std::vector<Structure> structures;
    std::vector<EntryFunction> functions;
    std::string translated;
};
