#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Float4.h"

class ParticleBuffer;
class ShapeModule;
class Texture2D;

/// A picture on the shape: it colours new particles, or takes them away.
class ShapeTexture
{
public:
    /// Reads the texture, if it is another one than before or has changed. Main thread.
    void Update(Texture2D* texture);

    bool IsEmpty() const { return m_Texels.empty(); }
    /// Changes the colours of four particles. The texture's coordinates go from 0 to 1.
    void Apply(const ShapeModule& module, ParticleBuffer& particles, size_t first, Float4 u, Float4 v) const;

private:
    ColorRGBA32 Sample(float u, float v, bool isBilinear) const;

    int32_t m_TextureID = 0;
    uint32_t m_UpdateCount = 0; // of the texture
    int32_t m_Width = 0;
    int32_t m_Height = 0;
    dynamic_array<ColorRGBA32> m_Texels{kMemParticles};
};
