/*
 * Sets up, uploads and smooths a cube whose six equal square faces are kept as the images of one
 * Texture2D. InitTexture checks what a cube needs and leaves the storage to the base class. Pixels
 * reach the device in two ways: UploadTexture passes the shared data through the size check of
 * UploadCubeData, or a load follows what FillAsyncUploadDesc has written down. Both ways force
 * clamping on m_TextureSettings. SmoothEdges changes only the data in memory, so shaders see its
 * result after a later upload.
 */
#include "Runtime/Graphics/Cubemap.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/CubeEdgeFixup.h"
#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <bit>

REGISTER_NATIVE_CLASS(Cubemap, "Core")

template <class TransferFunction>
void Cubemap::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_SourceTextures, "m_SourceTextures");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Cubemap)

Cubemap::Cubemap(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    m_SourceTextures.resize(kFaceCount);
}

bool Cubemap::InitTexture(int width, int height, GraphicsFormat format, const TextureCreationOptions& options)
{
    // Sides that aren't powers of two matter only with more than one level: a cube 100 wide with a
    // mipCount of 1 passes here on every device.
    const bool isPowerOfTwo = std::has_single_bit(uint32_t(width)) && std::has_single_bit(uint32_t(height));
    if (!isPowerOfTwo && options.mipCount > 1 && GetGraphicsCaps().m_NPOTSupport != kNPOTFull)
    {
        LogErrorObject(GetInstanceID(), "NPOT Cubemaps are not supported");
        return false;
    }
    if (width != height)
    {
        LogErrorObject(GetInstanceID(), "Cubemap faces must be square");
        return false;
    }
    if (!IsValidGraphicsFormat(format))
    {
        LogErrorObject(GetInstanceID(), "Invalid texture format (%i) for Cubemap", format);
        return false;
    }
    if (format == kFormatYUV && GetGfxDeviceRendererType() == kGfxDeviceMetal)
    {
        LogErrorObject(GetInstanceID(), "Metal does not support YUV2 texture format for Cubemap");
        return false;
    }
    TextureCreationOptions cube = options;
    cube.imageCount = kFaceCount;
    cube.dimension = kTexDimCube;
    // Width stands for both sides, as they are equal by now. The format is split into its linear
    // form and a flag for sRGB.
    return Texture2D::InitTexture(width, width, GetLinearFormat(format), IsSRGBFormat(format), kTexturePlain, cube);
}

// --- Upload ---

bool Cubemap::UploadCubeData(TextureID texture, const void* data, uint64_t size, uint64_t faceSize, int width,
                             int mipCount, GraphicsFormat format, uint32_t flags, GfxDevice& device)
{
    // Dividing the size, rather than multiplying the face, can't overflow. With faces of 100
    // bytes, 600 bytes pass, but 599 give 99 and are refused. Each face must also hold its whole
    // mip chain. Null data skips both tests, which is how an upload without pixels gets through
    // with a size of 0.
    if (data && (faceSize > size / kFaceCount || faceSize < ComputeMipChainSize2D(width, width, format, mipCount)))
    {
        LogError("A cube texture has less data than its size, format and mip levels ask for.");
        return false;
    }
    device.UploadTextureCube(texture, data, size, faceSize, width, format, mipCount, flags);
    return true;
}

void Cubemap::UploadTexture(bool withoutPixels)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (!HasDataToUpload("There is no texture data available to upload.") || !device)
        return;
    if (GetDataWidth() != GetDataHeight() || m_TexData->GetImageCount() != kFaceCount)
    {
        LogErrorObject(GetInstanceID(), "GetDataWidth() != GetDataHeight() || GetImageCount() != 6");
        return;
    }
    // Crunched data is unpacked first, unless no pixels are sent. The data is needed even then,
    // for its format and the size of a face.
    SharedTextureData* data =
        m_TexData->IsCrunched() && !withoutPixels ? DecrunchSharedTextureData(*m_TexData) : AcquireDataForDevice();
    if (!data)
        return;
    const bool success =
        UploadCubeData(GetTextureID(), withoutPixels ? nullptr : data->GetImageData(),
                       withoutPixels ? 0 : data->GetDataSize(), data->GetImageSize(), GetDataWidth(), m_MipCount,
                       GetColorSpaceFormat(data->GetFormat()), GetUploadFlags(withoutPixels), *device);
    // The release stands before the test of the result, so that a refused upload gives the data
    // back too.
    device->ReleaseSharedObject(data); // once it has read them
    if (!success)
        return;
    m_TextureSettings.SetWrapMode(kTexWrapClamp);
    FinishUpload();
}

void Cubemap::FillAsyncUploadDesc(AsyncTextureLoadData& load)
{
    // The base class fills in its part as if no level were dropped; the real count is put back
    // after it.
    const int mipsToDrop = load.mipsToDrop;
    load.mipsToDrop = 0; // by the load itself, once it has all faces
    Super::FillAsyncUploadDesc(load);
    load.mipsToDrop = mipsToDrop;
    load.imageCount = 1;
    // A face never counts for more than a sixth of the stream. With 600 streamed bytes, a complete
    // image of 120 is cut to 100, and one of 90 stays, which makes 540 bytes to load. The length
    // of crunched data isn't tied to that of its faces, so the whole stream is taken.
    load.faceSize = std::min<uint64_t>(m_CompleteImageSize, m_StreamData.size / kFaceCount);
    load.dataSize = IsCrunched() ? m_StreamData.size : kFaceCount * load.faceSize;
    m_TextureSettings.SetWrapMode(kTexWrapClamp);
    load.settings = m_TextureSettings;
}

// --- Pixels ---

void Cubemap::RebuildMipMap()
{
    if (HasMipMap() && (!m_TexData || m_TexData->GetImageCount() != kFaceCount))
        LogErrorObject(GetInstanceID(), "Cubemap must have 6 faces");
    else
        Super::RebuildMipMap();
}

void Cubemap::SmoothEdges(uint32_t width)
{
    // The levels are written in place below, so the texture needs data of its own first.
    UnshareTextureData();
    if (width == 0 || !HasMipMap() || !CheckPixelDataAccessible())
        return;
    // Colours are blended as linear light and turned back before they are stored. Alpha is left as
    // it is, and so is everything when m_ColorSpace is 0.
    const auto convert = [this](dynamic_array<ColorRGBAf>& colors, float (*function)(float))
    {
        if (m_ColorSpace == 0)
            return;
        for (ColorRGBAf& color : colors)
            color = ColorRGBAf(function(color.r), function(color.g), function(color.b), color.a);
    };
    int size = GetDataWidth();
    // The side halves down to 1, as in 5, 2, 1, but the band keeps its width in pixels: 4 pixels
    // are a sixteenth of a level 64 wide and half of one 8 wide.
    for (int mip = 0; mip < m_MipCount; ++mip, size = std::max(size / 2, 1))
    {
        dynamic_array<ColorRGBAf> faces[kFaceCount];
        ColorRGBAf* pixels[kFaceCount];
        ImageReference levels[kFaceCount];
        // All six faces are read before any is written, since an edge is shared by two of them. A
        // failure here leaves this level untouched, but larger levels are already smoothed.
        for (int face = 0; face < kFaceCount; ++face)
        {
            if (!GetWritableImageReference(levels[face], face, mip))
            {
                LogErrorObject(GetInstanceID(), "Can't draw into cubemap");
                return;
            }
            faces[face].resize_uninitialized(size_t(size) * size);
            pixels[face] = faces[face].data();
            GetImagePixels(levels[face], 0, 0, size, size, pixels[face]);
            convert(faces[face], GammaToLinearSpace);
        }
        // This works in place: the pointers lead into the arrays of faces, which are then written
        // back.
        FixupCubeEdges(pixels, size, kCubeEdgeFixupPullSmooth, width);
        for (int face = 0; face < kFaceCount; ++face)
        {
            convert(faces[face], LinearToGammaSpace);
            SetImagePixels(levels[face], 0, 0, size, size, pixels[face], faces[face].size());
        }
    }
}
