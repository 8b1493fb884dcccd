#pragma once

#include "Modules/Animation/Binding/GenericAnimationBindings.h"

/// The target of a legacy clip's curve. Its path leads to a transform below the animated one.
struct LegacyProperty
{
    const core::string& path;
    const NativeTypeRecord* type;
    const core::string& attribute;
    int32_t scriptID = 0;
};

/// Binds as animators do, and more: transforms as a whole, the game object at the root, and the materials of the first
/// renderer, by
///
///     _Color.r   _MainTex.sx (a scale; .oy is an offset)   [2]._Glow (that of the third material)
///
/// They become the renderer's own. Returns false when there is no such thing.
bool BindLegacyProperty(const LegacyProperty& property, Transform& root, BoundCurve& curve);

/// Whether SetFloatValue writes straight into the target, which must be told afterwards.
bool NeedsNotification(const BoundCurve& curve);
