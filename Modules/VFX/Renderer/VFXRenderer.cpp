#include "Modules/VFX/Renderer/VFXRenderer.h"

#include "Modules/VFX/Manager/VFXManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(VFXRenderer, "VFX", {.initialize = &VFXRenderer::InitializeClass}, "QuarnEngine.VFX")

void VFXRenderer::InitializeClass()
{
    RegisterRendererType(kRendererVFX, {.willRender = &VFXManager::NoteVisibleRenderers});
}

// Provisional: it draws nothing yet, and has no part in VisualEffect::AttachRenderer.
VFXRenderer::VFXRenderer(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, kRendererVFX)
{
    m_Data.flags.shadowCastingMode = kShadowCastingOff;
    m_Data.flags.receivesShadows = false;
    m_Data.flags.lightProbeUsage = kLightProbesOff;
    m_Data.flags.reflectionProbeUsage = kReflectionProbesOff;
}

template <class TransferFunction>
void VFXRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(VFXRenderer)

int32_t VFXRenderer::AddAsRenderNode(RenderNodeQueue&, const AddRenderNodeArgs&)
{
    return kNoNode;
}

void VFXRenderer::SetRenderEntries(const dynamic_array<VFXSystem*>&) {}

void VFXRenderer::ClearRenderEntries() {}

void VFXRenderer::SetEffectBounds(const AABB&) {}
