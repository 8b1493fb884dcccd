#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"
#include "Modules/XR/Display/XRDisplayFrameDesc.h"
#include "Modules/XR/Display/XRRenderTextureDesc.h"

#include "Runtime/Math/Vector2f.h"

// The interface for plug-ins that bring displays. `handle` is the SubsystemInstance. Functions that return a number
// return 0 for success.

/// The target for the picture of the display in the game's window.
struct XRMirrorTargetDesc
{
    uint16_t width;
    uint16_t height;
    uint16_t renderWidth; ///< what dynamic resolution leaves of it
    uint16_t renderHeight;
    uint16_t depth;
    uint8_t samples;
    uint8_t mipCount;
    void* nativeColorSurface; ///< null while nothing is drawn
};
static_assert(sizeof(XRMirrorTargetDesc) == 24);

struct XRMirrorRequest
{
    XRMirrorTargetDesc* target;
    int32_t mode; ///< XRMirrorBlitMode, or one of the plug-in's own
};

struct MirrorBlitParam
{
    uint32_t textureID;
    uint32_t textureArraySlice;
    Rectf source; // both rectangles are in parts of the whole texture
    Rectf destination;
    uint64_t reserved; ///< for scripts
};
static_assert(sizeof(MirrorBlitParam) == 48);

/// The plug-in's description of the picture in the window.
struct XRMirrorBlitDesc
{
    static constexpr int32_t kMostBlits = 6;

    bool hasNativeBlit;
    bool nativeBlitInvalidatesState; ///< of the graphics device
    int32_t blitCount;
    MirrorBlitParam blits[kMostBlits];
};
static_assert(sizeof(XRMirrorBlitDesc) == 296);

/// The functions of a plug-in for its display on the main thread.
struct XRDisplayProviderCallbacks
{
    void* userData = nullptr;
    int32_t (*PollDisplayState)(void* handle, void* userData, XRDisplayState* state) = nullptr;
    int32_t (*FillMirrorViewBlitDesc)(void* handle, void* userData, const XRMirrorRequest* request,
                                      XRMirrorBlitDesc* desc) = nullptr;
};

/// The functions of a plug-in on the render thread, but for GetEyePoint.
struct XRGraphicsThreadProviderCallbacks
{
    void* userData = nullptr;
    int32_t (*Start)(void* handle, void* userData, XRRenderingCapabilities* capabilities) = nullptr;
    int32_t (*SubmitCurrentFrame)(void* handle, void* userData) = nullptr;
    int32_t (*PopulateNextFrameDesc)(void* handle, void* userData, const XRDisplayFrameSettings* settings,
                                     XRNextFrameDesc* frame) = nullptr;
    int32_t (*Reserved)(void* handle, void* userData) = nullptr;
    int32_t (*GetEyePoint)(void* handle, void* userData, Vector2f* point, int32_t pass, int32_t parameter) = nullptr;
    int32_t (*Stop)(void* handle, void* userData) = nullptr;
    int32_t (*BlitToMirrorViewRenderTarget)(void* handle, void* userData, const XRMirrorRequest* request) = nullptr;
};

/// The functions of the engine for plug-ins. Older versions have other providers and texture descriptions.
template <class Provider, class GraphicsThreadProvider, class TextureDesc>
struct XRDisplayPluginSDKOf
{
    SubsystemResult (*RegisterLifecycleProvider)(const char* pluginName, const char* id,
                                                 const QuarnLifecycleProvider* provider);
    SubsystemResult (*RegisterProvider)(void* handle, const Provider* provider);
    SubsystemResult (*RegisterProviderForGraphicsThread)(void* handle, const GraphicsThreadProvider* provider);
    SubsystemResult (*CreateTexture)(void* handle, const TextureDesc* desc, uint32_t* id);
    SubsystemResult (*QueryTextureDesc)(void* handle, uint32_t id, TextureDesc* desc);
    SubsystemResult (*DestroyTexture)(void* handle, uint32_t id);
    SubsystemResult (*GetNativeDevicePointer)(void* handle, void** nativePtr);
    SubsystemResult (*CreateOcclusionMesh)(void* handle, uint32_t vertexCount, uint32_t indexCount, uint32_t* id);
    SubsystemResult (*DestroyOcclusionMesh)(void* handle, uint32_t id);
    SubsystemResult (*SetOcclusionMesh)(void* handle, uint32_t id, const Vector2f* vertices, uint32_t vertexCount,
                                        const uint32_t* indices, uint32_t indexCount);
};
using XRDisplayPluginSDK =
    XRDisplayPluginSDKOf<XRDisplayProviderCallbacks, XRGraphicsThreadProviderCallbacks, QuarnXRRenderTextureDesc>;

XRDisplayPluginSDK& GetXRDisplayPluginSDK();
/// Registers this version of the interfaces, and all older ones.
void RegisterXRDisplayInterfaces();
