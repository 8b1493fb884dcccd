#pragma once

#include <cstdint>

/// The names that shaders have for the parameters that the engine sets. The indices are those of BuiltinShaderParams.h;
/// several names may lead to one. Any thread may ask.
class BuiltinShaderParamNames
{
public:
    // These return false for other names, and leave the index as it was.
    static bool FindPerDrawMatrix(const char* name, uint32_t* index = nullptr);
    static bool FindVector(const char* name, uint32_t* index = nullptr);
    static bool FindMatrix(const char* name, uint32_t* index = nullptr);
    static bool FindTexEnv(const char* name, uint32_t* index = nullptr);

    // Returns "<noninit>" for numbers that are no index.
    static const char* GetPerDrawMatrixName(uint32_t index);
    static const char* GetVectorName(uint32_t index);
    static const char* GetMatrixName(uint32_t index);
    static const char* GetTexEnvName(uint32_t index);

    /// Returns 1 unless an array begins with the parameter.
    static uint16_t GetVectorArraySize(uint32_t index);
    static uint16_t GetMatrixArraySize(uint32_t index);
};
