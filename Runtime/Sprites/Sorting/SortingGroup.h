#pragma once

#include "Runtime/Graphics/Renderer.h"

/// Sorts all renderers on its game object and below as one.
// Provisional: there are no such groups.
class SortingGroup
{
public:
    /// The renderer came into the scene, or its sorting key changed: the group above it takes it in.
    static void UpdateRenderer(Renderer& renderer) {}

    static void ClearRendererSortingGroup(Renderer& renderer)
    {
        for (uint32_t entry = 0; entry < renderer.GetSortingGroupEntryCount(); ++entry)
            renderer.SetSortingGroupID(RendererData::kNoSortingGroup, entry);
    }
};
