#pragma once

#include "Runtime/Core/Prefetch.h"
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
    constexpr uint32_t kPrefetchDistance = 4; // all lie all over the memory, and each is found through the one before
    const auto getTransform = [&](uint32_t i) -> const Transform&
    { return *changes[i].hierarchy->transformPointers[changes[i].index]; };
    T* renderers[kPrefetchDistance];
    for (uint32_t i = 0; i < count + kPrefetchDistance; ++i)
    {
        T*& renderer = renderers[i % kPrefetchDistance];
        if (i >= kPrefetchDistance && renderer)
        {
            const auto& change = changes[i - kPrefetchDistance];
            const TransformAccess transform = {change.hierarchy, change.index};
            UpdateRendererTransform(
                *renderer, transform.GetLocalToWorldMatrix(),
                uint8_t(transform.hierarchy->GetCombinedTransformType(transform.index) & ~kIgnoredTypeBits),
                *static_cast<RendererUpdateRecord*>(userData));
        }
        if (i + 3 * kPrefetchDistance < count)
            Prefetch<64>(&getTransform(i + 3 * kPrefetchDistance));
        if (i + 2 * kPrefetchDistance < count)
            Prefetch<sizeof(GameObject)>(getTransform(i + 2 * kPrefetchDistance).GetGameObjectPtr());
        if (i + kPrefetchDistance < count)
            Prefetch<1>(&getTransform(i + kPrefetchDistance).GetGameObject().GetComponentPtrAtIndex(0)); // the list
        if (i < count)
        {
            renderer = getTransform(i).GetGameObject().template GetComponent<T>();
            Prefetch<sizeof(T)>(renderer);
        }
    }
}
