#pragma once

#include "Runtime/Camera/Blits/BlitMaterials.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector2f.h"

#include <span>

class RenderTexture;
class Texture;

/// Draws textures into each other.
///
///     Graphics::Blit(source, destination, *material);            // all passes of the material, one after the other
///     Graphics::BlitCopy(source, nullptr);                       // to the screen
///
/// The source is the material's "_MainTex" meanwhile. Without a source the material has what it needs, and without a
/// destination the back buffer is drawn into, which is the target afterwards. Main thread only.
namespace Graphics
{
constexpr int32_t kAllPasses = -1;
constexpr int32_t kAllSlices = -1;

enum BlitFlags : uint32_t
{
    kBlitSetsTarget = 1,    ///< else what is drawn into already is the destination
    kBlitKeepsViewport = 4, ///< else all of the destination is drawn over
};

struct BlitOptions
{
    int32_t pass = kAllPasses;
    uint32_t flags = kBlitSetsTarget;
    int32_t destinationSlice = 0;
    int32_t cubeFace = -1;         ///< -1: none
    Vector2f scale = {1.0F, 1.0F}; ///< of the coordinates at which the source is read
    Vector2f offset = {0.0F, 0.0F};
};

void Blit(const Texture* source, RenderTexture* destination, Material& material, const BlitOptions& options = {});

/// Copies the texture as it is. Without a source, it copies what the present camera has drawn so far.
void BlitCopy(const Texture* source, RenderTexture* destination, int32_t sourceSlice = kAllSlices,
              const BlitOptions& options = {});

/// Returns a copy of what the present camera has drawn so far, for a blit with a material. RenderBufferManager wants it
/// back. Null if the device can't make it.
RenderTexture* BorrowCameraImage();

/// Whether BlitCopy makes the colours fit a display that shows more than others. Null is the back buffer.
bool IsTonemapped(const RenderTexture* destination);

/// The shader reads the source in several places, which lie that many pixels apart: texture coordinate 0 is for the
/// first, up to 3.
void BlitMultiTap(const Texture* source, RenderTexture* destination, Material& material,
                  std::span<const Vector2f> pixelOffsets, int32_t destinationSlice = 0);

/// Copies a part of the source to a part of the destination. Both textures go from (0, 0) to (1, 1).
struct RegionBlit
{
    const Texture* source;
    Rectf sourceRect = {0.0F, 0.0F, 1.0F, 1.0F};
    RenderTexture* destination;
    Rectf destinationRect = {0.0F, 0.0F, 1.0F, 1.0F};
    int32_t destinationSlice = 0;
    bool readsDepth = false; ///< of the source
};
void BlitRegion(const RegionBlit& blit, Material& material);
/// The kind says whether depth is read.
void BlitRegion(RegionBlit blit, BlitMaterialKind kind, int32_t sourceSlice = 0);

/// For callers that draw by themselves: whether the source is upside down, compared to how the destination is to be.
bool NeedsVerticalFlip(const Texture& source, const RenderTexture* destination);
} // namespace Graphics
