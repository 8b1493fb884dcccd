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

struct CubemapArray : Texture
{
    CubemapArray() {}
};

/// How pixels lie in memory. The numbers are the engine's own; these are the names that games need most.
enum class GraphicsFormat : int32_t
{
    kNone = 0,
    kRGBA8_SRGB = 4,
    kRGBA8_UNorm = 8,
    kRGBA16_SFloat = 48,
    kRGBA32_SFloat = 52,
};

/// What there is to know of a format. The engine answers further questions by the same rule: see CallEngine.
struct GraphicsFormatUtility
{
    static GraphicsFormat GetFormat(Texture* texture)
    {
        return CallEngine<"QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::GetFormat", GraphicsFormat>(
            texture);
    }
    /// For people.
    static std::string GetFormatString(GraphicsFormat format)
    {
        return CallEngine<"QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::GetFormatString", std::string>(
            format);
    }
    static bool HasAlphaChannel(GraphicsFormat format)
    {
        return CallEngine<"QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::HasAlphaChannel", bool>(format);
    }
};

} // namespace QuarnEngine
