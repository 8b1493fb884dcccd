#include "Runtime/Camera/RenderLoop.h"

#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/GameCode/GameObject.h"

#include <algorithm>
#include <utility>

/// Among the components of its game object; -1 when it has none.
static int32_t GetComponentIndex(const Object* object)
{
    const auto* component = dynamic_object_cast<Component>(const_cast<Object*>(object));
    const GameObject* gameObject = component ? component->GetGameObjectPtr() : nullptr;
    for (size_t i = 0; gameObject && i < gameObject->GetComponentCount(); ++i)
        if (&gameObject->GetComponentPtrAtIndex(i) == component)
            return int32_t(i);
    return -1;
}

void ImageFilters::Add(const ImageFilter& filter)
{
    Remove(filter);
    m_CommandBufferFilterCount += filter.usesCommandBuffer;
    dynamic_array<ImageFilter>& filters =
        filter.queue == ImageFilter::kAfterOpaqueGeometry ? m_AfterOpaque : m_AfterEverything;
    const auto getPlace = [](const ImageFilter& each)
    { return std::pair(each.queue, GetComponentIndex(each.component)); };
    const auto behind =
        std::find_if(filters.begin(), filters.end(),
                     [&, place = getPlace(filter)](const auto& other) { return place < getPlace(other); });
    filters.insert(behind, filter);
}

void ImageFilters::Remove(const ImageFilter& filter)
{
    for (dynamic_array<ImageFilter>* filters : {&m_AfterOpaque, &m_AfterEverything})
        erase_if(*filters,
                 [&](const ImageFilter& other)
                 {
                     const bool isSame = other.component == filter.component && other.callback == filter.callback;
                     m_CommandBufferFilterCount -= isSame && other.usesCommandBuffer;
                     return isSame;
                 });
}

void RenderLoop::ReleaseContext()
{
    if (context)
        std::exchange(context, nullptr)->Release();
}
