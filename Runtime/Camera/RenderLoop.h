#pragma once

#include "Runtime/Core/DynamicArray.h"

class Object;
class RenderLoopContext;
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

/// A camera's image effects, in the order in which they run.
class ImageFilters
{
public:
    /// In the place of an earlier one with the same component and callback. Filters are ordered by their queue, then as
    /// their components are on the game object.
    void Add(const ImageFilter& filter);
    void Remove(const ImageFilter& filter);

    const dynamic_array<ImageFilter>& GetAfterOpaque() const { return m_AfterOpaque; }
    const dynamic_array<ImageFilter>& GetAfterEverything() const { return m_AfterEverything; }
    bool IsEmpty() const { return m_AfterOpaque.empty() && m_AfterEverything.empty(); }
    /// Whether one of them draws by command buffers.
    bool UsesCommandBuffers() const { return m_CommandBufferFilterCount > 0; }

private:
    dynamic_array<ImageFilter> m_AfterOpaque;
    dynamic_array<ImageFilter> m_AfterEverything;
    uint32_t m_CommandBufferFilterCount = 0;
};

/// What a camera keeps for the built-in render loops.
struct RenderLoop
{
    /// After the render. Jobs may still hold it.
    void ReleaseContext();

    RenderLoopContext* context = nullptr; ///< of the present render. Holds a reference.
    ImageFilters imageFilters;
};
