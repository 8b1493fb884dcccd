#pragma once

#include "Runtime/GameCode/Component.h"

class Renderer;

/// Shows one of several renderers, by the part of the screen that they fill.
// Provisional: is not registered: no game object has one.
class LODGroup : public Component
{
    DECLARE_NATIVE_CLASS(LODGroup, Component, 205)

public:
    using Component::Component;

    /// The renderer is being destroyed.
    void RemoveRenderer(Renderer& renderer) {}
    /// Gives the group's index among those of its manager, and a bit for each level that has the renderer.
    uint32_t GetLODGroupIndexAndMask(const Renderer& renderer, uint8_t& levels) const
    {
        levels = 0;
        return 0;
    }
};
