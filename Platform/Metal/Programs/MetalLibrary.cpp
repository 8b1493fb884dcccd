/*
 * Compiles shader text into GPU libraries and looks up functions in them by name, writing errors
 * to the console. Failure reaches the caller as a null reference.
 */
#include "Platform/Metal/Programs/MetalLibrary.h"

#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/System/SystemInfo.h"

static void PrintError(const Gpu::Error& error)
{
    PrintfConsole("%s\n%s\n\n", error.description.empty() ? "<unknown>" : error.description.c_str(),
                  error.failureReason.c_str());
}

Gpu::Ref<Gpu::Library> CompileMetalLibrary(std::string_view source, MetalLibraryKind kind)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // The mere presence of the word in the text, even in a comment, turns fast math off. The last
    // two macros tell the stages of a tessellation program apart: Patch sets just the hull one,
    // PrePatchVertex just the vertex one, Main neither.
    const Gpu::CompileOptions options = {
        .isFastMathEnabled = source.find("QUARN_DISABLE_FASTMATH") == source.npos,
        .preservesInvariance = GetOperatingSystemVersionNumber() >= kMacBigSur,
        .preprocessorMacros = {{"QUARN_SUPPORT_INDIRECT_BUFFERS", caps.m_HasIndirectArgumentsBuffer},
                               {"QUARN_SUPPORT_LOD_QUERY", GetMetalCaps().supportsLODQuery},
                               {"MSL_PRE_HULL_VERTEX_SHADER", kind == MetalLibraryKind::PrePatchVertex},
                               {"MSL_HULL_SHADER", kind == MetalLibraryKind::Patch}}};
    std::optional<Gpu::Error> error;
    Gpu::Ref<Gpu::Library> library = GetMetalDevice()->NewLibrary(source, options, error);
    // The error is tested, not the library: Metal can return warnings together with a usable
    // library, and these are logged too.
    if (error)
    {
        PrintError(*error);
        // The copy adds the terminating zero that a string_view need not have.
        PrintConsoleLines(std::string(source).c_str());
    }
    return library;
}

Gpu::Ref<Gpu::Function> GetLibraryFunction(Gpu::Library& library, const char* name,
                                           const Gpu::FunctionConstantValues* constants, bool isOptional)
{
    std::optional<Gpu::Error> error;
    Gpu::Ref<Gpu::Function> function = library.NewFunction(name, constants, error);
    // An optional function that is absent leaves no trace in the log, not even its error.
    if (!function && !isOptional)
    {
        PrintfConsole("Metal: Failed to get shader entry point '%s'\n", name);
        if (error)
            PrintError(*error);
    }
    return function;
}

void ReportMetalError(const char* what, const Gpu::Error& error)
{
    PrintfConsole("Metal: Error creating %s: %s\n%s\n", what, error.description.c_str(), error.failureReason.c_str());
}
