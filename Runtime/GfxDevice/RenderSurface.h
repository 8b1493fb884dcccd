#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/RenderSurfaceHandle.h"
#include "Runtime/GfxDevice/TextureDimension.h"

enum SurfaceCreateFlags : uint32_t
{
    kSurfaceCreateMipmap = 0x2,
    kSurfaceCreateSRGB = 0x4,
    kSurfaceCreateShadowMap = 0x8,
    kSurfaceCreateRandomWrite = 0x10,
    kSurfaceCreateFailed = 0x40, ///< set by the device: there is nothing behind the surface
    kSurfaceCreateAutoGenerateMips = 0x80,
    kSurfaceCreateDynamicallyScaled = 0x100, ///< see ScalableBufferManager
    kSurfaceCreateMultiview = 0x200,         ///< each layer is what one eye sees: a draw reaches all of them
    kSurfaceCreateStorageFromXR = 0x400,     ///< a head-mounted display provides the memory, and shows it
    kSurfaceCreateBackBuffer = 0x800,        ///< stands for the window's own
    kSurfaceCreateMemoryless = 0x2000,       ///< only lives within a render pass
    kSurfaceCreateNeverResolve = 0x4000,     ///< shaders read each sample by itself
    kSurfaceCreateNeverFlip = 0x8000,        ///< drawn upright, also where the device's textures begin at the top
    kSurfaceCreateFormatViews = 0x10000      ///< also read in another format, such as its stencil alone
};

struct HDROutputSettings;

/// Something to draw into: the colours or the depth of a render texture, or of the back buffer. A device's own surfaces
/// begin with this, and are copied as bytes.
struct RenderSurfaceBase
{
    RenderSurfaceBase* resolveSurface; ///< where the samples of each pixel are brought together. May be null.
    HDROutputSettings* hdrSettings;    ///< of the display that shows this colour back buffer. May be null.
    TextureID textureID;
    MemLabelId label;
    uint32_t flags; ///< SurfaceCreateFlags
    TextureDimension dimension;
    GraphicsFormat format;
    uint16_t width;
    uint16_t height;
    uint16_t scaledWidth; ///< what dynamic resolution leaves of it
    uint16_t scaledHeight;
    uint16_t depth; ///< slices of a volume or an array
    uint8_t samples;
    uint8_t mipCount;
    GfxLoadAction loadAction;
    GfxStoreAction storeAction;
    bool isColor; ///< else depth and stencil
    bool isBackBuffer;
    bool isClientRecord; ///< stands for a surface that the render thread knows
    bool isDiscarded;    ///< a colour surface whose contents were given up, and which nothing has been drawn into since
};

struct RenderSurfaceDesc
{
    TextureID textureID = kNoTextureID;
    int width = 0;
    int height = 0;
    int depth = 1;
    int samples = 1;
    int mipCount = -1; ///< the most there may be; -1 for as many as it takes
    TextureDimension dimension = kTexDim2D;
    GraphicsFormat format = kFormatNone;
    uint32_t flags = 0;
};
