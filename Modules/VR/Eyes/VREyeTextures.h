#pragma once

#include "Modules/VR/Eyes/VRDistortion.h"
#include "Modules/VR/VRDeviceSDKTable.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"

class RenderTexture;
struct RenderSurfaceBase;
enum BlitMaterialKind : uint32_t;

/// The textures for one frame's pictures of both eyes.
struct VREyeTextureSet
{
    RenderTexture* eyeTexture[2] = {};             ///< the second only where the layout is separate
    const RenderSurfaceBase* colorSurface[2] = {}; ///< as the graphics device made them
    const RenderSurfaceBase* depthSurface[2] = {};
    uint32_t layout = kVRLayoutFrameBuffer;

    /// The texture of an eye. Null when the eye has none.
    RenderTexture* GetTexture(uint32_t eye) const { return eyeTexture[layout == kVRLayoutSeparate ? eye & 1 : 0]; }
};

/// The textures that a head-mounted display shows to the eyes, a set for each frame in turn. Where cameras need others
/// than the display takes, they draw into a set of the engine's own, which is copied when the frame is over.
///
///     VREyeTextures textures;
///     textures.SetLayoutAndSamples(kVRLayoutSeparate, true, 4);
///     textures.SetDescription(table.eyeTextures);
///     if (textures.CreateEyeTextures(false, false, 1))
///     ...
///     textures.SelectFrame(frameIndex);
///     ... cameras draw into textures.GetEyeTexture(eye) ...
///     textures.CopyToDeviceTextures(false);
///
/// ReleaseEyeTextures comes before the end, and after a failed creation. Main thread only, but for the surfaces.
class VREyeTextures
{
public:
    VREyeTextures() = default;
    VREyeTextures(const VREyeTextures&) = delete;

    /// Chooses the layout, which is that of the cameras.
    void SetLayoutAndSamples(uint32_t preferredLayout, bool linearColorSpace, int32_t antiAliasing);
    void SetDescription(const VREyeTextureDesc& desc) { m_Desc = desc; }
    /// Makes the textures. Returns false when one can't be made.
    bool CreateEyeTextures(bool wantsDepth, bool sharesDepth, float renderScale);
    /// Destroys the textures. Returns whether there were any.
    bool ReleaseEyeTextures();
    bool FitsMaxTextureSize(float renderScale) const;

    // --- A frame ---

    void SelectFrame(uint32_t frameIndex);
    /// Clears the present set, which still shows an earlier frame.
    void ClearFrame();
    RenderTexture* GetEyeTexture(uint32_t eye) const;       ///< that cameras draw into
    RenderTexture* GetDeviceEyeTexture(uint32_t eye) const; ///< that it is copied to; null without a copy
    uint32_t GetCurrentLayout() const { return m_CurrentSet ? m_CurrentSet->layout : 0; }
    int32_t GetAntiAliasing() const { return m_AntiAliasing; }
    /// Whether cameras draw into textures of the engine's own, which are copied.
    bool CopiesThroughEngine() const { return m_CopyThroughEngine; }

    /// Copies the pictures of both eyes. Textures with several samples for a pixel are resolved on the way.
    void ResolveIntoEyeTextures(RenderTexture* left, RenderTexture* right);
    /// Copies only the depth.
    void CopyDepthIntoEyeTextures(RenderTexture* left, RenderTexture* right);
    void CopyToDeviceTextures(bool copiesDepth);

    struct Mirror
    {
        uint32_t mode;        ///< a VRMirrorMode
        uint32_t fitMode;     ///< see FitMirrorRects
        Rectf sourceRects[2]; ///< the part of each eye's texture that is shown
    };
    /// Shows the eyes' pictures in the target; null is the game's window.
    void MirrorToTarget(const VRDeviceSDKTable& table, const Mirror& mirror, RenderTexture* target);

    // --- Descriptions ---

    RenderTextureDesc GetEyeTextureDesc() const;
    /// Describes a texture like an eye's. A negative width or height asks for a part of the eye's: -2 for half of it.
    RenderTextureDesc BuildRenderTextureDesc(int32_t width, int32_t height, GraphicsFormat color, GraphicsFormat depth,
                                             uint32_t layout) const;
    /// Describes a texture for pictures of both eyes. Without a size, it gets theirs.
    RenderTextureDesc BuildSizedTextureDesc(int32_t width, int32_t height) const;
    GraphicsFormat GetDepthStencilFormat() const;

    // --- Surfaces that the display provides. Render thread ---

    struct SurfacePlace
    {
        uint32_t eye = 0;
        uint32_t set = 0;
    };
    /// Finds the eye texture that the surface belongs to. Returns false when there is none.
    bool RegisterRenderSurface(const RenderSurfaceBase& surface, SurfacePlace& place);
    bool FindRenderSurface(const RenderSurfaceBase& surface, SurfacePlace& place) const;

private:
    struct TextureRequest
    {
        bool isDevices;
        int32_t samples;
        bool isSRGB;
        bool wantsDepth;
        bool sharesDepth;
    };

    uint32_t GetEffectiveLayout() const;
    int32_t GetScaledWidth() const;
    int32_t GetScaledHeight() const;
    GraphicsFormat GetColorFormat(bool isSRGB) const;
    bool CreateEyeTextureSet(VREyeTextureSet& set, uint32_t layout, uint32_t index, const TextureRequest& request);
    bool CreateEyeTexture(VREyeTextureSet& set, uint32_t eye, const char* name, const TextureRequest& request);
    void ClearEyeTextures();
    void DrawDistorted(const VRDeviceSDKTable& table);
    template <class Function>
    void ForEachTexture(Function function);

    dynamic_array<VREyeTextureSet> m_Sets{kMemVR}; // the display's
    VREyeTextureSet m_EngineSet;
    VREyeTextureSet* m_CurrentSet = nullptr;
    VREyeTextureSet* m_DeviceSet = nullptr; // while there is a copy
    uint32_t m_PreferredLayout = 0;
    VREyeTextureDesc m_Desc = {};
    const RenderSurfaceBase* m_SharedColorSurface[2] = {}; // by all of the display's sets
    const RenderSurfaceBase* m_SharedDepthSurface[2] = {};
    float m_RenderScale = 1;
    int32_t m_AntiAliasing = 1;
    bool m_CopyThroughEngine = false;
    bool m_LinearColorSpace = false;
    VRDistortion m_Distortion;
};

/// Gives both rectangles the same shape. They are parts of pictures with these sizes in pixels. Mode 1 leaves room
/// beside the picture; others cut off what doesn't fit.
void FitMirrorRects(Rectf& source, const Vector2f& sourceSize, Rectf& destination, const Vector2f& destinationSize,
                    uint32_t mode);
