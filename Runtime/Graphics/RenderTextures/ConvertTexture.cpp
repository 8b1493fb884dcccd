/*
 * Fills a texture from one of another format or size by way of the device. Both public functions
 * run CheckConversion, have DrawIntoTemporary draw the source into a pooled render texture, copy
 * that to the destination and then give it back to the pool. ConvertTexture copies it whole,
 * ConvertTextureSlice one element with its mips. The checks come before the copy, so a refusal
 * leaves the destination's pixels as they were.
 */
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTextureChecks.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

// Converts a texture: the source is drawn into a render texture of the destination's format, which is then copied.

namespace
{
bool CheckConversion(Texture* source, Texture* destination)
{
    if (!(GetGraphicsCaps().m_CopyTextureSupport & kConvertsTextures))
        return RefuseTextureCopy(source, "Graphics.ConvertTexture is not supported on the target device.");
    // Neither texture is known to be non-null until CheckCopyTextureArguments has run, hence the
    // test of the destination here.
    if (destination && destination->IsRenderTexture())
        return RefuseTextureCopy(source, "Graphics.ConvertTexture called with a RenderTexture destination.  Please use "
                                         "Graphics.Blit instead.");
    if (!CheckCopyTextureArguments(source, destination))
        return false;
    if (source->GetDimension() == kTexDimCubeArray)
        return RefuseTextureCopy(source, "Graphics.ConvertTexture does not support a CubemapArray as source.");
    if (source->GetDimension() == kTexDim2DArray)
        return RefuseTextureCopy(source, "Graphics.ConvertTexture does not support a Texture2DArray as source.");
    return true;
}

void DrawCubeFace(const Texture& source, RenderTexture& target, int face)
{
    static const FastPropertyName s_FaceIndex("_faceIndex");
    // The face goes to the shader through a global property, which all draws share, so it is set
    // again right before each blit. The same number picks the face that is drawn into.
    GetGlobalShaderProperties().sheet.SetFloat(s_FaceIndex, float(face));
    if (Material* material = GetBlitMaterial(kBlitMaterialConvertTexture))
        Graphics::Blit(&source, &target, *material, {.pass = 0, .cubeFace = face});
}

/// Returns null when it cannot be.
RenderTexture* DrawIntoTemporary(const TextureLevel& source, const TextureLevel& destination)
{
    if (!CheckCopyTextureElements(source, destination))
        return nullptr;
    const TextureDimension from = source.texture->GetDimension(), to = destination.texture->GetDimension();
    const GraphicsFormat format = destination.texture->GetGraphicsFormat();
    // The destination's format has to be one the device can draw to, which block-compressed
    // formats are not.
    if (!GetGraphicsCaps().IsFormatSupported(format, kUsageRender))
    {
        RefuseTextureCopy(source.texture,
                          "Unsupported destination format in Graphics.ConvertTexture (%i). This is likely because the "
                          "device does not support this format as a rendertarget format.",
                          int(format));
        return nullptr;
    }
    // Cubemaps go to cubemaps or cubemap arrays, and a 2D source is not held to one kind of
    // destination here. Other sources are refused below.
    const bool isCube = from == kTexDimCube && (to == kTexDimCube || to == kTexDimCubeArray);
    if (!isCube && from != kTexDim2D)
    {
        RefuseTextureCopy(
            source.texture,
            "Graphics.ConvertTexture called with unsupported source and destination texture types (src=%i "
            "dst=%i)",
            int(from), int(to));
        return nullptr;
    }

    RenderTextureDesc desc;
    // The temporary has the destination's size, so the draw also scales the source.
    desc.width = destination.texture->GetDataWidth();
    desc.height = destination.texture->GetDataHeight();
    desc.dimension = isCube ? kTexDimCube : kTexDim2D;
    desc.colorFormat = format;
    desc.depthStencilFormat = kFormatNone;
    desc.flags = kRTFlagAllowVerticalFlip;
    if (destination.texture->HasMipMap())
        desc.flags |= kRTFlagMipMap;
    RenderTexture* temporary = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (!temporary)
        return nullptr;

    GfxDevice& device = *GetGfxDevice();
    // The setting belongs to the device and outlives this function, so it is put back after the
    // draws.
    const bool writesSRGB = device.GetSRGBWrite();
    device.SetSRGBWrite(IsSRGBFormat(format));
    // For a cubemap array only the face that ConvertTextureSlice will copy is drawn: from element
    // 3 to element 9, face 3 of the temporary is filled and later copied to element 9. For a
    // single cubemap all six are drawn.
    if (!isCube)
        Graphics::BlitCopy(source.texture, temporary);
    else if (to == kTexDimCubeArray)
        DrawCubeFace(*source.texture, *temporary, source.element);
    else
        for (int face = 0; face < 6; ++face)
            DrawCubeFace(*source.texture, *temporary, face);
    device.SetSRGBWrite(writesSRGB);
    // The smaller levels are made from the one just drawn, so this has to follow the draws of all
    // faces.
    if (destination.texture->HasMipMap())
        temporary->GenerateMips();
    return temporary;
}
} // namespace

bool Graphics::ConvertTexture(Texture* source, Texture* destination)
{
    if (!CheckConversion(source, destination))
        return false;
    if (source->GetDimension() != destination->GetDimension())
        return RefuseTextureCopy(source, "Graphics.ConvertTexture called with mismatched texture types (src=%i dst=%i)",
                                 int(source->GetDimension()), int(destination->GetDimension()));
    RenderTexture* temporary = DrawIntoTemporary({source}, {destination});
    if (!temporary)
        return false;
    GetGfxDevice()->CopyTexture(temporary->GetTextureID(), destination->GetTextureID());
    RenderBufferManager::Get()->ReleaseTempBuffer(temporary);
    return true;
}

bool Graphics::ConvertTextureSlice(Texture* source, int sourceElement, Texture* destination, int destinationElement)
{
    if (!CheckConversion(source, destination))
        return false;
    RenderTexture* temporary = DrawIntoTemporary({source, sourceElement}, {destination, destinationElement});
    if (!temporary)
        return false;
    // The temporary is indexed by the source's element, because DrawCubeFace filled the face of
    // that number.
    const int mipCount = temporary->GetMipmapCount();
    for (int mip = 0; mip < mipCount; ++mip)
        GetGfxDevice()->CopyTextureSlice({temporary->GetTextureID(), sourceElement, mip, mipCount},
                                         {destination->GetTextureID(), destinationElement, mip, mipCount});
    RenderBufferManager::Get()->ReleaseTempBuffer(temporary);
    return true;
}
