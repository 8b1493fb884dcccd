#include "Runtime/Transform/Transform.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void Transform::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_LocalRotation, "m_LocalRotation");
    transfer.Transfer(m_LocalPosition, "m_LocalPosition");
    transfer.Transfer(m_LocalScale, "m_LocalScale");
    transfer.Align();
    if (!transfer.HasFlag(kTransferWithoutHierarchy))
    {
        transfer.Transfer(m_Children, "m_Children", kMetaHidden | kMetaHierarchy);
        transfer.Transfer(m_Father, "m_Father", kMetaHidden);
    }
}
IMPLEMENT_OBJECT_TRANSFER(Transform)
REGISTER_NATIVE_CLASS(Transform, "Core")

void Transform::Reset()
{
    m_LocalRotation = Quaternionf(0, 0, 0, 1);
    m_LocalPosition = Vector3f(0, 0, 0);
    m_LocalScale = Vector3f(1, 1, 1);
}

RuntimeScene* Transform::GetScene() const
{
    const Transform* root = this;
    while (!root->m_Scene && root->m_Father)
        root = root->m_Father;
    return root->m_Scene;
}

void Transform::TakePlaceOf(Transform&) {}

void Transform::RemoveFromParentOnDestroy()
{
    if (m_Father)
        erase_if(m_Father->m_Children, [&](Transform* child) { return child == this; });
    m_Father = nullptr;
}

void Transform::DetachAsSceneRoot()
{
    RuntimeScene* scene = GetScene();
    RemoveFromParentOnDestroy();
    if (scene)
        scene->AttachRootTransform(*this);
}

dynamic_array<Transform*> Transform::TakeChildrenForDestruction()
{
    dynamic_array<Transform*> children(kMemTempAlloc);
    for (Transform* child : m_Children)
    {
        child->m_Father = nullptr;
        children.push_back(child);
    }
    m_Children.clear();
    return children;
}
