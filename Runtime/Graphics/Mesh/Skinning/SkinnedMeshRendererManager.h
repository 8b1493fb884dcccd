#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/RendererUpdateManager.h"

#include <atomic>

class SkinnedMeshRenderer;

/// All skinned renderers in the scene. Their bones and roots move while their own transforms rest, so that the
/// RendererUpdateManager has to be told of them in each frame, and when a script asks where one is. Main thread only.
class SkinnedMeshRendererManager
{
public:
    /// The manager lives as long as the class SkinnedMeshRenderer is set up.
    static void Initialize();
    static void Cleanup();
    static SkinnedMeshRendererManager& Get() { return *s_Instance; }

    void Add(SkinnedMeshRenderer& renderer) { m_Renderers.push_back(&renderer); }
    void Remove(SkinnedMeshRenderer& renderer);

    /// Moves the vertices of those that are seen, once a frame.
    void UpdateSkinnedMeshes();

    // The limits within which the weights of blend shapes are kept.
    float GetMinBlendShapeWeight() const { return m_MinBlendShapeWeight; }
    float GetMaxBlendShapeWeight() const { return m_MaxBlendShapeWeight; }

    // The functions of these names in RendererTypeRecord.
    static void BeginFrame(RendererScene& scene, uint32_t frameCount);
    static void BeforeSingleUpdate(Renderer& renderer);

private:
    friend uint32_t GetVisibleSkinnedMeshRendererCount();

    static SkinnedMeshRendererManager* s_Instance;
    static inline std::atomic<uint32_t> s_VisibleCount; // the render thread tells the profiler

    dynamic_array<SkinnedMeshRenderer*> m_Renderers{kMemRenderer};
    float m_MinBlendShapeWeight = 0;
    float m_MaxBlendShapeWeight = 1;
};
