#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Math/Vector4f.h"

class Texture2D;
struct VFXExpressionContainer;

/// Keeps curves and gradients as rows of a texture, from which shaders read them. Curves share a row by four, one in
/// each channel; gradients have one each. Those that are the same for all effects lie there once.
///
/// Effects bake while they are updated, on any thread. What they baked is written into the texture afterwards:
///
///     const Vector4f descriptor = baked.BakeCurve(slot, curveIndex, curve);     // tells the shader where and how
///     ...
///     if (baked.UploadPendingRows(texture))
///         texture.Apply(...);
class VFXBakedCurveTexture
{
public:
    static constexpr uint32_t kWidth = 128;

    VFXBakedCurveTexture(const VFXExpressionContainer& expressions, uint32_t capacity);

    uint32_t GetHeight() const { return GetCurveRowCount() + m_ConstantGradients + m_Capacity * m_DynamicGradients; }
    /// Makes the texture as large as necessary, and black. Returns false when that fails.
    bool InitializeTexture(Texture2D& texture) const;

    /// Names the first effect that is updated in a frame: it bakes what is the same for all.
    void SetFirstUpdatedSlot(uint32_t slot) { m_FirstUpdatedSlot = slot; }

    /// Bakes a curve. An index below the number of constant curves stands for one of these.
    Vector4f BakeCurve(uint32_t slot, uint32_t index, const AnimationCurve& curve);
    Vector3f BakeGradient(uint32_t slot, uint32_t index, const Gradient& gradient);

    /// Writes the rows that were baked since the last call. Returns false when there were none.
    bool UploadPendingRows(Texture2D& texture);

private:
    struct CurveRow
    {
        uint32_t number;
        float samples[kWidth];
    };
    struct GradientRow
    {
        uint32_t number;
        ColorRGBAf samples[kWidth];
    };
    struct PendingRows
    {
        dynamic_array<CurveRow> curves{kMemTempJobAlloc};
        dynamic_array<GradientRow> gradients{kMemTempJobAlloc};
    };

    uint32_t GetCurveRowCount() const { return DivideUp(m_ConstantCurves + m_Capacity * m_DynamicCurves, 4); }
    Vector4f MakeCurveBakeDescriptor(uint32_t number, const AnimationCurve& curve, float scale) const;

    const uint32_t m_ConstantCurves;
    const uint32_t m_ConstantGradients;
    const uint32_t m_DynamicCurves;
    const uint32_t m_DynamicGradients;
    const uint32_t m_Capacity;
    dynamic_array<PendingRows> m_PendingRows; // by slot
    uint32_t m_FirstUpdatedSlot = 0;
};
