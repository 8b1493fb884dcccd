#include "Runtime/Sprites/Rendering/SpriteAnimationBinding.h"

#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Sprites/SpriteRenderer.h"

namespace
{
constexpr core::string_ref kAttribute = "m_Sprite";

class SpriteBinding final : public AnimationBindingInterface
{
public:
    float GetFloatValue(const BoundCurve&) const override { return 0; }
    void SetFloatValue(const BoundCurve&, float) const override {}

    void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const override
    {
        static_cast<SpriteRenderer*>(curve.target)->SetSprite(PPtr<Sprite>(instanceID));
    }
    int32_t GetPPtrValue(const BoundCurve& curve) const override
    {
        return static_cast<const SpriteRenderer*>(curve.target)->GetSprite().GetInstanceID();
    }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding&) const override
    {
        return isPPtrCurve && attribute == kAttribute;
    }
    const NativeTypeRecord* BindValue(Object&, const GenericBinding&, uint32_t&) const override
    {
        return &Sprite::GetClassType();
    }

    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return core::string(kAttribute); }
};

const SpriteBinding s_Binding;
} // namespace

void RegisterSpriteAnimationBinding()
{
    constexpr uint32_t kStoredNumber = 23; // in clips
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(SpriteRenderer::GetClassType(), kStoredNumber, s_Binding);
}
