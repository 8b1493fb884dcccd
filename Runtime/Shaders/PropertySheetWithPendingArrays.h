#pragma once

#include "Runtime/GfxDevice/ShaderPropertySheet.h"

/// For those who set many arrays of vectors in each frame, such as the render loops for their lights: the arrays are
/// put together first, and go into the sheet at once.
///
///     Vector4f* positions = properties.AddPendingArray(s_LightPosition, lightCount);
///     ...
///     properties.CommitPendingArrays();
///     device->SetShaderPropertiesCopied(properties.sheet);
class PropertySheetWithPendingArrays
{
public:
    explicit PropertySheetWithPendingArrays(MemLabelId label) : sheet(label), m_Arrays(label), m_Vectors(label) {}

    /// Returns where to write the vectors, until the next array is added.
    Vector4f* AddPendingArray(FastPropertyName name, uint32_t count);
    /// The first of that name, or an empty one.
    std::span<Vector4f> FindPendingArray(FastPropertyName name);
    void CommitPendingArrays();

    ShaderPropertySheet sheet;

private:
    struct PendingArray
    {
        FastPropertyName name;
        uint32_t first;
        uint32_t count;
    };

    dynamic_array<PendingArray> m_Arrays;
    dynamic_array<Vector4f> m_Vectors; ///< of all of them
};
