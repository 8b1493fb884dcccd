/*
 * Turns a mask interaction into a stencil test of 1 against the count of masks at a pixel: inside
 * passes where the count is 1 or more, outside where it is 0.
 */
#include "Runtime/Sprites/SpriteMaskInteraction.h"

#include "Runtime/GfxDevice/GfxDevice.h"

void SetMaskInteractionStencilState(GfxDevice& device, SpriteMaskInteraction interaction)
{
    if (interaction != kSpriteVisibleInsideMask && interaction != kSpriteVisibleOutsideMask)
        return;
    constexpr int32_t kInOneMask = 1; // masks count up what they cover
    GfxStencilState state;
    state.enabled = true;
    state.writeMask = 0;
    state.front.function = state.back.function =
        interaction == kSpriteVisibleInsideMask ? kFuncLessEqual : kFuncGreater;
    device.SetStencilState(device.CreateStencilState(state), kInOneMask);
}
