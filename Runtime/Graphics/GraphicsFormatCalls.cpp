/*
 * Answers the questions of scripts about graphics and texture formats by binding the engine's own
 * format functions to a managed utility class. Functions whose name equals the managed one go
 * through BIND_QUERY; the others are bound with the name written out. Small wrappers step in where
 * the colour space of the project matters, an overload has to be chosen or a result needs another
 * type. The object s_Calls hands over the function that runs the four groups.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/RenderTextureFormat.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

// Questions of scripts about formats. Scripts may pass any number.

#define FORMATS "QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::"
// The function's name is also the managed name: BIND_QUERY(GetBlockSize) binds
// GraphicsFormatUtility::GetBlockSize. Renaming the C++ function would therefore bind another
// name, and an overloaded function cannot be used, since its address would be ambiguous.
#define BIND_QUERY(function) BindInternalCall<&function>(FORMATS #function)

namespace
{
/// In a project of gamma colour space nothing has the sRGB curve.
bool HasSRGBCurve(bool isSRGB)
{
    // The colour space is read on every call and not once at binding, so the answer follows the
    // project's active setting.
    return isSRGB && GetActiveColorSpace() == kLinearColorSpace;
}

TextureFormat GetTextureFormatForScripts(GraphicsFormat format)
{
    // Scripts have no name for the texture format with three floats.
    return format == kFormatRGB32_SFloat ? kTextureFormatNone : GetTextureFormatFromDesc(format);
}

void BindConversions()
{
    BIND_QUERY(GetSRGBFormat);
    BIND_QUERY(GetLinearFormat);
    BIND_QUERY(GetRenderTextureFormat);
    BIND_QUERY(GetFormatString);
    BindInternalCall(FORMATS "GetFormat", [](const Texture& texture) { return texture.GetGraphicsFormat(); });
    // The lambda picks the overload for graphics formats by its parameter type. The one for
    // texture formats is bound separately, under a longer name.
    BindInternalCall(FORMATS "ConvertToAlphaFormat",
                     [](GraphicsFormat format) { return ConvertToAlphaFormat(format); });
    // In a gamma project a script that passes true gets the same format as one that passes false.
    BindInternalCall(FORMATS "GetGraphicsFormat_Native_TextureFormat",
                     [](TextureFormat format, bool isSRGB) { return GetGraphicsFormat(format, HasSRGBCurve(isSRGB)); });
    BindInternalCall(FORMATS "GetGraphicsFormat_Native_RenderTextureFormat", [](RenderTextureFormat format, bool isSRGB)
                     { return GetGraphicsFormatForRenderTextureFormat(format, HasSRGBCurve(isSRGB)); });
    // Bound through the wrapper, so that scripts get kTextureFormatNone for the format they have
    // no name for.
    BindInternalCall<&GetTextureFormatForScripts>(FORMATS "GetTextureFormat_Native_GraphicsFormat");
    BindInternalCall<&GetDepthFormatForBits>(FORMATS "GetDepthStencilFormatFromBitsLegacy_Native");
}

void BindProperties()
{
    BIND_QUERY(GetColorComponentCount);
    BIND_QUERY(GetAlphaComponentCount);
    BIND_QUERY(GetComponentCount);
    BIND_QUERY(GetBlockSize);
    BIND_QUERY(GetBlockWidth);
    BIND_QUERY(GetBlockHeight);
    BIND_QUERY(GetSwizzleR);
    BIND_QUERY(GetSwizzleG);
    BIND_QUERY(GetSwizzleB);
    BIND_QUERY(GetSwizzleA);
    BIND_QUERY(IsSwizzleFormat);
    BIND_QUERY(IsPackedFormat);
    BIND_QUERY(Is16BitPackedFormat);
    BIND_QUERY(IsSRGBFormat);
    BIND_QUERY(IsNormFormat);
    BIND_QUERY(IsUnsignedFormat);
    BIND_QUERY(IsSignedFormat);
    BIND_QUERY(IsIntegerFormat);
    BIND_QUERY(IsIEEE754Format);
    BIND_QUERY(IsUNormFormat);
    BIND_QUERY(IsSNormFormat);
    BIND_QUERY(IsUIntFormat);
    BIND_QUERY(IsSIntFormat);
    BIND_QUERY(IsFloatFormat);
    BIND_QUERY(IsHalfFormat);
    BIND_QUERY(IsHDRFormat);
    BIND_QUERY(IsDepthFormat);
    BIND_QUERY(IsStencilFormat);
    BIND_QUERY(IsDepthStencilFormat);
    BIND_QUERY(GetDepthBits);
    BIND_QUERY(HasAlphaChannel);
    BIND_QUERY(IsAlphaOnlyFormat);
    BIND_QUERY(IsAlphaTestFormat);
    BIND_QUERY(IsXRFormat);
}

void BindCompression()
{
    BIND_QUERY(IsCompressedFormat);
    BIND_QUERY(IsDXTCFormat);
    BIND_QUERY(IsRGTCFormat);
    BIND_QUERY(IsBPTCFormat);
    BIND_QUERY(IsBCFormat);
    BIND_QUERY(IsPVRTCFormat);
    BIND_QUERY(IsETCFormat);
    BIND_QUERY(IsEACFormat);
    BIND_QUERY(IsASTCFormat);
    BIND_QUERY(CanDecompressFormat);
    // The size is returned in 64 bits because 32 do not suffice for large textures: 16384 x 16384
    // texels of 16 bytes are 4294967296 bytes in the top level alone, one more than a uint32_t can
    // hold.
    BindInternalCall(FORMATS "ComputeMipChainSize_Native_2D",
                     [](int32_t width, int32_t height, GraphicsFormat format, int32_t mipCount)
                     { return int64_t(ComputeMipChainSize2D(width, height, format, mipCount)); });
    BindInternalCall(FORMATS "ComputeMipChainSize_Native_3D",
                     [](int32_t width, int32_t height, int32_t depth, GraphicsFormat format, int32_t mipCount)
                     { return int64_t(ComputeMipChainSize(width, height, depth, format, mipCount)); });
}

void BindTextureFormats()
{
    // These C++ functions carry TextureFormat in their names while the managed names differ, so
    // the names have to be written out.
    BindInternalCall<&GetTextureFormatString>(FORMATS "GetFormatString_Native_TextureFormat");
    BindInternalCall<&IsCompressedTextureFormat>(FORMATS "IsCompressedFormat_Native_TextureFormat");
    BindInternalCall<&IsCrunchedTextureFormat>(FORMATS "IsCrunchFormat");
    BindInternalCall<&HasAlphaTextureFormat>(FORMATS "HasAlphaChannel_Native_TextureFormat");
    BindInternalCall<&IsAlphaOnlyTextureFormat>(FORMATS "IsAlphaOnlyFormat_Native_TextureFormat");
    BindInternalCall<&IsHDRTextureFormat>(FORMATS "IsHDRFormat_Native_TextureFormat");
    BindInternalCall(FORMATS "ConvertToAlphaFormat_Native_TextureFormat",
                     [](TextureFormat format) { return ConvertToAlphaFormat(format); });
}

// Kept for the effect of its construction alone: without it the four groups would never be bound.
const CoreInternalCalls s_Calls(
    []
    {
        BindConversions();
        BindProperties();
        BindCompression();
        BindTextureFormats();
    });
} // namespace
