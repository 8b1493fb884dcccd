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
        kNoProperty, ///< the name was none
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
    const ShaderPropertySheet* first;  ///< the sheet of the object or its material
    const ShaderPropertySheet* second; ///< the global properties
    const BuiltinShaderParams* builtin;
    /// The thread's device, if the value is looked up only at the draw: it may still have what others have destroyed.
    const GfxThreadableDevice* device = nullptr;

    /// Finds values of all types but textures. A buffer that is set to none counts as missing, and so does an array
    /// that has one.
    PropertyValueRef Find(FastPropertyName name, ShaderPropertyType type) const;

    /// Finds a texture of that dimension, which may be any. If nobody has one, the shader's own default stands in, or
    /// else a grey texture.
    const TexturePropertyBinding& FindTexture(FastPropertyName name, TextureDimension dimension,
                                              bool isMultiSampled = false) const;

    bool IsDestroyed(TextureID texture) const;
    bool IsDestroyed(GfxBufferID buffer) const;
};

/// Only looks at a material: gives its texture, or the shader's default. Null when there is neither, and when the
/// default doesn't suit. A texture without a default is returned even if it doesn't suit, or is none.
const TexturePropertyBinding* FindMaterialTextureValue(const ShaderPropertySheet& sheet, FastPropertyName name,
                                                       TextureDimension dimension, const BuiltinShaderParams& builtin);
