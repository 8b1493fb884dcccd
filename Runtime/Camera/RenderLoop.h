#pragma once

#include "Runtime/Core/DynamicArray.h"

class Camera;
class Object;
class RenderLoopContext;
class RenderTexture;
class SharedRendererScene;
struct CullResults;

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
    /// Replaces an earlier filter with the same component and callback. Filters are ordered by their queue, then as
    /// their components are on the game object.
    void Add(const ImageFilter& filter);
    void Remove(const ImageFilter& filter);

    const dynamic_array<ImageFilter>& GetAfterOpaque() const { return m_AfterOpaque; }
    const dynamic_array<ImageFilter>& GetAfterEverything() const { return m_AfterEverything; }
    bool IsEmpty() const { return m_AfterOpaque.empty() && m_AfterEverything.empty(); }
    /// Whether any filter draws by command buffers.
    bool UsesCommandBuffers() const { return m_CommandBufferFilterCount > 0; }

private:
    dynamic_array<ImageFilter> m_AfterOpaque;
    dynamic_array<ImageFilter> m_AfterEverything;
    uint32_t m_CommandBufferFilterCount = 0;
};

/// The data that a camera keeps for the built-in render loops.
struct RenderLoop
{
    /// Call it before the camera draws.
    void CreateContext(Camera& camera, SharedRendererScene& scene);
    /// Call it after the render. Jobs may still hold the context.
    void ReleaseContext();

    /// Draws all that the cull has found, by a RenderingPath: opaque objects, the sky, halos, then transparent objects.
    void Run(uint32_t renderingPath, const CullResults& cull);
    /// Runs the image effects that come after opaque geometry, or those that come after everything.
    void RunImageEffects(bool areAfterOpaque);

    RenderLoopContext* context = nullptr; ///< of the present render. Holds a reference.
    ImageFilters imageFilters;
};
