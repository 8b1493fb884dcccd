#pragma once

#include "Host/Gpu/Library.h"
#include "Host/Gpu/Shaders/Invocation.h"

#include <span>

namespace Host::Gpu
{
enum class FunctionKind : uint8_t
{
    Vertex,
    Fragment,
    Kernel
};

/// A value that goes from vertex to fragment functions, known by its name.
struct Varying
{
    const char* name;
    bool isFlat; ///< the first vertex's, for the whole primitive
};

struct CompiledAttribute
{
    const char* name;
    uint32_t index;
    DataType type;
    bool isControlPoint = false; ///< one for each of the patch's points
};

/// A buffer that the function reads or writes, and the least that must be there.
struct CompiledBuffer
{
    uint32_t index;
    uint64_t size;
};

/// One function of a shader text, as the build has compiled it.
struct CompiledFunction
{
    const char* name;
    FunctionKind kind;
    void (*run)(Invocation& invocation);
    PatchType patchType = PatchType::None; ///< of vertex functions behind the tessellator
    uint32_t controlPointCount = 0;
    std::vector<CompiledAttribute> attributes = {};
    std::vector<CompiledBuffer> buffers = {};
    std::vector<Varying> varyings = {}; ///< results of a vertex function, arguments of a fragment function
    bool writesDepth = false;
    bool mayDiscard = false;      ///< or says which samples it covers
    bool usesSlopes = false;      ///< asks how values differ between pixels
    bool samplesTextures = false; ///< asks for slopes, too, when textures have mip levels
    bool hasBarriers = false;
    bool writesMemory = false; ///< beside its results

    /// Whether all buffers are bound that the function needs. If not, a fault names the missing one.
    bool CheckBuffers(const Bindings& bindings) const;
};

/// The build compiles the texts that it knows, since the machine has no compiler for others: see engine_shaders() in
/// cmake/Engine.cmake. Each makes one of these, which makes it known to the layer.
struct CompiledShader
{
    using GetFunctions = std::span<const CompiledFunction> (*)();

    CompiledShader(std::string_view text, GetFunctions getFunctions);

    /// Finds the shader whose text the source ends with. Only preprocessor lines may stand before it. Returns null when
    /// nobody has compiled it.
    static const CompiledShader* Find(std::string_view source);

    const std::string_view text;
    const GetFunctions getFunctions; ///< makes the list when it is first called: few games need any
};

class SoftwareFunction final : public Function
{
public:
    explicit SoftwareFunction(const CompiledFunction& compiled);

    const CompiledFunction& compiled;
};

/// Makes a library of a known text. Unknown texts give an error.
Ref<Library> MakeLibrary(std::string_view source, std::optional<Error>& error);
} // namespace Host::Gpu
