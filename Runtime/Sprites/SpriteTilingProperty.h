#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

#include <cmath>

enum SpriteDrawMode : int32_t
{
    kSpriteDrawSimple,
    kSpriteDrawSliced, ///< corners keep their size; what lies between them is stretched
    kSpriteDrawTiled   ///< or repeated
};

enum SpriteTileMode : int32_t
{
    kSpriteTileContinuous, ///< the last tile is cut off
    kSpriteTileAdaptive    ///< whole tiles, stretched a little
};

/// How a sprite renderer draws its sprite larger or smaller than it is. Colliders that follow its shape keep the last
/// one they heard of. Lengths are in units of the game object.
struct SpriteTilingProperty
{
    Vector4f border = Vector4f(0, 0, 0, 0); ///< left, bottom, right, top
    Vector2f pivot = Vector2f::kZero;       ///< from 0 to 1
    Vector2f oldSize = Vector2f::kZero;     ///< of the sprite itself
    Vector2f newSize = Vector2f::kZero;     ///< as it is drawn
    int32_t drawMode = kSpriteDrawSimple;
    bool adaptiveTiling = false;
    float adaptiveTilingThreshold = 0;

    /// Thresholds count as equal up to a difference of 0.000001.
    bool operator==(const SpriteTilingProperty& other) const
    {
        return border == other.border && pivot == other.pivot && oldSize == other.oldSize && newSize == other.newSize &&
               drawMode == other.drawMode && adaptiveTiling == other.adaptiveTiling &&
               std::abs(adaptiveTilingThreshold - other.adaptiveTilingThreshold) <= 1e-6F;
    }

    static const char* GetTypeString() { return "SpriteTilingProperty"; }
    static const NativeTypeRecord& GetClassType() { return s_Type; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(border, "border");
        transfer.Transfer(pivot, "pivot");
        transfer.Transfer(oldSize, "oldSize");
        transfer.Transfer(newSize, "newSize");
        transfer.Transfer(adaptiveTilingThreshold, "adaptiveTilingThreshold");
        transfer.Transfer(drawMode, "drawMode");
        transfer.Transfer(adaptiveTiling, "adaptiveTiling");
        transfer.Align();
    }

private:
    static inline NativeTypeRecord s_Type; // only for messages
};

/// From a sprite renderer to its game object, whenever one of these may have changed. The argument is a `const
/// SpriteTilingProperty*`. Its type has no number, so that listeners name none:
///
///     GetMessageHandler().RegisterMessageCallback(GetClassType(), kOnSpriteTilingPropertyChange, &OnTilingChanged);
inline MessageIdentifier kOnSpriteTilingPropertyChange("OnSpriteTilingPropertyChange");
