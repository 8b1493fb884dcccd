#include "Runtime/Graphics/MeshFilter.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Modules/ReferenceAnimationBinding.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void MeshFilter::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Mesh, "m_Mesh");
}
IMPLEMENT_OBJECT_TRANSFER(MeshFilter)
REGISTER_NATIVE_CLASS(MeshFilter, "Core", {.initialize = &MeshFilter::InitializeClass})

void MeshFilter::InitializeClass()
{
    RegisterAllowNameConversion("MeshFilter", "m_LodMesh", "m_Mesh");
    GetMessageHandler().Register<MeshFilter, &MeshFilter::OnDidAddComponent>(kOnDidAddComponent);
    RegisterAnimationBinding();
}

void MeshFilter::RegisterAnimationBinding()
{
    static constexpr char kAttribute[] = "m_Mesh";
    constexpr uint32_t kStoredNumber = 41; // in clips
    static const ReferenceAnimationBinding<&MeshFilter::GetSharedMesh, &MeshFilter::SetSharedMesh> s_Binding(
        kAttribute, CRC32End(CRC32Update(CRC32Begin(), kAttribute, sizeof(kAttribute) - 1)));
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(GetClassType(), kStoredNumber, s_Binding);
}

void MeshFilter::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    UpdateRenderer(m_Mesh);
}

void MeshFilter::WillDestroyComponent()
{
    UpdateRenderer(PPtr<Mesh>());
}

MeshRenderer* MeshFilter::FindRenderer() const
{
    return GetGameObjectPtr() ? GetGameObject().GetComponent<MeshRenderer>() : nullptr;
}

void MeshFilter::UpdateRenderer(PPtr<Mesh> mesh)
{
    if (!GetGameObjectPtr())
        return;
    if (MeshRenderer* renderer = FindRenderer(); renderer && renderer->GetSharedMesh() != mesh)
        renderer->SetSharedMesh(mesh);
    SendMessage(kOnMeshFilterChanged, {});
}

void MeshFilter::SetSharedMesh(PPtr<Mesh> mesh)
{
    m_Mesh = mesh;
    if (MeshRenderer* renderer = FindRenderer())
        renderer->SetSharedMesh(mesh); // also the same again: it may have gone and come back
    SendMessage(kOnMeshFilterChanged, {});
    ReportObjectChanged(this);
}

Mesh* MeshFilter::GetInstantiatedMesh()
{
    Mesh* mesh = ::GetInstantiatedMesh(m_Mesh, *this);
    if (!mesh || m_Mesh == PPtr<Mesh>(mesh))
        return mesh;
    MeshRenderer* renderer = FindRenderer();
    const RendererData* data = renderer ? &renderer->GetRendererData() : nullptr;
    const uint32_t firstSubMesh = data ? data->staticBatchFirstSubMesh : 0;
    const uint32_t subMeshCount = data ? data->staticBatchSubMeshCount : 0;
    SetSharedMesh(mesh);
    if (renderer) // it goes on drawing its part of a static batch
        renderer->SetStaticBatchInfo(firstSubMesh, subMeshCount);
    return mesh;
}
