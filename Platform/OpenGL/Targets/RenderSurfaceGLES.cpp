#include "Platform/OpenGL/Targets/RenderSurfaceGLES.h"

#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Modules/VRDeviceInterface.h"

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

static void CreateTextureStorage(GLApi& api, const RenderSurfaceGLES& surface, GLTextureRecord& texture)
{
    const int depth = surface.dimension == kTexDimCube ? 1 : std::max<int>(surface.depth, 1);
    texture.format = surface.format;
    texture.width = surface.width;
    texture.height = surface.height;
    texture.depth = surface.dimension == kTexDimCube ? 6 : uint32_t(depth);
    texture.mipCount = uint32_t(api.AllocateTextureStorage(texture.name, texture.target, surface.format,
                                                           std::max<int>(surface.mipCount, 1), surface.samples,
                                                           surface.width, surface.height, depth, texture.hasStorage));
}

/// A head-mounted display may bring the texture of a surface that it shows. Its textures have one sample.
static bool TakeTextureOfDisplay(GLApi& api, const RenderSurfaceGLES& surface, GLTextureRecord& texture)
{
    VRDeviceInterface* const display =
        (surface.flags & kSurfaceCreateStorageFromXR) && surface.samples < 2 ? GetVRDeviceInterface() : nullptr;
    void* given = reinterpret_cast<void*>(uintptr_t(texture.name));
    if (!display || !display->CreateEyeTextureResources(texture.name, &surface, nullptr, &given, nullptr, nullptr))
        return false;
    const auto name = GLuint(uintptr_t(given));
    if (name != texture.name)
    {
        api.DeleteGLTexture(texture.name);
        texture.name = name;
    }
    texture.format = surface.format;
    texture.width = surface.width;
    texture.height = surface.height;
    texture.depth = std::max<uint32_t>(surface.depth, 1);
    texture.mipCount = 1;
    texture.hasStorage = true;
    return true;
}

void CreateSurfaceStorage(RenderStateCacheGLES& state, RenderSurfaceGLES& surface, bool decodesSRGB)
{
    GLApi& api = state.GetApi();
    if (GLTextureRecord* texture = EnsureSurfaceTexture(api, surface))
    {
        texture->internalFormat = api.GetTables().GetGLFormatDesc(surface.format).internalFormat;
        if (!TakeTextureOfDisplay(api, surface, *texture))
            CreateTextureStorage(api, surface, *texture);
        if (surface.dimension == kTexDim2D)
            api.SetTextureSamplerParams(*texture, texture->target,
                                        {.wrapU = kTexWrapClamp, .wrapV = kTexWrapClamp, .wrapW = kTexWrapClamp},
                                        decodesSRGB);
        return;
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
    VRDeviceInterface* const display =
        (surface.flags & kSurfaceCreateStorageFromXR) && surface.samples < 2 ? GetVRDeviceInterface() : nullptr;
    if (display && display->DestroyEyeTextureResources(nullptr, &surface))
        RemoveTextureRecord(surface.textureID); // the texture is the display's
    else
        DeleteTextureAndRecord(api, surface.textureID);
    api.DeleteRenderbuffer(surface.renderbuffer);
    api.DeleteRenderbuffer(surface.stencilRenderbuffer);
}
