#pragma once

#include <cstdint>

// Where the solver writes what it has found: textures of the game's, in its own memory.

namespace Enlighten
{
enum OutputFormat : uint32_t
{
    kOutputRGB9E5 = 5, ///< linear light
    kOutputRGBM = 6    ///< linear light: red, green and blue times alpha times 5
};

enum TexelFormat : uint32_t
{
    kTexelRGBA8 = 3,
    kTexelRGB9E5 = 11
};

class IGpuTextureUpdater
{
public:
    virtual void Release() = 0;
    /// The system's first texel. Null while there is no texture: then nobody sees what the solver finds.
    virtual void* GetData() = 0;
    /// The distance from one row to the next, in bytes.
    virtual uint32_t GetRowPitch() const = 0;
    virtual bool HasFormat(uint32_t texelFormat) const = 0;

protected:
    virtual ~IGpuTextureUpdater() = default;
};

class IGpuTexture
{
public:
    virtual void Release() = 0;
    virtual IGpuTextureUpdater* GetUpdater() = 0;

protected:
    virtual ~IGpuTexture() = default;
};
} // namespace Enlighten
