#include "Runtime/Graphics/Texture2D.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/ClassRegistration.h"

#include <algorithm>

// Abstract as long as none can be loaded.
REGISTER_ABSTRACT_CLASS(Texture2D, "Core")

Texture2D* Texture2D::Create()
{
    Texture2D* texture = NewWithLabel<Texture2D>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    texture->AllocateAndAssignInstanceID();
    texture->Reset();
    texture->AwakeFromLoad(kAwakeInstantiated);
    return texture;
}

bool Texture2D::InitTexture(int width, int height, TextureFormat format)
{
    constexpr int kLargest = 16384;
    const bool isValid = width > 0 && width <= kLargest && height > 0 && height <= kLargest;
    if (!isValid || (format != kTextureFormatRGBA32 && format != kTextureFormatARGB32))
        return false;
    m_Width = width;
    m_Height = height;
    m_Pixels.clear();
    m_Pixels.resize(size_t(width) * height, ColorRGBA32());
    return true;
}

void Texture2D::SetPixels32(const ColorRGBA32* colors, size_t count)
{
    std::copy_n(colors, std::min(count, m_Pixels.size()), m_Pixels.begin());
}

bool Texture2D::ExtractImage(ImageReference& image, ImageBlitMode, bool, int) const
{
    if (m_Pixels.empty())
        return false;
    auto* pixels = const_cast<ColorRGBA32*>(m_Pixels.data());
    image.BlitImageAt(0, 0, ImageReference(m_Width, m_Height, m_Width * 4, kFormatRGBA8_UNorm, pixels));
    return true;
}
