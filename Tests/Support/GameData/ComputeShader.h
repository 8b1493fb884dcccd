#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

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
};

/// For OpenGL devices that compute. They find out by themselves what the kernels read and write.
StoredObject ComputeShader(const std::string& name, const std::vector<ComputeKernel>& kernels);

// Parts of it, without contents

Field EmptyComputeKernel();
Field EmptyComputeVariant(std::string name);

} // namespace GameData
