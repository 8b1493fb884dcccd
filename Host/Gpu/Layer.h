#pragma once

#include "Host/Geometry.h"
#include "Host/Gpu/Device.h"
#include "Host/Gpu/Drawable.h"
#include "Host/PictureSurface.h"

namespace Host::Gpu
{
struct LayerDrawables;

/// The ways in which the layer's numbers become colours.
enum class LayerColorSpace : uint8_t
{
    SRGB,
    ExtendedSRGB,
    ExtendedLinearSRGB,
    ITUR_2020_PQ_EOTF,
    ITUR_2100_PQ,
    ExtendedLinearITUR_2020
};

/// What the system shows in a view.
///
///     layer.device = device;
///     layer.pixelFormat = PixelFormat::BGRA8Unorm;
///     layer.drawableSize = {1280, 720};
///     Ref<Drawable> drawable = layer.NextDrawable();
///     ...                                            // draw into its texture
///     commands->PresentDrawable(drawable);
///
/// Its owner ensures that nobody asks for a drawable while the fields change.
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

    /// These tell the display about the brightest colours, in the form of HDR10. Empty ones tell nothing.
    std::vector<uint8_t> displayInfo;
    std::vector<uint8_t> contentInfo;

    Layer();
    ~Layer();

    /// Drawables are shown on this surface. With null, nobody sees them.
    void SetSurface(std::shared_ptr<PictureSurface> surface);

    /// The next drawable to draw into. Waits while all are in use, but no longer than a second, and returns null then,
    /// and while the layer has no device or no size. In a window, and with display sync, there is one for each refresh
    /// of the screen.
    Ref<Drawable> NextDrawable();

    /// The picture that was shown last, in the colours that the screen got. Any thread may ask.
    Picture GetShownPicture() const;

private:
    const std::shared_ptr<LayerDrawables> m_Drawables;
};
} // namespace Host::Gpu
