#pragma once

#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/Vector2f.h"

/// Where the texture's left and right edge lie on a line.
enum LineTextureMode : int32_t
{
    kLineTextureStretch,
    kLineTextureTile,                 ///< by length
    kLineTextureDistributePerSegment, ///< stretched, but each segment gets as much
    kLineTextureRepeatPerSegment,
    kLineTextureStatic ///< of trails: it stays where it was drawn
};

enum LineAlignment : int32_t
{
    kLineAlignView,       ///< towards the camera
    kLineAlignTransformZ, ///< flat in the transform's x and y
};

/// The look of a line or a trail. Jobs read it while the renderer may get another one: change it only if you have the
/// single reference; otherwise make a copy.
class LineParameters : public SharedObject
{
public:
    static constexpr int32_t kMostExtraVertices = 90;

    explicit LineParameters(MemLabelId label);
    LineParameters(const LineParameters& other, MemLabelId label);

    /// Mends stored numbers, which may be anything.
    void CheckConsistency();
    /// Tells the geometry which segments are short: none are while the multiplier lies below 0.
    float GetMaximumWidth() const;
    /// The longest way between the two edges. Widths that scripts set may lie below 0.
    float GetLongestWayAcross() const;

    // The ends of curve and gradient, as scripts set them.
    float GetStartWidth() const;
    float GetEndWidth() const;
    ColorRGBAf GetStartColor() const;
    ColorRGBAf GetEndColor() const;
    // These tell whether setting the value would change the curve or gradient.
    bool NeedsStartWidth(float width) const;
    bool NeedsEndWidth(float width) const;
    void SetStartWidth(float width);
    void SetEndWidth(float width);
    void SetStartColor(const ColorRGBAf& color);
    void SetEndColor(const ColorRGBAf& color);

    static const char* GetTypeString() { return "LineParameters"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    float widthMultiplier = 1;
    AnimationCurveTpl<float> widthCurve; ///< from the start, 0, to the end, 1
    Gradient colorGradient;
    int32_t numCornerVertices = 0; ///< in a rounded joint, besides the two that each has
    int32_t numCapVertices = 0;    ///< 0: the ends are cut
    LineAlignment alignment = kLineAlignView;
    LineTextureMode textureMode = kLineTextureStretch;
    Vector2f textureScale = {1, 1};
    float shadowBias = 0.5F; ///< times the width
    bool generateLightingData = false;
};
