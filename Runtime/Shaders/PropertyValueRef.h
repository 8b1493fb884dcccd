#pragma once

#include "Runtime/Shaders/ShaderPropertySheet.h"

struct BuiltinShaderParams;

/// Where the value of a shader property was found. Without one it is 0, the identity matrix, or no texture.
struct PropertyValueRef
{
    enum Source : uint32_t
    {
        kFirstSheet,
        kSecondSheet,
        kBuiltin,
        kNotFound = 4
    };

    const void* data;
    uint32_t count; ///< of elements
    Source source;
};

/// The places in which a draw looks for its properties, in this order. All but the last may be null.
struct PropertyValueSources
{
    const ShaderPropertySheet* first;  ///< of the object
    const ShaderPropertySheet* second; ///< everybody's
    const BuiltinShaderParams* builtin;

    /// For all types but textures.
    PropertyValueRef Find(FastPropertyName name, ShaderPropertyType type) const;

    struct Texture
    {
        TextureID texture;
        uint32_t dimension;
    };
    /// One of that dimension, which may be any.
    Texture FindTexture(FastPropertyName name, TextureDimension dimension) const;
};
