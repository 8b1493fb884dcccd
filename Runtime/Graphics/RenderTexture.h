#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Graphics/Texture.h"

#include <optional>

enum StereoEye : uint32_t;

/// The parts of a render texture that shaders can read. Scripts use the numbers.
enum RenderTextureSubElement : int32_t
{
    kRenderTextureColor,
    kRenderTextureDepth,
    kRenderTextureStencil,
    kRenderTextureDefault ///< its colour, or its depth when it has nothing else
};

/// How targets are set.
enum SetRenderTargetFlags : uint32_t
{
    kSetTargetKeepViewport = 0x1, ///< else it becomes all of the target, or the present camera's part of the screen
    kSetTargetResolveAll = 0x2,   ///< brings samples together also where drawing goes on
    kSetTargetDropColor = 0x4,    ///< the old contents are not needed
    kSetTargetDropDepth = 0x8,
    kSetTargetForce = kRenderTargetForce,
    kSetTargetNeverResolve = kRenderTargetNeverResolve
};

/// Surfaces of a render texture, for the hints to the device.
enum RenderTextureSurfaceMask : uint32_t
{
    kRTSurfaceColor = 0x2,
    kRTSurfaceResolvedColor = 0x4,
    kRTSurfaceDepth = 0x8,
    kRTSurfaceStencil = 0x10,
    kRTSurfaceResolvedDepth = 0x20,
    kRTSurfaceResolvedStencil = 0x40
};

/// A texture that the graphics device draws into: colours, depth, or both.
///
///     texture->SetRenderTextureDesc(desc);
///     RenderTexture::SetActive(texture);                           // makes its surfaces, too
///     ...                                                          // draw
///     material->SetTexture(FastPropertyName("_MainTex"), texture); // and look at it
///
/// Until it has surfaces it is a mere description, which may change. From then on it may not, until Release. For a
/// moment's use, borrow one: see RenderBufferManager. Main thread only.
class RenderTexture : public Texture
{
    DECLARE_NATIVE_CLASS(RenderTexture, Texture, 84)
    DECLARE_OBJECT_TRANSFER()

public:
    RenderTexture(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    size_t GetRuntimeMemorySize() const override { return GetGPUMemorySize(); }

    // --- What it looks like ---

    int GetDataWidth() const override { return m_Desc.width; }
    int GetDataHeight() const override { return m_Desc.height; }
    int GetSliceCount() const override;
    TextureDimension GetDimension() const override { return m_Desc.dimension; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return m_Desc.colorFormat; }
    GraphicsFormat GetGraphicsFormat() const override { return GetColorFormat(); }
    ShadowSamplingMode GetShadowSamplingMode() const override { return m_Desc.shadowSamplingMode; }
    uint32_t GetVRUsage() const override { return m_Desc.vrUsage; }
    bool GetBindTextureMS() const override { return m_Desc.HasFlag(kRTFlagBindMS); }
    bool GetEnableRandomWrite() const override { return m_Desc.HasFlag(kRTFlagEnableRandomWrite); }
    bool IsRenderTexture() const override { return true; }
    bool IsDepthOnly() const override { return m_Desc.IsDepthOnly(); }
    bool IsMemoryless() const override;

    const RenderTextureDesc& GetDescriptor() const { return m_Desc; }
    /// The format that the device takes for the one that is wanted. None when the texture has no such surface. With
    /// `quiet`, users are not told that it is another one.
    GraphicsFormat GetColorFormat(bool quiet = true) const;
    GraphicsFormat GetDepthStencilFormat(bool quiet = true) const;
    bool GetSRGB() const { return IsSRGBFormat(m_Desc.colorFormat); }
    /// Null asks for the back buffer.
    static bool SupportsStencil(const RenderTexture* texture);

    /// Returns kNoTextureID for what the texture doesn't have.
    TextureID GetTextureIDForElement(RenderTextureSubElement element) const;
    /// The depth's texture, when there are colours as well.
    TextureID GetSecondaryTextureID() const { return m_UsesSecondaryTexID ? m_SecondaryTexID : kNoTextureID; }
    /// Whether shaders read each sample of the depth.
    bool GetBindDepthMS() const { return m_BindDepthMS; }
    void* GetNativeDepthBufferPtr() const;

    /// Whether dynamic resolution draws only into a part of it. See ScalableBufferManager.
    bool GetUseDynamicScale() const;
    int GetScaledWidth() const;
    int GetScaledHeight() const;

    // --- Changes of the description. Once there are surfaces they log an error, and change nothing. ---

    void SetRenderTextureDesc(const RenderTextureDesc& desc);
    void SetWidth(int32_t width);
    void SetHeight(int32_t height);
    void SetVolumeDepth(int32_t depth);
    void SetDimension(TextureDimension dimension);
    void SetColorFormat(GraphicsFormat format);
    void SetDepthStencilFormat(GraphicsFormat format);
    void SetStencilFormat(GraphicsFormat format);
    /// Takes the format's twin with or without the curve, even if there are surfaces. Returns it.
    GraphicsFormat SetSRGBReadWrite(bool sRGB);
    void SetUseMipMap(bool useMipMap);
    void SetMipMap(bool autoGenerate); ///< sets whether its levels are made by themselves after each rendering
    void SetMipMapCount(int32_t count);
    void SetAntiAliasing(int32_t samples);
    void SetBindTextureMS(bool bindMS);
    void SetEnableRandomWrite(bool enable);
    void SetUseDynamicScale(bool useDynamicScale);
    void SetMemorylessMode(uint32_t mode); ///< RenderTextureMemoryless
    void SetVRUsage(uint32_t vrUsage);
    void SetEyeTexture(bool isEyeTexture);
    void SetAllocateWithVRDevice(bool color, bool depth);
    /// Once there are surfaces, kShadowSamplingNone can't be changed into another mode.
    void SetShadowSamplingMode(ShadowSamplingMode mode);
    void SetCreatedFromScript() { m_Desc.flags |= kRTFlagCreatedFromScript; }

    void ApplySettings() override;

    // --- Surfaces ---

    bool IsCreated() const { return m_ColorSurface || m_DepthSurface; }
    /// Makes the surfaces, unless they are there. Returns false when the device can't. The log says why, once for each
    /// description, since cameras try it in each frame.
    bool Create() { return m_RefusedDesc != m_Desc && CreateSurfaces(nullptr, nullptr, true); }
    /// The given surfaces may lend their memory. `validates` may only be false for a description that has passed
    /// ValidateDesc.
    bool CreateSurfaces(const RenderSurfaceBase* sharedColor, const RenderSurfaceBase* sharedDepth, bool validates);
    /// Releases the surfaces, which can be created again. If the texture is drawn into, the back buffer takes its
    /// place.
    void Release();
    /// Releases the surfaces of all textures. They are made again when somebody uses them. With `onlySRGBCapable`, only
    /// textures that look different in another colour space take part.
    static void ReleaseAll(bool onlySRGBCapable);
    /// Returns 0 without surfaces.
    uint64_t GetGPUMemorySize() const;

    RenderSurfaceHandle GetColorSurface() const { return m_ColorSurface; }
    RenderSurfaceHandle GetResolvedColorSurface() const { return m_ResolvedColorSurface; } ///< one sample a pixel
    RenderSurfaceHandle GetDepthSurface() const { return m_DepthSurface; }
    RenderSurfaceHandle GetResolvedDepthSurface() const { return m_ResolvedDepthSurface; }

    // These only need a description: the pool's textures have no more, nor do scripts that ask what they would get.
    // With a texture, its own formats count, and the log names it.

    /// Returns false, with an error in the log, when the device can't make such a texture. May change what the device
    /// would have otherwise.
    static bool ValidateDesc(RenderTextureDesc& desc, const RenderTexture* texture);
    static void SanitizeDesc(RenderTextureDesc& desc);
    /// Mends old descriptions, which asked for depth alone by a colour format.
    static void UpgradeAutoDepthFormats(RenderTextureDesc& desc, const RenderTexture* texture);

    struct SurfaceFormats
    {
        int samples;
        GraphicsFormat color;
        GraphicsFormat depth;
    };
    /// Finds the formats, and as many samples as the device has for all of them.
    static SurfaceFormats ComputeSamplesAndFormats(const RenderTextureDesc& desc, const RenderTexture* texture);

    // --- What is drawn into ---

    /// Has the device draw into a part of the texture from now on; without one, into the back buffer. -1 is no face,
    /// and all slices. `flags` are SetRenderTargetFlags.
    static void SetActive(RenderTexture* texture, int32_t mipLevel = 0, int32_t cubeFace = -1, int32_t depthSlice = 0,
                          uint32_t flags = 0);
    /// Does the same with surfaces, where null stands for the back buffer's. `owner` is the texture behind them, if
    /// any.
    static void SetRenderTargets(uint32_t colorCount, const RenderSurfaceHandle* colors, RenderSurfaceHandle depth,
                                 RenderTexture* owner, int32_t mipLevel, int32_t cubeFace, int32_t depthSlice,
                                 uint32_t flags);
    /// Returns null for the back buffer.
    static RenderTexture* GetActive(uint32_t index = 0);

    // The two halves of SetRenderTargets, for those who change the setup in between. What is known of a surface's
    // contents holds for one setup.
    static RenderTargetSetup BuildRenderTargetSetup(uint32_t colorCount, const RenderSurfaceHandle* colors,
                                                    RenderSurfaceHandle depth, int32_t mipLevel, int32_t cubeFace,
                                                    int32_t depthSlice, uint32_t flags);
    static void ApplyRenderTargetSetup(const RenderTargetSetup& setup, RenderTexture* owner, uint32_t flags);

    bool IsBoundAsRenderTarget() const;
    /// Whether none of the present targets has colours. Also true when there are no targets.
    static bool IsActiveTargetDepthOnly();
    /// Whether it is drawn into upside down, on devices whose textures begin at the top.
    bool IsFlippedWhenActive() const;
    /// Whether its last picture stands upright.
    bool GetFlipState() const { return m_FlipState; }
    void SetFlipState(bool isUpright) { m_FlipState = isUpright; }
    /// Tells shaders which way up the texture is.
    void SetTexelHeightSign(bool isPositive);

    // --- Contents ---

    /// Brings the samples of each pixel together. This happens by itself when something else becomes the target.
    void ResolveAA() const;
    void ResolveAATo(RenderTexture* target);
    /// Does the same for those who read the texture on the device while it may still be drawn into.
    void ResolveAAIfActive() const;
    void DiscardContents(bool color = true, bool depth = true);
    /// Makes the smaller levels of textures that don't do so by themselves.
    void GenerateMips();
    void ClearToBlack();
    /// Turns a cube into a panorama, with the sides around the middle. One eye gets the upper or the lower half of it.
    void ConvertToEquirect(RenderTexture& target, StereoEye eye);
    /// Copies a part of the present target into this texture, as far as it fits.
    void GrabPixels(int x, int y, int width, int height);
    static void GrabPixelsIntoSurface(RenderSurfaceHandle surface, RenderSurfaceHandle depth, int x, int y, int width,
                                      int height);
    void ClampRectToSize(int& x, int& y, int& width, int& height) const;

    // These are hints to devices that have memory of several kinds.
    void SetSurfaceUseHint(bool isUsed);
    void SetSurfaceAttachmentHints(uint32_t surfaceMask, uint32_t a, uint32_t b, bool c, float d);

protected:
    ~RenderTexture() override;

private:
    friend class RenderBufferManager;
    enum TemporaryState : uint8_t
    {
        kNotTemporary,
        kLentTemporary,
        kFreeTemporary
    };

    bool RefusesChange(const char* what) const;
    template <class T>
    void Change(T& field, T value, const char* what);
    void ChangeFlag(RenderTextureFlags flag, bool value, const char* what);
    void SetFlag(RenderTextureFlags flag, bool value);
    void SizeChanged();
    void UpdateTexelSizeAndMipCount(bool useMipMap);

    struct SurfaceTextureIDs;
    SurfaceTextureIDs ChooseTextureIDs(const SurfaceFormats& formats, bool isDepthOnly);
    bool HasDepthTexture(const SurfaceFormats& formats, bool canBindSamples) const;
    void CreateStencilView(GfxDevice& device);
    void RegisterSurfaces(GfxDevice& device);
    void DestroySurfaces();
    void ActivateBackBufferIfBound();
    template <class Function>
    void ForEachSurface(Function function) const;

    static inline IntrusiveList<RenderTexture> s_RenderTextures; // all that are awake

    RenderTextureDesc m_Desc;
    std::optional<RenderTextureDesc> m_RefusedDesc;
    TextureID m_SecondaryTexID;              // of the depth, beside colours
    TextureID m_StencilTexID = kNoTextureID; // taken on first need
    RenderSurfaceHandle m_ColorSurface = nullptr;
    RenderSurfaceHandle m_ResolvedColorSurface = nullptr;
    RenderSurfaceHandle m_DepthSurface = nullptr;
    RenderSurfaceHandle m_ResolvedDepthSurface = nullptr;
    ListNode<RenderTexture> m_ListNode{this};
    bool m_BindDepthMS = false;
    bool m_UsesSecondaryTexID = false;
    bool m_AllocateColorWithVRDevice = false;
    bool m_AllocateDepthWithVRDevice = false;
    bool m_FlipState;
    TemporaryState m_TemporaryState = kNotTemporary; // see RenderBufferManager
};
