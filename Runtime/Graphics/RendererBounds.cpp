#include "Runtime/Graphics/RendererBounds.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Transform/Transform.h"

bool CalculateRendererLocalAABB(Renderer* renderer, AABB& box)
{
    box = renderer ? renderer->GetLocalAABB() : AABB::kZero;
    if (box.m_Extent == Vector3f::kZero)
    {
        box = AABB::kZero;
        return false;
    }
    // Parts of static batches, and skinned meshes, may be drawn by another transform.
    const Transform& transform = renderer->GetTransform();
    box = TransformAABB(box, transform.GetWorldToLocalMatrix() * renderer->GetWorldMatrix());
    return true;
}

bool GetGameObjectRendererAABB(const GameObject& gameObject, AABB& box)
{
    return CalculateRendererLocalAABB(gameObject.GetComponent<Renderer>(), box);
}
