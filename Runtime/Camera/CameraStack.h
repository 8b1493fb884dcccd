#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Math/Rectf.h"

class Camera;
class RenderTexture;

/// Where a camera draws, and into which part of it.
struct CameraTargetBuffers
{
    /// Whether cameras with these can draw one after another into the same place.
    bool IsSameTarget(const CameraTargetBuffers& other) const;
    bool IsWholeTarget() const; ///< rather than a part of it
    /// How many samples each pixel has: as the quality level wants it, or more if the texture has them.
    int32_t GetSampleCount() const;

    Rectf viewport = Rectf(0, 0, 0, 0); ///< in parts of the target
    RenderTexture* targetTexture = nullptr;
    RenderSurfaceHandle colorSurfaces[kMaxSupportedRenderTargets] = {}; ///< set by a script
    RenderSurfaceHandle depthSurface = nullptr;
    int32_t targetDisplay = 0;
    uint32_t nonBackBufferSurfaceCount = 0; ///< how many of the colour surfaces are not the screen's
    bool isStereo = false;
    bool hasEyesAtOnce = false;                    ///< all cameras draw both eyes in one pass
    GraphicsFormat eyeTextureFormat = kFormatNone; ///< set when one cull serves both eyes
};

/// Cameras that follow each other and draw into the same place. They share what lies in between: CameraStackState.
struct CameraStack
{
    void AddCamera(Camera& camera);
    /// Called at the end, since the device, the quality level or the graphics tier don't allow everything.
    void DropWhatCannotBe();

    dynamic_array<int32_t> cameraIDs;
    CameraTargetBuffers targetBuffers;
    // Whether one of the cameras ...
    bool forceIntermediate = false; ///< has image effects, or wants to draw into a texture first
    bool usesCommandBufferEffects = false;
    bool hdr = false;
    bool deferred = false;
    bool msaa = false;
    bool dynamicResolution = false;
    bool hasCommandBufferThatReadsTarget = false;
};

/// The stacks have the order of the list. Cameras that are gone or disabled are left out.
dynamic_array<CameraStack> FindCameraStacks(const dynamic_array<int32_t>& cameraIDs);

/// The colour format of a texture that cameras draw into. With `prefersTenBits`, ten bits are preferred to eight, where
/// there is no HDR.
GraphicsFormat GetCameraTargetGraphicsFormat(bool hdr, bool deferred, bool prefersTenBits = false);
