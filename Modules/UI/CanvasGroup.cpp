#include "Modules/UI/CanvasGroup.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

template <class TransferFunction>
void CanvasGroup::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Alpha, "m_Alpha");
    transfer.Transfer(m_Interactable, "m_Interactable");
    transfer.Transfer(m_BlocksRaycasts, "m_BlocksRaycasts");
    transfer.Transfer(m_IgnoreParentGroups, "m_IgnoreParentGroups");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(CanvasGroup)
REGISTER_NATIVE_CLASS(CanvasGroup, "UI")

void CanvasGroup::AwakeFromLoad(AwakeFromLoadMode mode)
{
    constexpr int32_t kLoadedForGood = 5;
    Super::AwakeFromLoad(mode);
    if ((mode & kLoadedForGood) != kLoadedForGood)
        NotifyGroupChanged();
}

void CanvasGroup::CheckConsistency()
{
    Super::CheckConsistency();
    m_Alpha = m_Alpha < 0 ? 0 : m_Alpha < 1 ? m_Alpha : 1;
}

void CanvasGroup::Deactivate(DeactivateOperation operation)
{
    if (operation == kWillDestroyComponentDeactivate)
        SetEnabled(false); // scripts that hear of its end still find it
    Super::Deactivate(operation);
}

void CanvasGroup::SetAlpha(float alpha)
{
    if (alpha == m_Alpha)
        return;
    m_Alpha = alpha < 0 ? 0 : alpha > 1 ? 1 : alpha;
    ReportChange();
}

void CanvasGroup::Set(bool& stored, bool value)
{
    if (stored == value)
        return;
    stored = value;
    ReportChange();
}

void CanvasGroup::ReportChange()
{
    ReportObjectChanged(this);
    if (GetEnabled())
        NotifyGroupChanged();
}

void CanvasGroup::NotifyGroupChanged()
{
    const ComponentInUse inUse(*this);
    if (const GameObject* gameObject = GetGameObjectPtr(); gameObject && gameObject->IsActive())
        gameObject->GetTransform()->BroadcastMessage(kOnCanvasGroupChanged, {});
}

float CanvasGroup::GetAlphaAbove(const Transform& transform, const Transform* last, bool& isCut)
{
    float alpha = 1;
    for (const Transform* place = &transform; place; place = place != last ? place->GetParent() : nullptr)
    {
        const auto* group = place->GetGameObject().GetComponent<CanvasGroup>();
        if (!group || !group->GetEnabled())
            continue;
        alpha *= group->m_Alpha;
        if ((isCut = group->m_IgnoreParentGroups))
            break;
    }
    return alpha;
}
