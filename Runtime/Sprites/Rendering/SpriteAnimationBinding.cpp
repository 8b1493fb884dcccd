/*
 * Binds the sprite getter and setter of SpriteRenderer to the property m_Sprite and registers the
 * pair with the animation module.
 */
#include "Runtime/Sprites/Rendering/SpriteAnimationBinding.h"

#include "Runtime/Modules/ReferenceAnimationBinding.h"
#include "Runtime/Sprites/SpriteRenderer.h"

void RegisterSpriteAnimationBinding()
{
    static const ReferenceAnimationBinding<&SpriteRenderer::GetSprite, &SpriteRenderer::SetSprite> s_Binding("m_Sprite",
                                                                                                             0);
    // Stored clips hold this number, so with another value they would no longer find the binding.
    constexpr uint32_t kStoredNumber = 23; // in clips
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(SpriteRenderer::GetClassType(), kStoredNumber, s_Binding);
}
