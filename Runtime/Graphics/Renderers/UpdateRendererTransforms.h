#pragma once

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Transform/Transform.h"

/// The update of renderers that just follow their transform, each with nothing but its own place:
///
///     RegisterRendererType(kRendererSprite, {.update = &UpdateRendererTransforms<SpriteRenderer>});
///
/// `kIgnoredTypeBits`: what they don't want to know of the transform's type.
template <class T, uint8_t kIgnoredTypeBits = 0>
void UpdateRendererTransforms(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        if (auto* renderer = gameObject.GetComponent<T>())
            UpdateRendererTransform(
                *renderer, transform.GetLocalToWorldMatrix(),
                uint8_t(transform.hierarchy->GetCombinedTransformType(transform.index) & ~kIgnoredTypeBits),
                *static_cast<RendererUpdateRecord*>(userData));
    }
}
