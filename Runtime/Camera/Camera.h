#pragma once

#include "Runtime/GameCode/Behaviour.h"

class RenderTexture;

/// Something that changes a camera's image: the OnRenderImage of a script.
struct ImageFilter
{
    enum Queue : uint32_t
    {
        kAfterOpaqueGeometry,
        kNormal,
        kAfterScaling,
    };

    Object* component;
    void (*callback)(Object& component, RenderTexture* source, RenderTexture* destination);
    bool transformsToLDR;
    bool usesCommandBuffer;
    Queue queue;
};

/// A viewpoint from which the scenes are seen.
// Provisional: it sees nothing, and is not registered: no game object has one.
class Camera : public Behaviour
{
    DECLARE_NATIVE_CLASS(Camera, Behaviour, 20)

public:
    using Behaviour::Behaviour;

    /// In the place of an earlier one with the same component and callback.
    void AddImageFilter(const ImageFilter& filter)
    {
        RemoveImageFilter(filter);
        m_ImageFilters.push_back(filter);
    }
    void RemoveImageFilter(const ImageFilter& filter)
    {
        erase_if(m_ImageFilters, [&filter](const ImageFilter& other)
                 { return other.component == filter.component && other.callback == filter.callback; });
    }
    const dynamic_array<ImageFilter>& GetImageFilters() const { return m_ImageFilters; }

    /// Whether it has what it needs to render.
    bool IsValidToRender() const { return true; }
    int32_t GetTargetDisplay() const { return 0; }

    void AddToManager() override {}
    void RemoveFromManager() override {}

private:
    dynamic_array<ImageFilter> m_ImageFilters;
};
