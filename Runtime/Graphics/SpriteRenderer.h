#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Graphics/Sprite.h"

/// Draws a sprite where its game object is.
// Provisional: draws nothing, and is not registered: no game object has one.
class SpriteRenderer : public Component
{
    DECLARE_NATIVE_CLASS(SpriteRenderer, Component, 212)

public:
    using Component::Component;

    const Sprite* GetSprite() const { return m_Sprite; }

protected:
    PPtr<Sprite> m_Sprite;
};
