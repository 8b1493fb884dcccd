#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/PluginTextures.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Graphics/TextureImages.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

// --- Uploads ---

namespace
{
int GetLevelSize(int size, int mip)
{
    return std::max(size >> mip, 1);
}

/// The texture's format on this device. None when it can't have it.
GraphicsFormat GetUploadFormat(GraphicsFormat format, bool isVolume, uint32_t flags)
{
    const bool hasVolume = !isVolume || !IsCompressedFormat(format) || (IsASTCFormat(format) && GetGLCaps().hasASTCHDR);
    return GetGraphicsCaps().FindFormatWithUsageMaskAndAlpha(hasVolume ? format : GetUncompressedFallbackFormat(format),
                                                             1 << kUsageSample, (flags & kUploadAlphaIsOptional) != 0);
}

GLenum GetASTCDecodePrecision(GraphicsFormat format, uint32_t flags)
{
    const GraphicsCapsGLES& caps = GetGLCaps();
    if (caps.hasASTCDecodeModeRGB9E5 && IsASTCHDRFormat(format) && (flags & kUploadAlphaIsOptional))
        return GL_RGB9_E5;
    return caps.hasASTCDecodeMode && IsASTCFormat(format) && !IsSRGBFormat(format) ? GL_RGBA8 : 0;
}

void UploadTextureLevels(GLApi& api, const GLTextureRecord& texture, const TextureImages& images)
{
    images.ForEach(texture.format, int(texture.mipCount),
                   [&](int layer, int mip, int width, int height, int depth, size_t size, const uint8_t* pixels)
                   {
                       api.UploadTextureImage(texture.name, texture.target, layer, texture.format, mip, width, height,
                                              depth, size, pixels);
                   });
}

void CreateAndUploadTexture(RenderStateCacheGLES& state, TextureID id, GLenum target, const TextureImages& images,
                            uint32_t flags)
{
    GLApi& api = state.GetApi();
    GLTextureRecord* texture = GetOrCreateGLTexture(api, target, id);
    if (!texture)
        return;
    const GraphicsFormat format = GetUploadFormat(images.format, target == GL_TEXTURE_3D, flags);
    if (format == kFormatNone)
        return PrintfConsole("No supported upload format found for format %s (%d)\n",
                             GetFormatString(images.format).c_str(), images.format);
    if (IsCompressedFormat(images.format) && !GetGraphicsCaps().IsFormatSupported(images.format, kUsageSample))
        PrintfConsole("WARNING: %s format is not supported, decompressing texture\n",
                      GetFormatString(images.format).c_str());

    const uint32_t depth = uint32_t(images.depth) * images.layerCount;
    const bool isAsBefore = texture->format == format && texture->width == uint32_t(images.width) &&
                            texture->height == uint32_t(images.height) && texture->depth == depth &&
                            texture->mipCount == uint32_t(std::max(images.mipCount, 1));
    if (texture->hasStorage && !isAsBefore)
    {
        api.DeleteGLTexture(texture->secondaryName);
        api.DeleteGLTexture(texture->name);
        *texture = {.name = api.GenTexture(), .target = target};
    }
    state.barriers.IssueIfNeeded(api, kGLBarrierTextureUpdate, texture->writeSequence);

    texture->format = format;
    texture->internalFormat = api.GetTables().GetGLFormatDesc(format).internalFormat;
    texture->width = uint32_t(images.width);
    texture->height = uint32_t(images.height);
    texture->depth = depth;
    texture->mipCount = uint32_t(api.AllocateTextureStorage(
        texture->name, target, format, images.mipCount, 1, images.width, images.height,
        target == GL_TEXTURE_CUBE_MAP ? 1 : int(depth), texture->hasStorage, GetASTCDecodePrecision(format, flags)));
    if (format == images.format && GetGLCaps().hasTextureSwizzle)
        api.SetTextureSwizzle(texture->name, target, GetSwizzleR(format), GetSwizzleG(format), GetSwizzleB(format),
                              GetSwizzleA(format));
    if (images.data && !(flags & kUploadWithoutData))
        UploadTextureLevels(api, *texture, images);
}
} // namespace

void GfxDeviceGLES::UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size,
                                    int width, int height, GraphicsFormat format, int mipCount, uint32_t flags)
{
    CreateAndUploadTexture(*m_State, texture, GL_TEXTURE_2D, {format, width, height, 1, 1, mipCount, data, size},
                           flags);
}

void GfxDeviceGLES::UploadTextureCube(TextureID texture, const void* data, size_t size, size_t faceSize, int edge,
                                      GraphicsFormat format, int mipCount, uint32_t flags)
{
    CreateAndUploadTexture(*m_State, texture, GL_TEXTURE_CUBE_MAP, {format, edge, edge, 1, 6, mipCount, data, faceSize},
                           flags);
}

void GfxDeviceGLES::UploadTexture3D(TextureID texture, const void* data, size_t size, int width, int height, int depth,
                                    GraphicsFormat format, int mipCount, uint32_t flags)
{
    CreateAndUploadTexture(*m_State, texture, GL_TEXTURE_3D, {format, width, height, depth, 1, mipCount, data, size},
                           flags);
}

void GfxDeviceGLES::UploadTexture2DArray(TextureID texture, const void* data, size_t sliceSize, int width, int height,
                                         int slices, GraphicsFormat format, int mipCount, uint32_t flags)
{
    CreateAndUploadTexture(*m_State, texture, GL_TEXTURE_2D_ARRAY,
                           {format, width, height, 1, slices, mipCount, data, sliceSize}, flags);
}

void GfxDeviceGLES::UploadTextureCubeArray(TextureID texture, const void* data, size_t faceSize, int edge, int cubes,
                                           GraphicsFormat format, int mipCount, uint32_t flags)
{
    CreateAndUploadTexture(*m_State, texture, GL_TEXTURE_CUBE_MAP_ARRAY,
                           {format, edge, edge, 1, 6 * cubes, mipCount, data, faceSize}, flags);
}

void GfxDeviceGLES::UploadTextureSubData2DImpl(TextureID id, const void* data, size_t size, int mip, int x, int y,
                                               int width, int height, GraphicsFormat format, uint32_t flags)
{
    GLTextureRecord* texture = GetOrCreateGLTexture(m_Api, GL_TEXTURE_2D, id);
    const GraphicsFormat uploadFormat = GetUploadFormat(format, false, flags);
    if (!texture || !data || uploadFormat == kFormatNone)
        return;
    m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierTextureUpdate, texture->writeSequence);
    dynamic_array<uint8_t> converted(kMemTempAlloc);
    if (uploadFormat != format)
    {
        converted.resize(ComputeTextureSize(width, height, uploadFormat));
        ConvertTextureDataTightlyPacked(format, data, uploadFormat, converted.data(), width, height, 1);
        data = converted.data();
        size = converted.size();
    }
    m_Api.UploadTextureSubImage(texture->name, texture->target, uploadFormat,
                                {.width = width, .height = height, .mip = mip, .x = x, .y = y}, size, data);
}

// --- What draws see ---

void GfxDeviceGLES::SetTextures(ShaderType, int32_t count, const GfxTextureParam* textures)
{
    for (int32_t i = 0; i < count; ++i)
    {
        if (textures[i].textureSlot < 0)
            continue;
        const uint32_t unit = uint32_t(textures[i].textureSlot);
        const GLTextureRecord* texture = FindTextureRecord(textures[i].texture);
        if (!texture)
        {
            m_State->SetTextureUnit(0, GL_TEXTURE_2D, unit);
            continue;
        }
        m_State->barriers.Require(kGLBarrierTextureFetch, texture->writeSequence);
        m_State->SetTextureUnit(texture->name, texture->target, unit);
    }
}

void GfxDeviceGLES::SetTextureParams(TextureID id, const TextureSamplerDesc& desc)
{
    if (desc.dimension < kTexDim2D || desc.dimension > kTexDimCubeArray || !FindTextureRecord(id))
        return;
    const GLTextureRecord* texture =
        GetOrCreateGLTexture(m_Api, m_Api.GetTables().GetGLTextureTarget(desc.dimension), id);
    m_Api.SetTextureSamplerParams(*texture, texture->target, desc, true);
}

void GfxDeviceGLES::GenerateMips(RenderSurfaceBase* surface)
{
    if (const GLTextureRecord* texture = FindTextureRecord(surface->textureID))
        m_Api.GenerateMipmaps(texture->name, texture->target);
}

void GfxDeviceGLES::DeleteTexture(TextureID texture)
{
    DeleteTextureAndRecord(m_Api, texture);
}

bool GfxDeviceGLES::HasTexture(TextureID texture) const
{
    return FindTextureRecord(texture) != nullptr;
}

// --- Textures of others ---

void GfxDeviceGLES::RegisterNativeTexture(TextureID texture, void* native, uint32_t flags)
{
    UpdateNativeTexture(texture, native, kTexDim2D, kFormatNone, 0, 0, 0, 0, 0, flags);
}

void GfxDeviceGLES::UpdateNativeTexture(TextureID id, void* native, TextureDimension dimension, GraphicsFormat format,
                                        uint32_t mipCount, uint32_t width, uint32_t height, uint32_t depth,
                                        uint32_t faces, uint32_t flags)
{
    GLTextureRecord* texture = GetOrCreateTextureRecord(id);
    if (!texture)
        return;
    texture->name = GLuint(reinterpret_cast<uintptr_t>(native));
    texture->target = m_Api.GetTextureTarget(dimension, texture->name);
    texture->hasStorage = false;
    if (format == kFormatNone)
        return;
    texture->format = format;
    texture->internalFormat = m_Api.GetTables().GetGLFormatDesc(format).internalFormat;
    texture->mipCount = std::max(mipCount, 1U);
    texture->width = width;
    texture->height = height;
    texture->depth = std::max(depth, 1U) * std::max(faces, 1U);
}

/// The texture itself stays with those who made it.
void GfxDeviceGLES::ReleaseTextureResource(TextureID id)
{
    const GLTextureRecord* texture = FindTextureRecord(id);
    if (!texture)
        return;
    m_Api.UnbindTextureEverywhere(texture->name);
    RemoveTextureRecord(id);
}

void GfxDeviceGLES::CopyTextureResource(uint64_t, TextureID newID, TextureID oldID)
{
    MoveTextureAndRecord(m_Api, oldID, newID);
    FreeTextureID(oldID);
}

void GfxDeviceGLES::SetTextureName(TextureID id, const char* name)
{
    const GLTextureRecord* texture = FindTextureRecord(id);
    if (texture && texture->name != 0)
        m_Api.SetObjectLabel(kGLObjectTexture, texture->name, name);
}

void* GfxDeviceGLES::GetNativeTexturePointer(TextureID id)
{
    const GLTextureRecord* texture = FindTextureRecord(id);
    return reinterpret_cast<void*>(uintptr_t(texture ? texture->name : 0));
}

void GfxDeviceGLES::IssuePluginCustomTextureUpdate(PluginDataCallback callback, PluginTextureUpdate& record)
{
    const auto find = [](TextureID id, PluginTextureInfo& info)
    {
        const GLTextureRecord* texture = FindTextureRecord(id);
        if (texture)
            info = {texture->format, texture->width, texture->height};
        return texture != nullptr;
    };
    const auto upload = [this](TextureID id, const PluginTextureInfo& info, const void* pixels)
    {
        const GLTextureRecord& texture = *FindTextureRecord(id);
        m_Api.UploadTextureSubImage(texture.name, texture.target, info.format,
                                    {.width = int(info.width), .height = int(info.height)},
                                    ComputeTextureSize(int(info.width), int(info.height), info.format), pixels);
    };
    UpdateTextureByPlugin(callback, record, {find, upload});
}

// --- Copies from texture to texture ---

/// Returns null, with the reason in the log, when there is nothing to copy from or to.
static GLTextureRecord* FindCopyTexture(TextureID id, const char* role)
{
    GLTextureRecord* texture = FindTextureRecord(id);
    if (texture && texture->name != 0)
        return texture;
    LogError("Graphics.CopyTexture could not find %s GL texture object. Maybe it is a RenderTexture that is not "
             "created yet?",
             role);
    return nullptr;
}

static bool CheckCopyCompatible(const GLTextureRecord& source, const GLTextureRecord& destination)
{
    const int sourceBlock = GetBlockSize(source.format);
    const int destinationBlock = GetBlockSize(destination.format);
    if (sourceBlock == destinationBlock)
        return true;
    LogError("Graphics.CopyTexture can only copy between same texture format groups (OpenGL internal formats: src=%i, "
             "blockSize=%i ; dst=%i, blockSize=%i)",
             int(source.internalFormat), sourceBlock, int(destination.internalFormat), destinationBlock);
    return false;
}

static int GetFirstLayer(const GLApi::CopyPlace& place)
{
    return place.target == GL_TEXTURE_3D ? place.z : place.element;
}

/// Does the work of GLApi::CopyTextureImages on devices that can't: one framebuffer is copied into another. Colours of
/// other formats would change, and compressed textures can't be drawn into.
static void CopyThroughFramebuffers(GLApi& api, const GLTextureRecord& source, const GLTextureRecord& destination,
                                    const GLApi::CopyPlace& from, const GLApi::CopyPlace& to, int layerCount,
                                    int mipCount, int width, int height)
{
    if (source.internalFormat != destination.internalFormat)
        return;
    const auto isComplete = [&api](GLenum target)
    { return api.glCheckFramebufferStatus(target) == GL_FRAMEBUFFER_COMPLETE; };
    const GLFramebufferHandle readBefore = api.GetFramebufferBinding(kGLReadFramebuffer);
    const GLFramebufferHandle drawnBefore = api.GetFramebufferBinding(kGLDrawFramebuffer);
    GLFramebufferHandle read = api.CreateFramebuffer(), drawn = api.CreateFramebuffer();
    api.BindFramebuffer(kGLReadFramebuffer, read);
    api.BindFramebuffer(kGLDrawFramebuffer, drawn);
    for (int mip = 0; mip < mipCount; ++mip)
    {
        const int levelWidth = GetLevelSize(width, mip), levelHeight = GetLevelSize(height, mip);
        const int levelLayers = to.target == GL_TEXTURE_3D ? GetLevelSize(layerCount, mip) : layerCount;
        GLBlit blit;
        blit.source = RectInt(from.x, from.y, levelWidth, levelHeight);
        blit.destination = RectInt(to.x, to.y, levelWidth, levelHeight);
        for (int layer = 0; layer < levelLayers; ++layer)
        {
            AttachTextureLayer(api, GL_READ_FRAMEBUFFER, source, from.mip + mip, GetFirstLayer(from) + layer);
            AttachTextureLayer(api, GL_DRAW_FRAMEBUFFER, destination, to.mip + mip, GetFirstLayer(to) + layer);
            if (isComplete(GL_READ_FRAMEBUFFER) && isComplete(GL_DRAW_FRAMEBUFFER))
                api.BlitFramebuffer(read, kGLReadColor0, drawn, blit);
        }
    }
    api.BindFramebuffer(kGLReadFramebuffer, readBefore);
    api.BindFramebuffer(kGLDrawFramebuffer, drawnBefore);
    api.DeleteFramebuffer(read, readBefore);
    api.DeleteFramebuffer(drawn, drawnBefore);
}

/// Each of the elements has `depth` slices.
static void CopyImages(GLApi& api, const GLTextureRecord& source, const GLTextureRecord& destination,
                       const GLApi::CopyPlace& from, const GLApi::CopyPlace& to, int elementCount, int mipCount,
                       int width, int height, int depth)
{
    if (GetGraphicsCaps().m_CopyTextureSupport != 0)
        api.CopyTextureImages(from, to, elementCount, mipCount, width, height, depth);
    else
        CopyThroughFramebuffers(api, source, destination, from, to, elementCount * depth, mipCount, width, height);
}

void GfxDeviceGLES::CopyTexture(TextureID source, TextureID destination)
{
    const GLTextureRecord* from = FindCopyTexture(source, "source");
    const GLTextureRecord* to = from ? FindCopyTexture(destination, "destination") : nullptr;
    if (!to || !CheckCopyCompatible(*from, *to))
        return;
    m_Contexts->mipQueue.GenerateMipsOf(m_Api, source);
    GetFramebuffers().KeepContents(destination);
    const bool isVolume = m_Api.GetTables().GetTextureDimensionForGLTarget(to->target) == kTexDim3D;
    CopyImages(m_Api, *from, *to, {from->name, from->target}, {to->name, to->target}, isVolume ? 1 : int(from->depth),
               int(from->mipCount), int(from->width), int(from->height), isVolume ? int(from->depth) : 1);
}

void GfxDeviceGLES::CopyTextureSlice(const TextureSlice& source, const TextureSlice& destination)
{
    const GLTextureRecord* texture = FindTextureRecord(source.texture);
    TexturePart all = {{source}};
    all.width = texture ? GetLevelSize(int(texture->width), source.mip) : 0;
    all.height = texture ? GetLevelSize(int(texture->height), source.mip) : 0;
    CopyTextureRegion(all, {destination});
}

static GLApi::CopyPlace GetCopyPlace(const GLTextureRecord& texture, const TexturePlace& place)
{
    return {texture.name, texture.target, place.mip, place.x, place.y, place.z, place.element};
}

void GfxDeviceGLES::CopyTextureRegion(const TexturePart& source, const TexturePlace& destination)
{
    const GLTextureRecord* from = FindCopyTexture(source.texture, "source");
    const GLTextureRecord* to = from ? FindCopyTexture(destination.texture, "destination") : nullptr;
    if (!to || !CheckCopyCompatible(*from, *to) || source.mip >= int(from->mipCount) ||
        destination.mip >= int(to->mipCount))
        return;
    if (source.mip > 0)
        m_Contexts->mipQueue.GenerateMipsOf(m_Api, source.texture);
    GetFramebuffers().KeepContents(destination.texture);
    CopyImages(m_Api, *from, *to, GetCopyPlace(*from, source), GetCopyPlace(*to, destination), 1, 1, source.width,
               source.height, std::max(source.depth, 1));
}

// --- Sparse textures: their memory comes tile by tile ---

/// `tileWidth` and `tileHeight` are told in any case.
static bool AllocateSparseTextureStorage(GLApi& api, const GLTextureRecord& texture, GraphicsFormat format,
                                         int mipCount, int width, int height, GLint& tileWidth, GLint& tileHeight)
{
    const GLenum target = texture.target;
    const GLenum internalFormat = api.GetTables().GetGLFormatDesc(format).internalFormat;
    tileWidth = tileHeight = 0;
    api.glGetInternalformativ(target, internalFormat, GL_VIRTUAL_PAGE_SIZE_X_ARB, 1, &tileWidth);
    api.glGetInternalformativ(target, internalFormat, GL_VIRTUAL_PAGE_SIZE_Y_ARB, 1, &tileHeight);
    if (tileWidth <= 0 || tileHeight <= 0 || width % tileWidth != 0 || height % tileHeight != 0)
    {
        LogError("Sparse textures on OpenGL must be multiple of tile size. Tile size for this format is %ix%i; trying "
                 "to create texture of size %ix%i",
                 tileWidth, tileHeight, width, height);
        return false;
    }
    api.glTexParameteri(target, GL_TEXTURE_SPARSE_ARB, GL_TRUE);
    api.glTexStorage2D(target, mipCount, internalFormat, width, height);
    // The smallest levels share their memory.
    GLint sparseLevelCount = mipCount;
    api.glGetTexParameteriv(target, GL_NUM_SPARSE_LEVELS_ARB, &sparseLevelCount);
    if (sparseLevelCount < mipCount)
        api.glTexPageCommitment(target, sparseLevelCount, 0, 0, 0, GetLevelSize(width, sparseLevelCount),
                                GetLevelSize(height, sparseLevelCount), 1, GL_TRUE);
    return true;
}

void GfxDeviceGLES::GetSparseTextureTileSize(TextureID id, int width, int height, GraphicsFormat format, int mipCount,
                                             uint32_t& outWidth, uint32_t& outHeight)
{
    outWidth = outHeight = 1;
    if (GetGraphicsCaps().m_SparseTextureSupport == 0)
        return;
    DeleteTexture(id); // storage can't be made twice
    GLTextureRecord* texture = GetOrCreateGLTexture(m_Api, GL_TEXTURE_2D, id);
    if (!texture)
        return;
    m_State->SetTextureUnit(texture->name, texture->target, 0);
    m_Api.ActiveTexture(0);
    GLint tileWidth;
    GLint tileHeight;
    if (!AllocateSparseTextureStorage(m_Api, *texture, format, mipCount, width, height, tileWidth, tileHeight))
        return;
    texture->format = format;
    texture->internalFormat = m_Api.GetTables().GetGLFormatDesc(format).internalFormat;
    texture->width = uint32_t(width);
    texture->height = uint32_t(height);
    texture->mipCount = uint32_t(mipCount);
    texture->hasStorage = true;
    texture->tileWidth = outWidth = uint32_t(tileWidth);
    texture->tileHeight = outHeight = uint32_t(tileHeight);
}

void GfxDeviceGLES::UploadSparseTextureTile(TextureID id, int tileX, int tileY, int mip, const void* data, int32_t size,
                                            int rowPitch)
{
    const GLTextureRecord* texture = FindTextureRecord(id);
    if (!texture || texture->tileWidth == 0)
        return;
    const int x = tileX * int(texture->tileWidth);
    const int y = tileY * int(texture->tileHeight);
    const int width = std::min(GetLevelSize(int(texture->width), mip), int(texture->tileWidth));
    const int height = std::min(GetLevelSize(int(texture->height), mip), int(texture->tileHeight));
    if (mip < int(texture->mipCount))
    {
        m_State->SetTextureUnit(texture->name, texture->target, 0);
        m_Api.ActiveTexture(0);
        m_Api.glTexPageCommitment(texture->target, mip, x, y, 0, width, height, 1, data ? GL_TRUE : GL_FALSE);
    }
    if (data)
        m_Api.UploadTextureSubImage(texture->name, texture->target, texture->format,
                                    {.width = width, .height = height, .mip = mip, .x = x, .y = y}, size_t(size), data);
}
