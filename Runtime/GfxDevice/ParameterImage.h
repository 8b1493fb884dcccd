#pragma once

#include "Runtime/GfxDevice/GpuProgramParameters.h"

#include <cstring>

constexpr uint32_t kVectorWords = 4;
constexpr uint32_t kMatrixWords = 16;

/// The size in an image, whatever the size of the vector or the matrix.
inline uint32_t GetWordsPerElement(const GpuProgramParameters::ValueParameter& parameter)
{
    if (parameter.flags & GpuProgramParameters::kValueIsMatrix)
        return kMatrixWords;
    return parameter.cols == 1 ? 1 : kVectorWords;
}

/// Reads an image that GpuProgramParameters has prepared, from its start to its end.
struct ParameterImageReader
{
    const uint8_t* place;

    template <class T>
    T Read()
    {
        T value;
        memcpy(&value, place, sizeof(T));
        place += sizeof(T);
        return value;
    }
    /// Reads in place, since images consist of words.
    template <class T = uint32_t>
    const T* ReadArray(size_t count)
    {
        const auto* elements = reinterpret_cast<const T*>(place);
        place += count * sizeof(T);
        return elements;
    }

    /// Calls `function(parameter, words, element count, are they integers)` for each value of a list.
    template <class Function>
    void ReadValues(const GpuProgramParameters::ValueList& list, const Function& function)
    {
        using Parameters = GpuProgramParameters;
        for (;;)
        {
            const uint32_t header = Read<uint32_t>();
            if ((header | Parameters::kIntegerBit) == (Parameters::kValueBlockEnd | Parameters::kIntegerBit))
                return;
            const Parameters::ValueParameter& parameter = list.values[header & (Parameters::kIntegerBit - 1)];
            const uint32_t count = header >> 16;
            const bool areIntegers = parameter.cols == 1 && (header & Parameters::kIntegerBit) != 0;
            function(parameter, ReadArray(count * GetWordsPerElement(parameter)), count, areIntegers);
        }
    }
};
