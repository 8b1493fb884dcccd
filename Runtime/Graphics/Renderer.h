#pragma once

#include "Runtime/GameCode/Component.h"

/// What makes a game object visible.
// Provisional: draws nothing, and is not registered: no game object has one.
class Renderer : public Component
{
    DECLARE_NATIVE_CLASS(Renderer, Component, 25)

public:
    using Component::Component;

    void SetMaterial(int32_t materialID, int32_t index) {}
};
