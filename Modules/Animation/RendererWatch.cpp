#include "Modules/Animation/RendererWatch.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

void RendererWatch::Start(const Transform& root)
{
    Stop();
    Collect(root);
    for (const int32_t id : m_Renderers)
        Object::FindLoaded(id)->AddEvent(&OnRendererEvent, this);
}

void RendererWatch::Collect(const Transform& transform)
{
    if (const auto* renderer = transform.GetGameObject().GetComponent<Renderer>())
        m_Renderers.push_back(renderer->GetInstanceID());
    for (uint32_t i = 0; i < transform.GetChildCount(); ++i)
        Collect(transform.GetChild(i));
}

void RendererWatch::Stop()
{
    for (const int32_t id : m_Renderers)
        if (Object* renderer = Object::FindLoaded(id))
            renderer->RemoveEvent(&OnRendererEvent, this);
    m_Renderers.clear();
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
    {
        int32_t* place = std::find(watch.m_Renderers.begin(), watch.m_Renderers.end(), renderer->GetInstanceID());
        if (place != watch.m_Renderers.end())
            watch.m_Renderers.erase_swap_back(place);
    }
    watch.m_Callback(watch.m_Owner, ObjectEvent(event));
}
