#include "Platform/OpenGL/Targets/RenderSurfaceGLES.h"

#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"

#include <algorithm>

GLTextureRecord* EnsureSurfaceTexture(GLApi& api, const RenderSurfaceGLES& surface)
{
    if (surface.renderbuffer != 0)
        return FindTextureRecord(surface.textureID);
    GLenum target = api.GetTables().GetGLTextureTarget(surface.dimension);
    const bool keepsSamples = (surface.flags & kSurfaceCreateNeverResolve) != 0;
    if (surface.dimension == kTexDim2D && keepsSamples)
        target = GL_TEXTURE_2D_MULTISAMPLE;
    else if (surface.dimension == kTexDim2DArray &&
             (keepsSamples || (surface.samples >= 2 && !GetGraphicsCaps().m_HasMultiSampledMultiview)))
        target = GL_TEXTURE_2D_MULTISAMPLE_ARRAY;
    return GetOrCreateGLTexture(api, target, surface.textureID);
}

uint32_t GetMaxSampleCountIndex(GraphicsFormat format)
{
    for (uint32_t index = 5; index > 0; --index)
    {
        if (GetGraphicsCaps().IsFormatSupported(format, FormatUsage(kUsageMSAA2x + index - 1)))
            return index;
    }
    return 0;
}

static void CreateTextureStorage(GLApi& api, const RenderSurfaceGLES& surface, GLTextureRecord& texture,
                                 bool decodesSRGB)
{
    const int depth = surface.dimension == kTexDimCube ? 1 : std::max<int>(surface.depth, 1);
    texture.format = surface.format;
    texture.width = surface.width;
    texture.height = surface.height;
    texture.depth = surface.dimension == kTexDimCube ? 6 : uint32_t(depth);
    texture.mipCount = uint32_t(api.AllocateTextureStorage(texture.name, texture.target, surface.format,
                                                           std::max<int>(surface.mipCount, 1), surface.samples,
                                                           surface.width, surface.height, depth, texture.hasStorage));
    if (surface.dimension == kTexDim2D)
        api.SetTextureSamplerParams(texture, texture.target,
                                    {.wrapU = kTexWrapClamp, .wrapV = kTexWrapClamp, .wrapW = kTexWrapClamp},
                                    decodesSRGB);
}

void CreateSurfaceStorage(RenderStateCacheGLES& state, RenderSurfaceGLES& surface, bool decodesSRGB)
{
    GLApi& api = state.GetApi();
    if (GLTextureRecord* texture = EnsureSurfaceTexture(api, surface))
    {
        texture->internalFormat = api.GetTables().GetGLFormatDesc(surface.format).internalFormat;
        return CreateTextureStorage(api, surface, *texture, decodesSRGB);
    }
    if (surface.renderbuffer == 0)
        surface.renderbuffer = api.CreateRenderbuffer(surface.samples, surface.format, surface.width, surface.height);
    const bool needsStencil = IsDepthFormat(surface.format) && IsStencilFormat(surface.format) &&
                              !GetGLCaps().hasPackedDepthStencil && !GetGLCaps().hasNoSeparateStencil;
    if (needsStencil && surface.stencilRenderbuffer == 0)
        surface.stencilRenderbuffer =
            api.CreateRenderbuffer(surface.samples, kFormatS8_UInt, surface.width, surface.height);
}

void ReleaseSurfaceStorage(RenderStateCacheGLES& state, RenderSurfaceGLES& surface)
{
    if (surface.referenceCount && surface.referenceCount->fetch_sub(1) > 1)
        return RemoveTextureRecord(surface.textureID);
    DeleteWithLabel(surface.referenceCount, kMemGfxDevice);
    surface.referenceCount = nullptr;

    GLApi& api = state.GetApi();
    DeleteTextureAndRecord(api, surface.textureID);
    api.DeleteRenderbuffer(surface.renderbuffer);
    api.DeleteRenderbuffer(surface.stencilRenderbuffer);
}
