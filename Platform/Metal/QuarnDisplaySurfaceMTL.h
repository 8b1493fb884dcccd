#pragma once

#include "Host/Gpu/Layer.h"
#include "Platform/Metal/Draws/MetalBlitter.h"
#include "Platform/Metal/RenderSurfaceMetal.h"

#include <atomic>
#include <mutex>

struct MetalSurfaceHelper;

/// The settings of a window's surface.
struct MetalSurfaceParams
{
    uint32_t sampleCount = 1;
    Host::Size drawableSize{}; ///< the window's, in pixels
    Host::Size size{};         ///< of the image; empty: the window's
    bool isSRGB = false;
    bool isWideColor = false;
    bool isHDR = false;
    bool hasTenBits = false; ///< HDR has 10 bits a channel, not 16
    bool isFramebufferOnly = true;
    bool hasMemorylessDepth = false;
    bool hasDepth = true;
    bool keepsAspect = false; ///< an image of another size leaves black borders

    bool operator==(const MetalSurfaceParams&) const = default;
};

/// The textures into which a window's image is drawn, and its way to the screen.
///
/// The image is drawn into one of two textures of the window's size, the proxies. When it is done they change places,
/// and whenever the screen shows a new picture the finished one is copied there, so that drawing never waits for the
/// screen. Without s_DisplayLinkBlit it is drawn into what the layer gives for the frame.
///
/// An image of another size has a texture of its own, and so has one with several samples a pixel.
class QuarnDisplaySurfaceMTL
{
public:
    explicit QuarnDisplaySurfaceMTL(MetalSurfaceHelper& helper);
    QuarnDisplaySurfaceMTL(const QuarnDisplaySurfaceMTL&) = delete;
    ~QuarnDisplaySurfaceMTL();

    // For the thread that has the device

    /// Remakes what has to change. Returns false when nothing has to, or when the window has no size yet.
    bool RecreateSurface(const MetalSurfaceParams& params);
    void SetDrawableSize(Host::Size size);

    RenderSurfaceMetal* GetColorSurface() const { return m_Color; }
    RenderSurfaceMetal* GetDepthSurface() const { return m_Depth; }

    /// Call it before each frame.
    void PrepareBackbuffer();
    /// Call it when the image is drawn. It comes to the screen with the frame's commands, unless the next refresh takes
    /// it.
    void Present();
    /// Call it when the frame's commands are committed.
    void SwapDrawableProxies();

    /// The window's own texture for this frame, for surfaces that are drawn into it. May be null.
    Gpu::Texture* AcquireDrawableTexture();
    void SetDisplaySyncEnabled(bool isEnabled);

    // The screen's refreshes

    enum class RefreshResult
    {
        NothingNew,
        HasFrame,
        StartsUp ///< the first frames take another way
    };
    bool IsDisplaySyncEnabled() const { return m_IsSynced; }
    RefreshResult PresentProxy();

private:
    struct Proxy
    {
        Gpu::Ref<Gpu::Texture> texture;
        RenderSurfaceMetal* surface = nullptr;
    };

    Gpu::PixelFormat GetBackbufferFormat() const;
    void ConfigureLayer();
    void CreateColorTargets();
    void CreateDepthTexture();
    void RebuildRenderSurfaces();
    void UpdateHDROutput();
    Gpu::Ref<Gpu::Texture> CreateTarget(Gpu::PixelFormat format, uint32_t sampleCount, const char* label) const;
    bool HasImageOfOtherSize() const; ///< than the window's
    MetalSurfaceDescription GetDrawableDescription() const;
    MetalSurfaceDescription GetImageDescription() const;
    void UpdateColor(RenderSurfaceMetal*& surface, Gpu::Texture* texture, Gpu::Texture* resolveTexture,
                     const MetalSurfaceDescription& description, bool isLinked);
    void UpdateImageSurface();
    void PresentOffscreenTarget();
    Gpu::Ref<Gpu::Drawable> BlitToNextDrawable(Gpu::Texture* source, Gpu::CommandBuffer* commands);

    MetalSurfaceHelper& m_Helper;
    MetalSurfaceParams m_Params;
    uint32_t m_Width = 0; // of the image
    uint32_t m_Height = 0;

    // For the engine
    RenderSurfaceMetal* m_Color = nullptr;
    RenderSurfaceMetal* m_Depth = nullptr;
    RenderSurfaceMetal* m_DisplayColor = nullptr; // in the window's size
    RenderSurfaceMetal* m_DisplayDepth = nullptr;

    Gpu::Ref<Gpu::Texture> m_OffscreenTarget;    // for an image of another size than the window's
    Gpu::Ref<Gpu::Texture> m_MultisampledTarget; // with several samples a pixel
    Gpu::Ref<Gpu::Texture> m_DepthTexture;
    Gpu::Ref<Gpu::Drawable> m_Drawable; // of this frame

    std::recursive_mutex m_Mutex; // guards the layer and what follows
    Proxy m_Drawn;                // the frame being drawn
    Proxy m_Finished;
    MetalBlitter m_Blitter;
    uint32_t m_SwappedFrames = 0; // since the layer was configured
    bool m_IsFrameReady = false;  // the finished frame has not been shown yet
    bool m_IsPresented = false;
    std::atomic<bool> m_IsSynced{true}; // only shown as often as the quality settings say
};
