#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector3f.h"

#include <cstddef>
#include <cstdint>

// The data that a display's plug-in and the engine exchange in each frame. They are part of the interface for plug-ins:
// sizes and places are fixed.

/// The view of an eye.
struct XRProjectionDesc
{
    enum Kind : uint32_t
    {
        kHalfAngles = 0, ///< the tangents to the left, the right, the top and the bottom, left and bottom negative
        kMatrix = 1      ///< by columns
    };

    uint32_t kind;
    float values[16];
};
static_assert(sizeof(XRProjectionDesc) == 68);

/// The part of a render pass that belongs to one eye. Its pose counts from where the head began.
struct XRRenderParameterDesc
{
    Vector3f position;
    Quaternionf rotation;
    XRProjectionDesc projection;
    uint32_t occlusionMeshID; ///< 0: none
    uint32_t textureArraySlice;
    Rectf viewport; ///< of the texture. Without a width or a height: all of it
};
static_assert(sizeof(XRRenderParameterDesc) == 120 && offsetof(XRRenderParameterDesc, viewport) == 104);

/// A picture that is drawn at once, into one texture. It has both eyes when there are two parameters.
struct XRRenderPassDesc
{
    static constexpr uint32_t kMostParameters = 2;

    uint32_t textureID;
    uint32_t secondTextureID; ///< 0: none
    uint32_t valueA;          // these two are for scripts
    uint64_t valueB;
    XRRenderParameterDesc parameters[kMostParameters];
    int32_t parameterCount;
    uint32_t cullingPassIndex;
};
static_assert(sizeof(XRRenderPassDesc) == 272 && offsetof(XRRenderPassDesc, parameters) == 24);

/// The space in which everything lies that a pass may show.
struct XRCullingPassDesc
{
    Vector3f position;
    Quaternionf rotation;
    XRProjectionDesc projection;
    float stereoSeparation;
};
static_assert(sizeof(XRCullingPassDesc) == 100);

/// The plug-in's description of how the display wants a frame drawn.
struct XRNextFrameDesc
{
    static constexpr uint32_t kMostPasses = 4;

    XRRenderPassDesc renderPasses[kMostPasses];
    XRCullingPassDesc cullingPasses[kMostPasses];
    int32_t renderPassCount;
    int32_t mirrorBlitMode; ///< what the game's window shows, unless scripts choose
};
static_assert(sizeof(XRNextFrameDesc) == 1496);

/// The abilities that the plug-in tells once, when the display starts.
struct XRRenderingCapabilities
{
    uint32_t supportedTextureLayouts; ///< XRTextureLayout
    uint8_t reserved;
    bool handlesPresent; ///< it shows the frames, not the engine
    uint8_t reserved2[2];
};
static_assert(sizeof(XRRenderingCapabilities) == 8);

enum XRTextureLayout : uint32_t
{
    kXRTextureArray = 1, ///< a slice for each eye
    kXRTextureWide = 2,  ///< both side by side
    kXRTexturesSeparate = 4
};

/// The engine's wishes for the next frame.
struct XRDisplayFrameSettings
{
    enum Change : uint32_t
    {
        kTextureLayout = 1,
        kViewport = 2,
        kRenderTargetScale = 4,
        kContentProtection = 16,
        kReprojectionMode = 32,
        kFocusPlane = 64,
        kZNear = 128,
        kZFar = 256,
        kSRGB = 512,
        kFoveatedRenderingLevel = 1024,
        kFoveatedRenderingFlags = 2048
    };
    uint32_t GetChanges(const XRDisplayFrameSettings& previous) const;

    uint32_t textureLayout = 0;
    Rectf viewport{0, 0, 1, 1};
    float zNear = 0;
    float zFar = 0;
    bool isSRGB = false;
    bool playerFlag = false;
    float renderTargetScale = 1;
    bool isContentProtected = false;
    uint32_t reprojectionMode = 0;
    Vector3f focusPlanePoint{0, 0, 0};
    Vector3f focusPlaneNormal{0, 0, 0};
    Vector3f focusPlaneVelocity{0, 0, 0};
    float foveatedRenderingLevel = 0;
    uint32_t foveatedRenderingFlags = 0;
    uint64_t changes = 0; ///< since the last frame; for the plug-in alone
};
static_assert(sizeof(XRDisplayFrameSettings) == 96 && offsetof(XRDisplayFrameSettings, focusPlanePoint) == 44);

/// The state of the display. The plug-in fills it in once a frame.
struct XRDisplayState
{
    uint8_t isFocusLost; ///< bit 0
    bool isTransparent;
    bool isContentProtected;
    uint8_t reserved;
    uint32_t reprojectionMode;
    void* nativePtr;
};
static_assert(sizeof(XRDisplayState) == 16);

/// A frame, together with the engine's notes about it.
struct XRDisplayFrameDesc
{
    int32_t status = 0; ///< what the plug-in answered last. 0: success
    XRNextFrameDesc next = {};
    XRRenderingCapabilities capabilities = {};
    Rectf viewport{0, 0, 0, 0}; ///< of the settings that it was asked with

    /// Finds a pass. Returns null when there is none.
    const XRRenderPassDesc* FindPass(int32_t pass) const
    {
        const int32_t count = next.renderPassCount < int32_t(XRNextFrameDesc::kMostPasses)
                                  ? next.renderPassCount
                                  : int32_t(XRNextFrameDesc::kMostPasses);
        return pass >= 0 && pass < count ? &next.renderPasses[pass] : nullptr;
    }
};
