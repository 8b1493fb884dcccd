#pragma once

#include "Runtime/GfxDevice/ShaderPropertySheet.h"

class GfxThreadableDevice;
struct BuiltinShaderParams;

/// Where the value of a shader property was found. Without one it is 0, or the identity matrix.
struct PropertyValueRef
{
    enum Source : uint32_t
    {
        kFirstSheet,
        kSecondSheet,
        kBuiltin,
        kNoProperty, ///< asked for by a name that is none
        kNotFound
    };

    const void* data;
    uint32_t count; ///< of elements
    Source source;
};

/// The places in which a draw looks for its properties, in this order; the engine's own parameters are only in the
/// last. Each may be null. What is destroyed counts as none.
///
///     const PropertyValueSources sources = {material, &globalProperties.sheet, &device.GetBuiltinParams()};
///     const PropertyValueRef cutoff = sources.Find(s_Cutoff, kShaderPropFloat);
struct PropertyValueSources
{
    const ShaderPropertySheet* first;  ///< of the object
    const ShaderPropertySheet* second; ///< everybody's
    const BuiltinShaderParams* builtin;
    /// That of the thread, if it looks only when the draw gets there: it may have what others have destroyed since.
    const GfxThreadableDevice* device = nullptr;

    /// For all types but textures. A buffer that is set to none counts as missing, and so does an array with such.
    PropertyValueRef Find(FastPropertyName name, ShaderPropertyType type) const;

    /// One of that dimension, which may be any. Where nobody has one, the shader's own default stands in, or else a
    /// grey texture.
    const TexturePropertyBinding& FindTexture(FastPropertyName name, TextureDimension dimension,
                                              bool isMultiSampled = false) const;

    bool IsDestroyed(TextureID texture) const;
    bool IsDestroyed(GfxBufferID buffer) const;
};

/// Of a material alone: its texture, or the shader's default. Null when there is neither, and where the default doesn't
/// suit. A texture without a default is returned even if it doesn't suit, or is none.
const TexturePropertyBinding* FindMaterialTextureValue(const ShaderPropertySheet& sheet, FastPropertyName name,
                                                       TextureDimension dimension, const BuiltinShaderParams& builtin);
