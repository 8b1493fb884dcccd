#pragma once

#include "GameData/SerializedFile.h"

#include <array>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

namespace GameData
{

/// A kernel in GLSL, with a text for each combination of its keywords: "A B".
struct ComputeKernel
{
    std::string name;
    std::vector<std::pair<std::string, std::string>> programs;
    std::vector<std::string> keywords = {};
    /// The buffers that it reads and writes. With none at all the device finds out which there are, and takes each for
    /// one that is written.
    std::vector<std::string> inBuffers = {}, outBuffers = {};
    /// The text for Metal, without keywords, whose function is called computeMain. When it is empty, there is none.
    std::string metalCode = {};
    std::array<uint32_t, 3> groupSize = {};              ///< of the Metal text
    std::vector<std::string> images = {}, textures = {}; ///< that it writes, and that it reads
};

/// Makes a shader for OpenGL devices that compute, and for Metal if there is a text. All kernels name their buffers, or
/// none does.
StoredObject ComputeShader(const std::string& name, const std::vector<ComputeKernel>& kernels);

/// Reads kernels that are written down as one text, each with what is defined for it:
///
///     #pragma kernel Blur RADIUS=2 SMOOTH
///     #pragma kernel Sharpen RADIUS=1
///     layout(std430, binding = 0) readonly buffer _Points { vec4 points[]; };
///     ...
///
/// A buffer is declared on one line, with one array, and those that are read come first. So are textures: "image2D",
/// "image2DArray" and "image3D" first, to be written, then "sampler2D", "usampler2D" and "sampler3D", to be fetched
/// from. Metal gets a text made of this one: see TranslateKernelToMetal.
std::vector<ComputeKernel> ReadComputeFile(const std::filesystem::path& path);

// --- Parts of it, without contents ---

Field EmptyComputeKernel();
Field EmptyComputeVariant(std::string name);

} // namespace GameData
