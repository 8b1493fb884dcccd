#include "Modules/Physics2D/Colliders/SpriteTilingLink.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Sprites/SpriteRenderer.h"

bool SpriteTilingLink::SetAutoTiling(bool automatic)
{
    return std::exchange(m_AutoTiling, automatic) != automatic;
}

bool SpriteTilingLink::SetProperty(const SpriteTilingProperty& property)
{
    if (property == m_Property)
        return false;
    m_Property = property;
    return m_AutoTiling;
}

bool SpriteTilingLink::FitToRenderer(const GameObject& gameObject, AABB& box)
{
    if (const auto* renderer = gameObject.GetComponent<SpriteRenderer>())
        renderer->GetTilingProperty(m_Property);
    return GetGameObjectRendererAABB(gameObject, box);
}
