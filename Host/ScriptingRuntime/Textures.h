#pragma once

#include "Host/ScriptingRuntime/QuarnEngine.h"

namespace QuarnEngine
{

/// What is painted on surfaces: pictures, or whatever shaders read place by place.
struct Texture : Object
{
    Texture() {}
};

struct Texture2D : Texture
{
    Texture2D() {}
};

/// The six sides of what surrounds a place.
struct Cubemap : Texture
{
    Cubemap() {}
};

/// How pixels lie in memory. The numbers are the engine's own.
enum class GraphicsFormat : int32_t
{
    kNone = 0,
    kRGBA8_SRGB = 4,
    kRGBA8_UNorm = 8,
    kRGBA16_SFloat = 48,
    kRGBA32_SFloat = 52,
};

struct GraphicsFormatUtility
{
    static GraphicsFormat GetFormat(Texture* texture) { return Ask<"GetFormat", GraphicsFormat>(texture); }
    /// For people.
    static std::string GetFormatString(GraphicsFormat format) { return Ask<"GetFormatString", std::string>(format); }
    static bool IsSRGBFormat(GraphicsFormat format) { return Ask<"IsSRGBFormat", bool>(format); }
    static bool IsCompressedFormat(GraphicsFormat format) { return Ask<"IsCompressedFormat", bool>(format); }
    static bool HasAlphaChannel(GraphicsFormat format) { return Ask<"HasAlphaChannel", bool>(format); }
};

} // namespace QuarnEngine
