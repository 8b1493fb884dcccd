/*
 * Keeps the list of skinned renderers and, in each frame that gets rendered, hands those whose
 * vertices need moving to SkinnedMeshRenderer::SkinAll. Initialize makes the one instance and
 * hooks it into the player loop, and Cleanup undoes both. BeginFrame and BeforeSingleUpdate mark
 * renderers that follow others as dirty for the RendererUpdateManager.
 */
#include "Runtime/Graphics/Mesh/Skinning/SkinnedMeshRendererManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <limits>

SkinnedMeshRendererManager* SkinnedMeshRendererManager::s_Instance;

void SkinnedMeshRendererManager::Initialize()
{
    s_Instance = NewWithLabel<SkinnedMeshRendererManager>(kMemRenderer);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes,
                      []
                      {
                          if (WillCurrentFrameRender() && GetGfxDevice()->IsReadyToRender())
                              Get().UpdateSkinnedMeshes();
                      });
}

void SkinnedMeshRendererManager::Cleanup()
{
    // The step goes first, because it calls Get(), which dereferences s_Instance.
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes, nullptr);
    DeleteWithLabel(s_Instance, kMemRenderer);
    s_Instance = nullptr;
}

void SkinnedMeshRendererManager::Remove(SkinnedMeshRenderer& renderer)
{
    // Another entry takes the freed place, so nothing may rely on the order of m_Renderers.
    erase_swap_back(m_Renderers, &renderer);
}

uint32_t GetVisibleSkinnedMeshRendererCount()
{
    return SkinnedMeshRendererManager::s_VisibleCount.load(std::memory_order_relaxed);
}

void SkinnedMeshRendererManager::BeginFrame(RendererScene&, uint32_t)
{
    for (SkinnedMeshRenderer* renderer : Get().m_Renderers)
        BeforeSingleUpdate(*renderer);
}

void SkinnedMeshRendererManager::BeforeSingleUpdate(Renderer& renderer)
{
    if (static_cast<SkinnedMeshRenderer&>(renderer).FollowsOthers())
        GetRendererUpdateManager().DirtyRenderer(renderer);
}

void SkinnedMeshRendererManager::UpdateSkinnedMeshes()
{
    constexpr float kUnlimited = std::numeric_limits<float>::infinity();
    const bool isClamped = GetPlayerSettings().legacyClampBlendShapeWeights;
    // Both limits have to be set before SkinAll, since DescribeSkin copies them into the skins it
    // prepares.
    m_MinBlendShapeWeight = isClamped ? 0 : -kUnlimited;
    m_MaxBlendShapeWeight = isClamped ? 1 : kUnlimited;

    dynamic_array<SkinnedMeshRenderer*> renderers(kMemTempAlloc);
    uint32_t visibleCount = 0;
    for (SkinnedMeshRenderer* renderer : m_Renderers)
    {
        // Visible renderers count even when they need no skinning in this frame.
        visibleCount += renderer->IsVisibleInScene();
        if (renderer->NeedsSkinningEachFrame())
            renderers.push_back(renderer);
    }
    s_VisibleCount.store(visibleCount, std::memory_order_relaxed);
    SkinnedMeshRenderer::SkinAll(renderers.data(), renderers.size());
}
