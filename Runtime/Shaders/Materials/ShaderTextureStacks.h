#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/Vector4f.h"

class ShaderPropertySheet;
struct SerializedProperty;

/// The present bindings of a texture stack.
struct TextureStackBindingParams
{
    TextureID translationTable = kNoTextureID;
    TextureID layerTextures[4] = {};
    Vector4f atlasParams[2] = {};
    int32_t layerCount = 0;
};

/// Textures of a shader that are streamed together, page by page. Shaders read them through properties that are named
/// after the stack.
struct TextureStackInfo
{
    static constexpr uint32_t kMostLayers = 4;

    TextureStackInfo(core::string_ref name, uint32_t layerCount);

    bool IsLayer(FastPropertyName property) const;
    bool IsGenerated(FastPropertyName property) const;
    void BindToSheet(ShaderPropertySheet& sheet, const TextureStackBindingParams& params) const;

    FastPropertyName name;
    uint32_t layerCount;
    FastPropertyName layers[kMostLayers]; ///< the shader's texture properties. None: the layers are made at run time.
    FastPropertyName layerTextures[kMostLayers];
    FastPropertyName spaceParams;
    FastPropertyName atlasParams;
    FastPropertyName translationTable;
};

/// The texture stacks that a shader declares by attributes of its properties: "TextureStack.Ground" makes a property
/// the next layer of the stack "Ground", "TextureStack.Ground(2)" its third; "ProceduralTextureStack.Fog(1)" declares
/// one whose layer no property holds.
class ShaderTextureStacks
{
public:
    void Build(const dynamic_array<SerializedProperty>& properties);

    /// Returns null when the property is no layer.
    const TextureStackInfo* FindStackOfProperty(FastPropertyName property, uint32_t& outLayer) const;
    bool IsLayerProperty(FastPropertyName property) const;
    /// Whether shaders read a stack through this property.
    bool IsGeneratedProperty(FastPropertyName property) const;

    // The stacks by their names.
    const dynamic_array<TextureStackInfo>& GetStacks() const { return m_Stacks; }

private:
    dynamic_array<TextureStackInfo> m_Stacks{kMemShader};
    dynamic_array<TextureStackInfo> m_ProceduralStacks{kMemShader};
};
