#include "Runtime/Camera/RendererScene.h"

#include "Runtime/Core/LazyStaticObject.h"

static LazyStaticObject<RendererScene> s_RendererScene(kMemRenderer, "Rendering", "RendererScene");

RendererScene& GetRendererScene()
{
    return *s_RendererScene;
}

RendererScene::~RendererScene() = default;

// Provisional: no renderer enters it.

int32_t RendererScene::AddRenderer(Renderer&)
{
    return kNoHandle;
}
BaseRenderer* RendererScene::RemoveRenderer(int32_t)
{
    return nullptr;
}
void RendererScene::CancelPendingAdd(const Renderer&) {}
void RendererScene::ApplyPendingChanges() {}
void RendererScene::NotifyVisible(const uint32_t*, uint32_t, const uint32_t*, uint32_t) {}
void RendererScene::NotifyInvisible() {}
void RendererScene::MarkOcclusionDirty() {}
void RendererScene::BindOcclusionDataIfDirty() {}

void RendererScene::Lock()
{
    ++m_LockCount;
    m_IntermediateRenderers.Lock();
}

void RendererScene::Unlock()
{
    --m_LockCount;
    m_IntermediateRenderers.Unlock();
}
