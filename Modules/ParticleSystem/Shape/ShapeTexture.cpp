#include "Modules/ParticleSystem/Shape/ShapeTexture.h"

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Modules/ParticleSystem/Shape/ShapeModule.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorLanes.h"

#include <algorithm>
#include <cmath>
#include <cstring>

void ShapeTexture::Update(Texture2D* texture)
{
    const int32_t textureID = Object::PointerToID(texture);
    const uint32_t updateCount = texture ? texture->GetUpdateCount() : 0;
    if (m_TextureID == textureID && (m_UpdateCount == updateCount || (texture && !texture->GetIsReadable())))
        return;
    m_TextureID = textureID;
    m_UpdateCount = updateCount;
    m_Texels.clear();
    if (!texture)
        return;
    if (!texture->GetIsReadable())
        LogErrorObject(textureID, "Ensure Read/Write is enabled on the Particle System's Texture.");
    if (!texture->GetSharedTextureData()) // a damaged file may name any size
        return;
    m_Width = texture->GetDataWidth();
    m_Height = texture->GetDataHeight();
    m_Texels.resize(size_t(m_Width) * size_t(m_Height));
    if (texture->GetPixels32(0, m_Texels.data(), m_Texels.size()) != kTextureAccessOK)
        m_Texels.clear();
}

/// `amount` is that of the second colour, up to 255.
static ColorRGBA32 Blend(ColorRGBA32 a, ColorRGBA32 b, int amount)
{
    const auto blend = [amount](uint8_t x, uint8_t y) { return uint8_t(x + ((y - x) * amount >> 8)); };
    return {blend(a.r, b.r), blend(a.g, b.g), blend(a.b, b.b), blend(a.a, b.a)};
}

ColorRGBA32 ShapeTexture::Sample(float u, float v, bool isBilinear) const
{
    constexpr float kEnd = 0.9999F;
    // NaN counts as the end.
    float x = std::max(std::min(kEnd, u), 0.0F) * float(m_Width);
    float y = std::max(std::min(kEnd, v), 0.0F) * float(m_Height);
    const auto getTexel = [this](int column, int row) { return m_Texels[size_t(row) * m_Width + column]; };
    if (!isBilinear)
        return getTexel(int(x), int(y));
    x = std::max(x - 0.5F, 0.0F);
    y = std::max(y - 0.5F, 0.0F);
    const int x0 = int(x), y0 = int(y), x1 = std::min(x0 + 1, m_Width - 1), y1 = std::min(y0 + 1, m_Height - 1);
    const int amountX = int((x - std::floor(x)) * 255), amountY = int((y - std::floor(y)) * 255);
    return Blend(Blend(getTexel(x0, y0), getTexel(x1, y0), amountX), Blend(getTexel(x0, y1), getTexel(x1, y1), amountX),
                 amountY);
}

void ShapeTexture::Apply(const ShapeModule& module, ParticleBuffer& particles, size_t first, Float4 u, Float4 v) const
{
    const int threshold = int(module.textureClipThreshold * 256);
    ColorRGBA32 texels[4];
    for (int i = 0; i < 4; ++i)
    {
        ColorRGBA32& texel = texels[i];
        texel = Sample(u[i], v[i], module.textureBilinearFiltering);
        const uint8_t channels[] = {texel.r, texel.g, texel.b, texel.a};
        if (threshold > channels[module.textureClipChannel])
        {
            texel.a = 0;
            continue;
        }
        if (!module.textureColorAffectsParticles)
            texel.r = texel.g = texel.b = 255;
        if (!module.textureAlphaAffectsParticles)
            texel.a = 255;
    }
    ColorRGBA32 colors[4];
    memcpy(colors, &particles.color[first], sizeof(colors));
    MultiplyColors4(texels, colors);
    memcpy(&particles.color[first], colors, sizeof(colors));
    for (size_t i = 0; i < 4 && threshold > 0; ++i)
        if (colors[i].a == 0 && first + i < particles.GetCount())
            particles.agePercent[first + i] = ParticleBuffer::kDeadAge;
}
