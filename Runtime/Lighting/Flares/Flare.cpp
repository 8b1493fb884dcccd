/*
 * Holds what a lens flare looks like: a texture, the way it is divided into images, and a list of
 * elements that refer to these images by index. Transfer reads and writes all of it, and
 * GetImageRect turns an index into a part of the texture when the flare is drawn.
 */
#include "Runtime/Lighting/Flares/Flare.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(Flare, "Core")

template <class TransferFunction>
void FlareElement::Transfer(TransferFunction& transfer)
{
    // These names are those of the stored data; renaming one loses the values saved under it.
    transfer.Transfer(m_ImageIndex, "m_ImageIndex");
    transfer.Transfer(m_Position, "m_Position");
    transfer.Transfer(m_Size, "m_Size");
    transfer.Transfer(m_Color, "m_Color");
    transfer.Transfer(m_UseLightColor, "m_UseLightColor");
    transfer.Transfer(m_Rotate, "m_Rotate");
    transfer.Transfer(m_Zoom, "m_Zoom");
    transfer.Transfer(m_Fade, "m_Fade");
}

template <class TransferFunction>
void Flare::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_FlareTexture, "m_FlareTexture");
    transfer.Transfer(m_TextureLayout, "m_TextureLayout");
    transfer.Transfer(m_Elements, "m_Elements");
    transfer.Align();
    transfer.Transfer(m_UseFog, "m_UseFog");
}
IMPLEMENT_OBJECT_TRANSFER(Flare)

void Flare::Reset()
{
    Super::Reset();
    // One white picture at the light itself. m_Fade isn't listed and so takes its default, true.
    m_Elements = {{.m_ImageIndex = 0,
                   .m_Position = 0,
                   .m_Size = 0.5F,
                   .m_Color = {1, 1, 1, 0},
                   .m_UseLightColor = true,
                   .m_Rotate = false,
                   .m_Zoom = true}};
    m_UseFog = true;
    m_TextureLayout = 0;
}

Texture* Flare::GetTexture() const
{
    return m_FlareTexture;
}

/// A cell of a grid with so many columns.
static Rectf GetCell(uint32_t index, uint32_t columns, const Rectf& first)
{
    // Counts along a row first: with two columns, index 3 is column 1 of row 1. `columns` must not
    // be 0.
    return {first.x + float(index % columns) * first.width, first.y + float(index / columns) * first.height,
            first.width, first.height};
}

Rectf Flare::GetImageRect(uint32_t index, const Vector2f& edge) const
{
    constexpr Rectf kLarge[] = {{0, 0, 1, 0.5F}, {0, 0.5F, 0.5F, 0.25F}, {0, 0.75F, 0.5F, 0.25F}};
    if (m_TextureLayout == 1 && index < std::size(kLarge))
        return {kLarge[index].x, kLarge[index].y, kLarge[index].width - edge.x, kLarge[index].height - edge.y};
    Rectf rect;
    // Layout 0 has one image across the upper half and four below: index 4 is cell 3, at (0.5,
    // 0.75).
    if (m_TextureLayout == 0)
        rect = index == 0 ? kLarge[0] : GetCell(index - 1, 2, {0, 0.5F, 0.5F, 0.25F});
    else if (m_TextureLayout == 1)
        rect = GetCell(index - 3, 2, {0.5F, 0.5F, 0.25F, 0.125F});
    else
    {
        // Layout 2 is a single image, 3 a grid of 2 by 2, 4 one of 3 by 3. Negative layouts count
        // as a single image, too.
        const uint32_t columns = uint32_t(std::max(m_TextureLayout - 1, 1));
        rect = GetCell(index, columns, {0, 0, 1 / float(columns), 1 / float(columns)});
    }
    // Moves all four sides inwards, so the size shrinks by two edges.
    return {rect.x + edge.x, rect.y + edge.y, rect.width - 2 * edge.x, rect.height - 2 * edge.y};
}
