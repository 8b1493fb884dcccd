/*
 * Points the solver at one system's rectangle of texels inside an atlas's pixel memory, so that it
 * can write the lightmap in place. The updater works out format, row pitch and byte offset once,
 * when it is made, but asks the atlas for the pixels at each GetData. The texture owns its updater
 * and releases it when it is deleted itself.
 */
#include "Modules/GlobalIllumination/Systems/QuarnGPUTexture.h"

#include "Modules/GlobalIllumination/Systems/AtlasTextureSet.h"
#include "Runtime/Graphics/Texture2D.h"

using namespace Enlighten;

// A solver output is turned into an atlas texture by its number, so the two enums must agree.
static_assert(int(AtlasTextureSet::kIrradiance) == kIrradiance &&
              int(AtlasTextureSet::kDirectionality) == kDirectionality);

QuarnGPUTextureUpdater* QuarnGPUTextureUpdater::Create(AtlasTextureSet& atlas, SystemOutput output, uint32_t x,
                                                       uint32_t y)
{
    return Geo::New<QuarnGPUTextureUpdater>("QuarnGPUTextureUpdater", atlas, output, x, y);
}

QuarnGPUTextureUpdater::QuarnGPUTextureUpdater(AtlasTextureSet& atlas, SystemOutput output, uint32_t x, uint32_t y)
    : m_Atlas(atlas), m_Output(output)
{
    constexpr uint32_t kTexelSize = 4; // in all formats
    const Texture2D& texture = *atlas.Find(AtlasTextureSet::Texture(output));
    m_Format = texture.GetStoredGraphicsFormat() == kFormatRGB9E5_UFloat ? kTexelRGB9E5 : kTexelRGBA8;
    m_RowPitch = uint32_t(texture.GetDataWidth()) * kTexelSize;
    // Texel (8, 2) of an atlas 32 texels wide lies at 2 * 128 + 8 * 4 = 288 bytes.
    m_Offset = size_t(y) * m_RowPitch + size_t(x) * kTexelSize;
    ++m_Atlas.userCount;
}

QuarnGPUTextureUpdater::~QuarnGPUTextureUpdater()
{
    --m_Atlas.userCount;
}

void QuarnGPUTextureUpdater::Release()
{
    Geo::Delete(this, "QuarnGPUTextureUpdater this");
}

void* QuarnGPUTextureUpdater::GetData()
{
    uint8_t* const pixels = m_Atlas.GetPixels(AtlasTextureSet::Texture(m_Output));
    // Adding the offset to null would give an address that looks valid, so null is passed on.
    return pixels ? pixels + m_Offset : nullptr;
}

QuarnGPUTexture* QuarnGPUTexture::Create(QuarnGPUTextureUpdater* updater)
{
    return updater ? Geo::New<QuarnGPUTexture>("QuarnGPUTexture", updater) : nullptr;
}

void QuarnGPUTexture::Release()
{
    Geo::Delete(this, "QuarnGPUTexture this");
}
