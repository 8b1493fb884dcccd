#include "GameData/Material.h"

namespace GameData
{

StoredObject Material(const MaterialDescription& material)
{
    const auto name = [](const std::string& text) { return String("first", text); };
    const auto texture = [](const MaterialTexture& value)
    {
        return Struct("second", "QuarnTexEnv",
                      {Reference("m_Texture", "Texture", value.texture), Vector2("m_Scale", value.scale),
                       Vector2("m_Offset", value.offset)});
    };
    Field properties = Struct(
        "m_SavedProperties", "QuarnPropertySheet",
        {Map("m_TexEnvs", material.textures, name, texture),
         Map("m_Ints", material.ints, name, [](int32_t value) { return Int("second", value); }),
         Map("m_Floats", material.floats, name, [](float value) { return Float("second", value); }),
         Map("m_Colors", material.colors, name, [](std::array<float, 4> value) { return Color("second", value); })});
    Field tags = Map("stringTagMap", std::map<std::string, std::string>(), name,
                     [](const std::string& value) { return String("second", value); });
    Field stack = Struct("data", "BuildTextureStackReference", {String("groupName", ""), String("itemName", "")});
    return {.classID = 21,
            .className = "Material",
            .fields = {String("m_Name", material.name, 0x80001), Reference("m_Shader", "Shader", material.shader),
                       Strings("m_ValidKeywords", material.keywords), Strings("m_InvalidKeywords", {}),
                       UInt("m_LightmapFlags", 4), Bool("m_EnableInstancingVariants", material.isInstanced),
                       Bool("m_DoubleSidedGI", false).Align(), Int("m_CustomRenderQueue", material.renderQueue),
                       std::move(tags), Strings("disabledShaderPasses", {}), std::move(properties).Version(3),
                       Sequence("m_BuildTextureStacks", "vector", std::move(stack), {})},
            .version = 8};
}

} // namespace GameData
