#pragma once

#include "Host/Geometry.h"
#include "Host/Gpu/Device.h"

namespace Host
{
class Window;
}

namespace Host::Gpu
{
/// A picture on its way to the screen. The layer has a few, and gives them out again once nobody holds them.
class Drawable : public Object
{
public:
    virtual Texture* GetTexture() = 0;
    /// Shows it now. See also CommandBuffer::PresentDrawable.
    virtual void Present() = 0;
};

/// How the layer's numbers become colours.
enum class LayerColorSpace : uint8_t
{
    SRGB,
    ExtendedSRGB,
    ExtendedLinearSRGB,
    ITUR_2020_PQ_EOTF,
    ITUR_2100_PQ,
    ExtendedLinearITUR_2020
};

/// What the system shows of a view.
///
///     layer.device = device;
///     layer.pixelFormat = PixelFormat::BGRA8Unorm;
///     layer.drawableSize = {1280, 720};
///     Ref<Drawable> drawable = layer.NextDrawable();
///     ...                                            // draw into its texture
///     commands->PresentDrawable(drawable);
///
/// Its owner sees to it that nobody asks for a drawable while the fields change.
class Layer
{
public:
    Ref<Device> device;
    PixelFormat pixelFormat = PixelFormat::BGRA8Unorm;
    Host::Size drawableSize{};       ///< in pixels
    double contentsScale = 1;        ///< pixels a point
    bool isMagnifiedSmoothly = true; ///< when the drawables are smaller than the view
    bool isFramebufferOnly = true;   ///< the drawables are only drawn into
    bool isDisplaySyncEnabled = true;
    LayerColorSpace colorSpace = LayerColorSpace::SRGB;
    bool wantsExtendedDynamicRangeContent = false; ///< colours beyond white

    /// What the display should know of the brightest colours: both as HDR10 stores them. Empty: nothing.
    std::vector<uint8_t> displayInfo;
    std::vector<uint8_t> contentInfo;

    Layer();
    ~Layer();

    /// Where drawables are shown. Without a window nobody sees them.
    void SetWindow(Window* window);

    /// Waits while all drawables are in use, but no longer than a second: null then, and while the layer has no device
    /// or no size.
    Ref<Drawable> NextDrawable();

    /// The picture that was shown last, or null.
    Ref<Texture> GetShownTexture() const;

private:
    struct Drawables;
    std::shared_ptr<Drawables> m_Drawables;
};
} // namespace Host::Gpu
