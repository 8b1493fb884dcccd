/*
 * Finds precompiled functions by the text of their shader. Each CompiledShader enters itself in a
 * common list when it is constructed; MakeLibrary searches that list for the source and wraps the
 * match in a library, which hands out functions by name. Before a function runs, CheckBuffers can
 * compare its needs with what is bound.
 */
#include "Host/Gpu/Shaders/CompiledShader.h"

#include "Host/Gpu/Commands/CallLog.h"

#include <algorithm>

namespace Host::Gpu
{
static std::vector<const CompiledShader*>& GetShaders()
{
    // Made at the first call, so shaders constructed as globals in other source files can register
    // in whatever order these are initialized.
    static std::vector<const CompiledShader*> s_Shaders; // filled while the program is loaded
    return s_Shaders;
}

/// Blanks and zeros at the end do not count.
static std::string_view TrimEnd(std::string_view text)
{
    // The length is given because the literal contains a zero, at which a plain C string would
    // end.
    const size_t last = text.find_last_not_of(std::string_view(" \t\r\n\0", 5));
    return text.substr(0, last == text.npos ? 0 : last + 1);
}

/// Reads nothing of the text: there are megabytes of them, and most games need none.
CompiledShader::CompiledShader(std::string_view text, GetFunctions getFunctions)
    : text(text), getFunctions(getFunctions)
{
    // Only the pointer is kept, so the shader must stay where it is for as long as Find may be
    // called.
    GetShaders().push_back(this);
}

static bool HasOnlyDirectives(std::string_view text)
{
    while (!text.empty())
    {
        const std::string_view line = text.substr(0, text.find('\n'));
        // Empty lines pass, but a blank before the # already makes the line count as code.
        if (!line.empty() && line[0] != '#')
            return false;
        // The last line may lack a newline; the minimum then keeps the step from going past the
        // end.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return true;
}

const CompiledShader* CompiledShader::Find(std::string_view source)
{
    source = TrimEnd(source);
    const auto isIts = [&](const CompiledShader* shader)
    {
        // Both ends are trimmed, so a different number of final newlines doesn't matter. With the
        // text "void f();", the source "#define A 1\nvoid f();\n" matches, and what stands before
        // is "#define A 1\n".
        const std::string_view text = TrimEnd(shader->text);
        const bool isEnd = source.ends_with(text);
        const std::string_view before = source.substr(0, source.size() - (isEnd ? text.size() : 0));
        // The compiled text must not depend on what these lines define, which wasn't known when it was compiled.
        return isEnd && HasOnlyDirectives(before) &&
               (before.empty() || text.find("XLT_REMAP") == std::string_view::npos);
    };
    const auto& shaders = GetShaders();
    const auto found = std::ranges::find_if(shaders, isIts);
    return found == shaders.end() ? nullptr : *found;
}

bool CompiledFunction::CheckBuffers(const Bindings& bindings) const
{
    for (const CompiledBuffer& needed : buffers)
    {
        // A buffer must hold the needed size from its offset on, not just in total. The check
        // stops at the first one that fails.
        const Bindings::BufferPlace& place = bindings.buffers[needed.index];
        if (place.buffer && place.buffer->Contains(place.offset, needed.size))
            continue;
        Fault("the function \"%s\" needs %lu bytes in the buffer at %u; \"%s\" has %lu, and is bound from %lu on", name,
              needed.size, needed.index, Describe(place.buffer).c_str(), place.buffer ? place.buffer->GetLength() : 0,
              place.offset);
        return false;
    }
    return true;
}

// Keeps a reference to the compiled function, which must therefore outlive this object.
SoftwareFunction::SoftwareFunction(const CompiledFunction& compiled) : compiled(compiled)
{
    m_Name = compiled.name;
    m_PatchType = compiled.patchType;
    m_PatchControlPointCount = compiled.controlPointCount;
    for (const CompiledAttribute& attribute : compiled.attributes)
        m_Attributes.push_back({.name = attribute.name,
                                .index = attribute.index,
                                .type = attribute.type,
                                .isPatchData = m_PatchType != PatchType::None && !attribute.isControlPoint,
                                .isPatchControlPointData = attribute.isControlPoint});
}

namespace
{
class SoftwareLibrary final : public Library
{
public:
    explicit SoftwareLibrary(const CompiledShader& shader) : m_Shader(shader) {}

    Ref<Function> NewFunction(const std::string& name, const FunctionConstantValues* constants,
                              std::optional<Error>& error) override
    {
        // Functions refer to elements of this list, so it has to persist after the call.
        for (const CompiledFunction& function : m_Shader.getFunctions())
            if (function.name == name)
                return new SoftwareFunction(function);
        error = Error{"The library has no function \"" + name + "\".", ""};
        return {};
    }

private:
    const CompiledShader& m_Shader;
};
} // namespace

Ref<Library> MakeLibrary(std::string_view source, std::optional<Error>& error)
{
    if (const CompiledShader* shader = CompiledShader::Find(source))
        return new SoftwareLibrary(*shader);
    error =
        Error{"The shader's text was not compiled with the player.",
              "This machine has no compiler for it: give the file to engine_shaders() in the game's CMakeLists.txt."};
    return {};
}
} // namespace Host::Gpu
