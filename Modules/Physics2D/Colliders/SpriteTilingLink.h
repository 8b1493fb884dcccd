#pragma once

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Sprites/SpriteTilingProperty.h"

class AABB;
class GameObject;

/// Lets a collider follow the sprite beside it, which is drawn in another size: stretched between its borders, or
/// tiled. When a call here returns true, the collider must rebuild its shapes.
class SpriteTilingLink
{
public:
    /// Has the colliders of this class hear of their sprite renderers, as long as the class is initialised.
    template <class Collider, SpriteTilingLink Collider::*kLink>
    static void Register()
    {
        GetMessageHandler().RegisterMessageCallback(
            Collider::GetClassType(), kOnSpriteTilingPropertyChange,
            [](Object* receiver, int32_t, MessageArgument& argument)
            {
                auto& collider = *static_cast<Collider*>(receiver);
                if ((collider.*kLink).SetProperty(*argument.Get<const SpriteTilingProperty*>()))
                    collider.RecreateShapes();
            });
    }

    bool GetAutoTiling() const { return m_AutoTiling; }
    bool SetAutoTiling(bool automatic);
    /// Whether the renderer draws something else than the plain sprite.
    bool IsActive() const { return m_AutoTiling && m_Property.drawMode != kSpriteDrawSimple; }
    const SpriteTilingProperty& GetProperty() const { return m_Property; }
    bool SetProperty(const SpriteTilingProperty& property);

    /// Takes the property from the game object's renderer. Gives the box around what that draws; false without one.
    bool FitToRenderer(const GameObject& gameObject, AABB& box);

    void Reset() { m_AutoTiling = false; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Property, "m_SpriteTilingProperty", kMetaHidden | kMetaNotEditable | kMetaNotAnimatable);
        transfer.Transfer(m_AutoTiling, "m_AutoTiling", kMetaNotAnimatable);
        transfer.Align();
    }

private:
    SpriteTilingProperty m_Property;
    bool m_AutoTiling = false;
};
