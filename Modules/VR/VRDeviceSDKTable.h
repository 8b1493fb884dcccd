#pragma once

#include "Runtime/Math/Rectf.h"

#include <cstddef>
#include <cstdint>

class Matrix4x4f;
class Quaternionf;
class Texture;
class Vector2f;
class Vector3f;
class XRInputDeviceDefinition;
struct VRJoystickState;
struct VRNodeState;
struct XRHapticCapabilities;
template <class T>
class dynamic_array;

/// The ways in which both eyes' pictures can be drawn. A plug-in names by bits what its display takes.
enum VREyeTextureLayout : uint32_t
{
    kVRLayoutFrameBuffer = 0, ///< no textures: both halves of the screen
    kVRLayoutSeparate = 1,    ///< a texture for each eye
    kVRLayoutDoubleWide = 2,  ///< side by side in one
    kVRLayoutArray = 4        ///< a slice for each eye
};

enum VREyeTextureFlags : uint32_t
{
    kVREyeTexturesAlwaysCopied = 1, ///< cameras draw into textures of the engine's own, which are copied
    kVREyeTexturesMultiview = 2,    ///< multiview draws into an array
    kVREyeTexturesNeverSRGB = 4,    ///< also where the game's colours are linear
    kVREyeTexturesKeepSize = 8,     ///< at any render scale: pictures of another size are copied
    kVREyeTexturesHaveDepth = 16,   ///< the display takes the depth, too
    kVREyeTexturesShareDepth = 32   ///< all sets have the first one's depth
};

/// The parts of the eyes' pictures that the game's window can show. Scripts know the numbers.
enum VRMirrorMode : uint32_t
{
    kVRMirrorNone = 0,
    kVRMirrorLeftEye = 1,
    kVRMirrorRightEye = 2,
    kVRMirrorBothEyes = 3,
    kVRMirrorBothEyesWhole = 4, ///< with what the lenses hide
    kVRMirrorDistorted = 5      ///< as the display shows it to the lenses
};

/// The textures that the display wants.
struct VREyeTextureDesc
{
    uint32_t supportedLayouts; ///< bits of VREyeTextureLayout
    uint32_t width;            ///< of one eye, at render scale 1; 0: the screen's
    uint32_t height;
    uint32_t setCount;       ///< how many it has in turn; 0: it shows the screen
    uint32_t colorFormat;    ///< a RenderTextureFormat
    uint32_t depthFormatKey; ///< see VREyeTextures::GetDepthStencilFormat
    uint32_t flags;          ///< VREyeTextureFlags
};

/// A value of the last frame, which the plug-in may know.
template <class T>
struct VRFrameStat
{
    uint8_t isKnown;
    T value;

    /// Returns false, and gives 0, when the plug-in doesn't know the value.
    bool TryGet(T& out) const
    {
        out = isKnown ? value : T();
        return isKnown;
    }
};

struct VRFrameStats
{
    VRFrameStat<float> gpuTimeLastFrame;
    VRFrameStat<int32_t> droppedFrameCount;
    VRFrameStat<int32_t> framePresentCount;
};

/// The events that the plug-in hears by OnEvent. The second argument is 0 where nothing else is said.
enum VRDeviceEvent : int32_t
{
    kVREventUpdate = 0, ///< the frame's number
    kVREventFixedUpdate = 1,
    kVREventRenderStateReset = 2, ///< the render thread has done all, and the plug-in may use the graphics device
    kVREventFrameStart = 3,       ///< the frame's number
    kVREventViewportScale = 4,    ///< the scale's bits
    kVREventFirstEye = 5,         ///< the frame's number
    kVREventFrameStarted = 6,
    kVREventCulling = 7,     ///< 1: once for both eyes
    kVREventPresent = 8,     ///< the frame's number
    kVREventPostPresent = 9, ///< the frame's number
    kVREventActivationBegins = 10,
    kVREventActivation = 11,
    kVREventEyeTexturesReleased = 12,
    kVREventRenderScale = 13, ///< the scale's bits
    kVREventMirrorMode = 14,  ///< 1: the game's window shows the eyes' pictures
    kVREventRecenter = 15,
    kVREventShutdown = 16,
    kVREventWindowRecreated = 17 ///< the flag
};

/// Access for a plug-in that uses the graphics device on the render thread.
struct VRRenderThreadAccess
{
    void (*Begin)();
    void (*End)();
};

struct VRHapticState
{
    uint32_t samplesAvailable; ///< room for so many
    uint32_t samplesQueued;
};

struct VREyeViewport
{
    float offset[2];
    float size[2];
};

/// A head-mounted display, as its plug-in describes and serves it. VRDeviceRecord::Initialize fills the table, and may
/// keep its address: the plug-in changes values whenever it likes. All functions may be null. The engine calls them on
/// the main thread, except for OnRenderEvent and those that make and release the eyes' textures. Fields like `own232`
/// are the plug-in's own.
struct VRDeviceSDKTable
{
    char modelName[64];
    float fieldOfView;    ///< vertical, in degrees
    float aspectRatio;    ///< of one eye
    Rectf mirrorRects[2]; ///< the part of each eye's picture that the game's window shows
    float refreshRate;
    uint32_t frameIndex; ///< counted by the engine, since the display was activated
    VREyeTextureDesc eyeTextures;
    uint32_t deviceID;              ///< the display's own, among its input devices
    uint32_t distortionGridSize[2]; ///< columns and rows
    uint32_t gameViewRenderMode;
    bool isGameViewRenderModeFixed;
    uint32_t mirrorFitMode;
    bool controlsFramePacing;
    bool handlesPresent;
    uint32_t renderStateMode;  ///< 1: state is reset after each present; 2: when the next frame starts
    uint32_t renderThreadMode; ///< the events for which OnRenderEvent needs the graphics device. 1: all, 2: some
    bool keepsSkyFinite;
    bool swapsEyeOffsets;
    bool tracksCameras; ///< cameras follow the head
    bool providesFieldOfView;
    bool providesAspectRatio;
    bool featureFlag;
    bool usesMirrorRects;
    bool pausesInBackground; ///< also players that run in the background
    bool runsInBackground;
    bool cannotUnload;
    bool updatesWhileInactive;
    VRFrameStats frameStats;
    float extraRenderScale; ///< above 1, to begin with
    void* nativeDevice;     ///< for scripts
    void* nativeContext;
    uint64_t own232;
    void (*OnEvent)(int32_t event, uint32_t data);
    void (*OnRenderEvent)(int32_t kind, int32_t value, const VRRenderThreadAccess* access);
    void (*GetNodeStates)(VRNodeState* states, uint32_t capacity);
    void (*RefreshDeviceInformation)(VRDeviceSDKTable* table);
    uint64_t (*CreateEyeTexture)(uint32_t eye, uint32_t set, uint64_t present, uint32_t layout, const void* surface,
                                 void** nativeTexture);
    bool (*DestroyEyeTexture)(uint32_t eye, uint32_t set, bool isColor);
    bool (*GetFoveationImage)(uint64_t argument, uint32_t width, uint32_t height, void** image);
    void (*SetClipPlanes)(float zNear, float zFar, bool isReversed);
    bool (*GetProjection)(uint32_t eye, Matrix4x4f* projection, float zNear, float zFar);
    bool (*GetCullingMatrices)(Matrix4x4f* view, Matrix4x4f* projection);
    bool (*WantsPause)();
    bool (*WantsQuit)();
    void (*WaitWhilePaused)();
    void (*GetOcclusionMesh)(uint32_t eye, const Vector2f** vertices, const uint32_t** indices, uint32_t* count);
    void (*BuildDistortionGrid)(uint32_t eye, uint32_t columns, uint32_t rows, Vector2f* positions, Vector2f* uvs,
                                uint32_t* indices);
    bool (*ShouldRebuildDistortion)();
    void (*SetOcclusionMaskScale)(float scale);
    void (*WillDrawOcclusionMesh)(int32_t eye);
    void (*OnTransformTracked)(int32_t id, const Vector3f* position, const Quaternionf* rotation);
    void (*OnTrackingReset)();
    bool (*ShowSplashImage)(Texture* image, const Vector3f* position, const Vector3f* size);
    void (*OnSplashFinished)();
    void (*DescribeInputDevice)(uint32_t deviceID, XRInputDeviceDefinition* definition);
    void (*GetJoystickStates)(VRJoystickState* states, uint32_t capacity);
    bool (*NeedsNewEyeTextures)();
    int32_t (*GetTrackingSpaceType)();
    int32_t (*GetMode)();
    bool (*SetTrackingSpaceType)(int32_t type);
    int32_t (*GetUserPresence)();
    void (*GetBoundaryDimensions)(Vector3f* dimensions, uint32_t area);
    bool (*IsBoundaryConfigured)();
    void (*SetBoundaryVisible)(bool isVisible);
    bool (*GetBoundaryGeometry)(uint32_t area, dynamic_array<Vector3f>** points);
    bool (*IsBoundaryVisible)();
    void (*SetOption)(uint64_t option);
    bool (*SendHapticImpulse)(uint32_t deviceID, uint32_t channel, float amplitude, float seconds);
    void (*SendHapticSamples)(uint32_t deviceID, uint32_t channel, const uint8_t* samples, uint32_t count);
    uint64_t own536[2];
    bool (*GetHapticCapabilities)(uint32_t deviceID, XRHapticCapabilities* capabilities);
    void (*GetHapticState)(uint32_t deviceID, uint32_t channel, VRHapticState* state);
    VREyeViewport (*GetEyeViewport)();
    uint64_t (*Call)();
    uint64_t own584[2];
};
static_assert(offsetof(VRDeviceSDKTable, eyeTextures) == 112);
static_assert(offsetof(VRDeviceSDKTable, deviceID) == 140);
static_assert(offsetof(VRDeviceSDKTable, gameViewRenderMode) == 152);
static_assert(offsetof(VRDeviceSDKTable, mirrorFitMode) == 160);
static_assert(offsetof(VRDeviceSDKTable, renderStateMode) == 168);
static_assert(offsetof(VRDeviceSDKTable, updatesWhileInactive) == 186);
static_assert(offsetof(VRDeviceSDKTable, frameStats) == 188);
static_assert(offsetof(VRDeviceSDKTable, extraRenderScale) == 212);
static_assert(offsetof(VRDeviceSDKTable, OnEvent) == 240);
static_assert(offsetof(VRDeviceSDKTable, WantsPause) == 320);
static_assert(offsetof(VRDeviceSDKTable, SetOcclusionMaskScale) == 368);
static_assert(offsetof(VRDeviceSDKTable, DescribeInputDevice) == 416);
static_assert(offsetof(VRDeviceSDKTable, GetBoundaryDimensions) == 472);
static_assert(offsetof(VRDeviceSDKTable, SendHapticImpulse) == 520);
static_assert(offsetof(VRDeviceSDKTable, GetEyeViewport) == 568);
static_assert(sizeof(VRDeviceSDKTable) == 600);
