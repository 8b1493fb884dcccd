#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"

#include <string_view>

// Shader texts and their functions. What the compiler has to say about a text goes to the log, with the text.

/// Texts of tessellation programs are compiled once for each stage.
enum class MetalLibraryKind
{
    Main,
    PrePatchVertex,
    Patch
};

/// Returns null when the text cannot be compiled.
Gpu::Ref<Gpu::Library> CompileMetalLibrary(std::string_view source, MetalLibraryKind kind = MetalLibraryKind::Main);

/// Returns null when there is no function of that name. With `isOptional` that is no mistake.
Gpu::Ref<Gpu::Function> GetLibraryFunction(Gpu::Library& library, const char* name,
                                           const Gpu::FunctionConstantValues* constants = nullptr,
                                           bool isOptional = false);

/// Prints "Metal: Error creating ...: why" to the console.
void ReportMetalError(const char* what, const Gpu::Error& error);
