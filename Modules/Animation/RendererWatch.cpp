#include "Modules/Animation/RendererWatch.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <utility>

void RendererWatch::Start(const Transform& root)
{
    Stop();
    m_Root = root.GetInstanceID();
    ++s_StartedCount;
    Collect(root);
}

void RendererWatch::Notice(Renderer& renderer)
{
    const int32_t id = renderer.GetInstanceID();
    if (!m_Root || contains(m_Renderers, id))
        return;
    m_Renderers.push_back(id);
    renderer.AddEvent(&OnRendererEvent, this);
}

void RendererWatch::Collect(const Transform& transform, const Object* ignored)
{
    auto* renderer = transform.GetGameObject().GetComponent<Renderer>();
    if (renderer && renderer != ignored)
        Notice(*renderer);
    for (const Transform& child : transform.GetChildren())
        Collect(child, ignored);
}

void RendererWatch::Stop()
{
    for (const int32_t id : m_Renderers)
        if (Object* renderer = Object::FindLoaded(id))
            renderer->RemoveEvent(&OnRendererEvent, this);
    m_Renderers.clear();
    if (std::exchange(m_Root, 0))
        --s_StartedCount;
}

bool RendererWatch::IsAnyVisible() const
{
    return std::any_of(m_Renderers.begin(), m_Renderers.end(),
                       [](int32_t id)
                       {
                           const auto* renderer = dynamic_object_cast<Renderer>(Object::FindLoaded(id));
                           return renderer && renderer->IsVisibleInScene();
                       });
}

void RendererWatch::OnRendererEvent(void* userData, Object* renderer, int32_t event)
{
    auto& watch = *static_cast<RendererWatch*>(userData);
    if (event < kObjectBecameVisible || event > kObjectWillBeDestroyed)
        return;
    if (event == kObjectWillBeDestroyed)
        erase_swap_back(watch.m_Renderers, renderer->GetInstanceID());
    if (event != kObjectBecameVisible && !watch.IsAnyVisible())
        if (const auto* root = dynamic_object_cast<Transform>(Object::FindLoaded(watch.m_Root)))
            watch.Collect(*root, renderer);
    watch.m_Callback(watch.m_Owner, ObjectEvent(event));
}
