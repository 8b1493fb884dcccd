// The values of rectangles that animation clips can drive. Position, rotation and scale are those of any transform,
// which the animation system writes by itself.

#include "Runtime/Modules/AnimationPropertyBindingTable.h"
#include "Runtime/Transform/RectTransform.h"

static AnimationPropertyBindingTable* s_Binding = nullptr;

template <auto kGet, int kAxis>
static float GetComponentOf(Object& target)
{
    return (static_cast<RectTransform&>(target).*kGet)()[kAxis];
}

template <auto kGet, auto kSet, int kAxis>
static void SetComponentOf(Object& target, float value)
{
    RectTransform& transform = static_cast<RectTransform&>(target);
    const int32_t instanceID = transform.GetInstanceID();
    Vector2f vector = (transform.*kGet)();
    vector[kAxis] = value;
    if ((transform.*kSet)(vector) && Object::FindLoaded(instanceID) == &target)
        transform.SendReapplyDrivenProperties();
}

template <auto kGet, auto kSet>
static void AddVector(const char* pathOfX, const char* pathOfY)
{
    s_Binding->Add(pathOfX, &GetComponentOf<kGet, 0>, &SetComponentOf<kGet, kSet, 0>);
    s_Binding->Add(pathOfY, &GetComponentOf<kGet, 1>, &SetComponentOf<kGet, kSet, 1>);
}

void RectTransform::RegisterAnimationBinding()
{
    constexpr uint32_t kBindingIndex = 28; // known to stored clips

    AnimationModuleInterface* animation = GetAnimationModuleInterface();
    if (!animation)
        return;
    s_Binding = new AnimationPropertyBindingTable;
    s_Binding->Add(
        "m_LocalPosition.z", [](Object& target) { return static_cast<RectTransform&>(target).GetLocalPositionZ(); },
        [](Object& target, float z) { static_cast<RectTransform&>(target).SetLocalPositionZ(z); });
    AddVector<&RectTransform::GetAnchoredPosition, &RectTransform::SetAnchoredPosition>("m_AnchoredPosition.x",
                                                                                        "m_AnchoredPosition.y");
    AddVector<&RectTransform::GetAnchorMin, &RectTransform::SetAnchorMin>("m_AnchorMin.x", "m_AnchorMin.y");
    AddVector<&RectTransform::GetAnchorMax, &RectTransform::SetAnchorMax>("m_AnchorMax.x", "m_AnchorMax.y");
    AddVector<&RectTransform::GetSizeDelta, &RectTransform::SetSizeDelta>("m_SizeDelta.x", "m_SizeDelta.y");
    AddVector<&RectTransform::GetPivot, &RectTransform::SetPivot>("m_Pivot.x", "m_Pivot.y");
    animation->RegisterCustomBinding(GetClassType(), kBindingIndex, *s_Binding);
}

void RectTransform::UnregisterAnimationBinding()
{
    delete s_Binding;
    s_Binding = nullptr;
}
