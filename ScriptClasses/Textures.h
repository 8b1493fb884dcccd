#pragma once

#include "Host/ScriptingRuntime/Exception.h"
#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

/// How pixels lie in memory. The numbers are the engine's own; these are the names that games need most.
enum class GraphicsFormat : int32_t
{
    kNone = 0,
    kRGBA8_SRGB = 4,
    kRGBA8_UNorm = 8,
    kRGBA16_SFloat = 48,
    kRGBA32_SFloat = 52,
    kD24_UNorm_S8_UInt = 92, ///< depth and stencil
};

/// What is painted on surfaces: pictures, or whatever shaders read place by place.
struct Texture : Object
{
    Texture() {}

    int32_t GetWidth() { return CallEngine<"QuarnEngine.Texture::GetDataWidth", int32_t>(this); }
    int32_t GetHeight() { return CallEngine<"QuarnEngine.Texture::GetDataHeight", int32_t>(this); }
    int32_t GetMipmapCount() { return CallEngine<"QuarnEngine.Texture::get_mipmapCount", int32_t>(this); }
    bool IsReadable() { return CallEngine<"QuarnEngine.Texture::get_isReadable", bool>(this); }

    enum WrapMode : int32_t
    {
        kRepeat,
        kClamp,
        kMirror,
        kMirrorOnce
    };
    void SetWrapMode(WrapMode mode) { CallEngine<"QuarnEngine.Texture::set_wrapMode">(this, mode); }
    enum FilterMode : int32_t
    {
        kPoint,
        kBilinear,
        kTrilinear
    };
    void SetFilterMode(FilterMode mode) { CallEngine<"QuarnEngine.Texture::set_filterMode">(this, mode); }

    /// Returns the size of all textures in bytes, with the levels that they have now.
    static uint64_t GetCurrentTextureMemory()
    {
        return CallEngine<"QuarnEngine.Texture::get_currentTextureMemory", uint64_t>();
    }
};

/// A picture. Its lowest row comes first:
///
///     auto* board = New<Texture2D>(8, 8);
///     board->SetPixels32(squares);               // an Array<Color32> with 64 colours
///     board->Apply();                            // from now on it is seen
struct Texture2D : Texture
{
    Texture2D() {}
    Texture2D(int32_t width, int32_t height, GraphicsFormat format = GraphicsFormat::kRGBA8_SRGB, bool hasMipMap = true)
    {
        constexpr int32_t kAllMips = -1;
        constexpr void* kNoNativeTexture = nullptr;
        const int32_t colorSpace = format == GraphicsFormat::kRGBA8_SRGB;
        if (!CallEngine<"QuarnEngine.Texture2D::Internal_CreateImpl", bool>(this, width, height, kAllMips, format,
                                                                            colorSpace, int32_t(hasMipMap),
                                                                            kNoNativeTexture, std::string_view()))
            Throw<System::ArgumentException>("There is no texture of this size and format.");
    }

    void SetPixels32(Array<Color32>* colors, int32_t mip = 0)
    {
        CallEngine<"QuarnEngine.Texture2D::SetAllPixels32">(this, colors, mip);
    }
    Array<Color32>* GetPixels32(int32_t mip = 0)
    {
        return CallEngine<"QuarnEngine.Texture2D::GetPixels32", Array<Color32>*>(this, mip);
    }
    void SetPixel(int32_t x, int32_t y, const Color& color)
    {
        constexpr int32_t kImage = 0, kMip = 0;
        CallEngine<"QuarnEngine.Texture2D::SetPixelImpl_Injected">(this, kImage, kMip, x, y, color);
    }
    Color GetPixel(int32_t x, int32_t y)
    {
        constexpr int32_t kImage = 0, kMip = 0;
        return CallEngine<"QuarnEngine.Texture2D::GetPixelImpl_Injected", Color>(this, kImage, kMip, x, y);
    }
    /// Copies from what is drawn into, which is RenderTexture::SetActive's or the screen, to a place in this picture.
    void ReadPixels(const Rect& source, int32_t x = 0, int32_t y = 0)
    {
        constexpr bool kUpdateMipMaps = true;
        CallEngine<"QuarnEngine.Texture2D::ReadPixelsImpl_Injected">(this, source, x, y, kUpdateMipMaps);
    }
    /// Sends the pixels to the graphics device, and computes the smaller levels. After the last change, scripts may
    /// give up the pixels.
    void Apply(bool makeNoLongerReadable = false)
    {
        constexpr bool kUpdateMipMaps = true;
        CallEngine<"QuarnEngine.Texture2D::ApplyImpl">(this, kUpdateMipMaps, makeNoLongerReadable);
    }

    /// Sets the level that the texture has in any case, with all smaller ones, whatever cameras see. This is for
    /// textures that load their large levels when they are needed.
    void SetRequestedMipmapLevel(int32_t level)
    {
        CallEngine<"QuarnEngine.Texture2D::set_requestedMipmapLevel">(this, level);
    }
    int32_t GetLoadedMipmapLevel() { return CallEngine<"QuarnEngine.Texture2D::get_loadedMipmapLevel", int32_t>(this); }
};

struct Camera;

/// Says how well textures are to be seen from its game object, and has a camera's textures ready before it is switched
/// on.
struct StreamingController : Behaviour
{
    StreamingController() {}

    void SetMipmapBias(float bias)
    {
        CallEngine<"QuarnEngine.StreamingController::set_streamingMipmapBias">(this, bias);
    }
    /// Gets the camera's textures ready. With 0 seconds, this goes on until the camera is on.
    void SetPreloading(float seconds = 0, bool activateCamera = false, Camera* cameraToDisable = nullptr)
    {
        CallEngine<"QuarnEngine.StreamingController::SetPreloading">(this, seconds, activateCamera, cameraToDisable);
    }
    void CancelPreloading() { CallEngine<"QuarnEngine.StreamingController::CancelPreloading">(this); }
    bool IsPreloading() { return CallEngine<"QuarnEngine.StreamingController::IsPreloading", bool>(this); }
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

/// Pictures of one size, one behind the other: shaders see them as a volume.
struct Texture3D : Texture
{
    Texture3D() {}
};

/// Several pictures of one size and format, each with smaller levels of its own.
struct Texture2DArray : Texture
{
    Texture2DArray() {}
};

/// Answers questions about a format. The engine answers further ones by the same rule: see CallEngine.
struct GraphicsFormatUtility
{
    static GraphicsFormat GetFormat(Texture* texture)
    {
        return CallEngine<"QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::GetFormat", GraphicsFormat>(
            texture);
    }
    /// Returns the name of a format as people read it.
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
