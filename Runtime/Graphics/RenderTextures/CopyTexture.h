#pragma once

#include "Runtime/Math/RectInt.h"

class RenderTexture;
class Texture;

/// A level of one image of a texture: of a cube's face, or of a slice.
struct TextureLevel
{
    Texture* texture;
    int element = 0;
    int mip = 0;
};

// Copies pixels from texture to texture: on the graphics device, and where both have pixels in memory there as well.
// What is refused is logged, and changes nothing. Main thread only.
namespace Graphics
{
// These copy the bytes as they are: the formats may differ in their meaning, but not in size.

bool CopyTexture(Texture* source, Texture* destination);
bool CopyTextureSliceAllMips(Texture* source, int sourceElement, Texture* destination, int destinationElement);
bool CopyTextureSlice(const TextureLevel& source, const TextureLevel& destination);
/// Places are those of a texture with all its levels, also when a mipmap limit leaves some out.
bool CopyTextureRegion(const TextureLevel& source, const RectInt& sourceRect, const TextureLevel& destination,
                       int destinationX, int destinationY);

// These convert to the destination's format, on the device only: what the destination has in memory stays.

bool ConvertTexture(Texture* source, Texture* destination);
bool ConvertTextureSlice(Texture* source, int sourceElement, Texture* destination, int destinationElement);

/// Copies the picture of a texture back into its samples, if it has any: what is drawn next goes on from there.
void DrawIntoSamples(RenderTexture& texture);
} // namespace Graphics
