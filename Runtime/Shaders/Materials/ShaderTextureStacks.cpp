/*
 * Works out from attributes on a shader's texture properties which stacks it declares, and derives
 * the names of the properties that the stacks are read through. Build gathers the layers by stack
 * name first, as they may be spread over many properties, and then fills both lists anew for the
 * lookups to search. Stacks come out sorted by name because they pass through a std::map;
 * materials match their own stacks to that order by index, so it must stay stable.
 */
#include "Runtime/Shaders/Materials/ShaderTextureStacks.h"

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"

#include <algorithm>
#include <map>
#include <span>

namespace
{
constexpr core::string_ref kStackAttribute = "TextureStack.";
constexpr core::string_ref kProceduralStackAttribute = "ProceduralTextureStack.";
// Lies below every digit, so the check for a count of at least 1 rejects it too.
constexpr int32_t kNoDigit = -1;

FastPropertyName MakeName(core::string_ref stack, const char* suffix)
{
    return FastPropertyName((core::string(stack, kMemTempAlloc) + suffix).c_str());
}

/// Takes "(2)" off the end.
int32_t TakeDigit(core::string_ref& text)
{
    const size_t size = text.size();
    // At least four characters are asked for, so that a name remains in front: "(2)" alone is left
    // as it is. "Ground(2)" gives 2 and leaves "Ground". "Ground(12)" has no bracket three from
    // the end, so it stays whole and counts as having no digit.
    if (size < 4 || text[size - 3] != '(' || text[size - 1] != ')' || text[size - 2] < '0' || text[size - 2] > '9')
        return kNoDigit;
    const int32_t digit = text[size - 2] - '0';
    text = text.substr(0, size - 3);
    return digit;
}
} // namespace

// All names are derived from the stack's: "Ground" gives Ground_c0 to Ground_c3,
// Ground_spaceparams, Ground_atlasparams and Ground_transtab. The four layer names are made even
// for fewer layers, so readers must stop at layerCount, which is capped here to the size of the
// arrays.
TextureStackInfo::TextureStackInfo(core::string_ref inName, uint32_t inLayerCount)
    : name(MakeName(inName, ""))
    , layerCount(std::min(inLayerCount, kMostLayers))
    , layerTextures{MakeName(inName, "_c0"), MakeName(inName, "_c1"), MakeName(inName, "_c2"), MakeName(inName, "_c3")}
    , spaceParams(MakeName(inName, "_spaceparams"))
    , atlasParams(MakeName(inName, "_atlasparams"))
    , translationTable(MakeName(inName, "_transtab"))
{
}

bool TextureStackInfo::IsLayer(FastPropertyName property) const
{
    // Places from layerCount on are left out, as no property was assigned to them.
    return contains(std::span(layers, layerCount), property);
}

bool TextureStackInfo::IsGenerated(FastPropertyName property) const
{
    return contains(std::span(layerTextures, layerCount), property) || property == spaceParams ||
           property == atlasParams || property == translationTable;
}

void TextureStackInfo::BindToSheet(ShaderPropertySheet& sheet, const TextureStackBindingParams& params) const
{
    // layerCount is at most kMostLayers, which is also the length of params.layerTextures, so the
    // index fits both arrays.
    for (uint32_t i = 0; i < layerCount; ++i)
        sheet.SetTextureBinding(layerTextures[i], params.layerTextures[i], kTexDim2DArray);
    sheet.SetTextureBinding(translationTable, params.translationTable, kTexDim2D);
    sheet.SetArray(atlasParams, kShaderPropVector, params.atlasParams, 2);
}

void ShaderTextureStacks::Build(const dynamic_array<SerializedProperty>& properties)
{
    using Layers = dynamic_array<FastPropertyName>;
    std::map<core::string, Layers> stacks;
    std::map<core::string, int32_t> proceduralStacks;
    for (const SerializedProperty& property : properties)
    {
        if (property.m_Type != kPropertyTexture)
            continue;
        for (const core::string& attribute : property.m_Attributes)
        {
            if (attribute.starts_with(kStackAttribute))
            {
                core::string_ref name = core::string_ref(attribute).substr(kStackAttribute.size());
                const int32_t place = TakeDigit(name);
                // Digits are places counted from 0, so (3) is the last that fits and (4) is
                // ignored, as is an attribute without a stack name.
                if (name.empty() || place >= int32_t(TextureStackInfo::kMostLayers))
                    continue;
                Layers& layers = stacks[core::string(name)];
                // Without a digit the property goes behind the highest place so far: after one
                // with (2) it gets place 3, even if 0 and 1 are still empty.
                const size_t layer = place == kNoDigit ? layers.size() : size_t(place);
                if (layers.size() <= layer)
                    layers.resize(layer + 1);
                // When two properties claim one place, the later one in the shader gets it.
                layers[layer] = FastPropertyName(property.m_Name.c_str());
            }
            else if (attribute.starts_with(kProceduralStackAttribute))
            {
                core::string_ref name = core::string_ref(attribute).substr(kProceduralStackAttribute.size());
                const int32_t count = TakeDigit(name);
                // Here the digit is a count, not a place, and it must be there. It is taken off
                // just when a name stands before it, so the name can't be empty either.
                if (count < 1 || count > int32_t(TextureStackInfo::kMostLayers))
                    continue;
                int32_t& known = proceduralStacks[core::string(name)];
                // A new entry starts at 0, and the largest count wins: (1) and (3) for one name
                // make 3 layers.
                known = std::max(known, count);
            }
        }
    }

    m_Stacks.clear();
    for (const auto& [name, layers] : stacks)
    {
        TextureStackInfo& stack = m_Stacks.emplace_back(name, uint32_t(layers.size()));
        // Five properties without digits make five layers above, but the constructor caps the
        // count at four. Copying layers.size() names instead would run past the array.
        std::copy_n(layers.begin(), stack.layerCount, stack.layers);
    }
    m_ProceduralStacks.clear();
    for (const auto& [name, layerCount] : proceduralStacks)
        m_ProceduralStacks.emplace_back(name, uint32_t(layerCount));
}

const TextureStackInfo* ShaderTextureStacks::FindStackOfProperty(FastPropertyName property, uint32_t& outLayer) const
{
    // The caller's variable is the loop counter, so it already holds the layer on return. A
    // property in two stacks is found in the one whose name sorts first.
    for (const TextureStackInfo& stack : m_Stacks)
        for (outLayer = 0; outLayer < stack.layerCount; ++outLayer)
            if (stack.layers[outLayer] == property)
                return &stack;
    outLayer = 0;
    return nullptr;
}

bool ShaderTextureStacks::IsLayerProperty(FastPropertyName property) const
{
    return std::any_of(m_Stacks.begin(), m_Stacks.end(),
                       [property](const TextureStackInfo& stack) { return stack.IsLayer(property); });
}

bool ShaderTextureStacks::IsGeneratedProperty(FastPropertyName property) const
{
    // Procedural stacks are searched here but not in IsLayerProperty: they have generated names
    // too, but no properties as layers.
    const auto has = [property](const TextureStackInfo& stack) { return stack.IsGenerated(property); };
    return std::any_of(m_Stacks.begin(), m_Stacks.end(), has) ||
           std::any_of(m_ProceduralStacks.begin(), m_ProceduralStacks.end(), has);
}
