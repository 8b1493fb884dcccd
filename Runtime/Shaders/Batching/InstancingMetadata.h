#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Threads/Mutex.h"

/// A constant by which a shader is told of a property's place.
struct InstancingMetadataRecord
{
    FastPropertyName name;
    FastPropertyName property; ///< whose place it tells
    int32_t buffer;            ///< InstancingMetadata::BufferKind
    int32_t offset;
    int32_t elementCount;
    int32_t elementType; ///< InstancingMetadata::ElementType
};

/// Shaders that draw instances out of a buffer want to be told where each property lies in it. They read that in up to
/// three constant buffers, from constants with names like "quarn_WELDInstancingF16_Metadata_Color".
class InstancingMetadata
{
public:
    enum BufferKind : int32_t
    {
        kNoBuffer = -1,
        kBuiltinProperties,
        kMaterialProperties,
        kUserProperties,
        kBufferCount
    };
    static BufferKind GetBufferKind(FastPropertyName constantBuffer);

    enum ElementType : int32_t
    {
        kOther = 0,
        kFloat = 1,
        kHalf = 2,
        kInt = 3,
        kUnsigned = 5
    };
    struct Layout
    {
        int32_t bufferSizes[kBufferCount] = {};                        ///< 0: the shader doesn't have it
        dynamic_array<InstancingMetadataRecord> constants{kMemShader}; ///< sorted by their properties
    };

    // The analysis of a shader fills it: see BatchingAnalysis.cpp.

    void Clear();
    /// Ignores constants of other buffers, and those with odd names, too, with a warning.
    void AddConstant(const GpuProgramParameters::ConstantBufferParameter& buffer, FastPropertyName name,
                     int32_t offset);
    void Finish();
    bool IsEmpty() const { return m_Layout.constants.empty(); }

    /// Any thread may ask.
    Layout GetLayout() const;

private:
    mutable Mutex m_Mutex; // guards what follows
    Layout m_Layout;
};
