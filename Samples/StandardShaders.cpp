/*
 * Reads shaders from their files into the game's data. Four references are kept for scenes, others
 * are entered in the graphics settings, and the rest are only added.
 */
#include "Samples/StandardShaders.h"

#include "GameData/Material.h"
#include "GameData/ShaderSource.h"

using namespace GameData;

StandardShaders::StandardShaders(DataFolder& data)
{
    const auto add = [&](const std::string& name, const std::string& folder = SHADER_FOLDER)
    { return data.AddShader(ReadShaderFile(folder + "/" + name + ".shader")); };
    // Nobody here refers to these, so the references that add returns are dropped.
    for (const char* const shader :
         {"BlitCopy", "BlitCopyDepth", "BlitTexArraySlice", "Clear", "CombineDepthNormals", "CubeBlend", "CubeBlur",
          "CubeCopy", "GUITexture", "GUITextureClip", "GUITextureClipText", "UIDefault", "VideoComposite",
          "VideoDecode", "VideoDecodeOSX"})
        add(shader);
    lit = add("Lit", SAMPLE_SHADER_FOLDER);
    dusk = add("Dusk", SAMPLE_SHADER_FOLDER);
    sprites = add("SpritesDefault");
    spriteMask = add("SpritesMask");

    StoredObject& settings = data.Manager("GraphicsSettings");
    settings["m_ScreenSpaceShadows"]["m_Shader"] = add("ScreenSpaceShadows");
    settings["m_Deferred"]["m_Shader"] = add("DeferredShading");
    settings["m_DeferredReflections"]["m_Shader"] = add("DeferredReflections");
    settings["m_DepthNormals"]["m_Shader"] = add("DepthNormals");
    settings["m_MotionVectors"]["m_Shader"] = add("MotionVectors");
    settings["m_LightHalo"]["m_Shader"] = add("Halo");
    settings["m_LensFlare"]["m_Shader"] = add("Flare");
    // The first number of a reference names a file as seen from its holder. Material and shader
    // lie in the same file, hence 0; the settings lie in another one and reach the material with
    // 1. Copying the sprites reference as it is would mix up the two views.
    const StoredObject material = Material({.name = "Sprites-Default", .shader = {0, sprites.pathID}});
    settings["m_SpritesDefaultMaterial"] = ObjectRef{1, data.managerAssets.Add(material).pathID};
}
