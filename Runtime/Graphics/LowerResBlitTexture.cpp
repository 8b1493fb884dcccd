#include "Runtime/Graphics/LowerResBlitTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"

REGISTER_NATIVE_CLASS(LowerResBlitTexture, "Core")

LowerResBlitTexture* LowerResBlitTexture::Create()
{
    constexpr uint32_t kNeverUnloaded = 61;
    auto* texture = NewWithLabel<LowerResBlitTexture>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    texture->AllocateAndAssignInstanceID();
    texture->Reset();
    texture->AwakeFromLoad(kAwakeInstantiated);
    texture->SetHideFlags(kNeverUnloaded);
    return texture;
}
