/*
 * Draws with materials on a small offscreen device and reads a pixel back, so that the tests judge
 * a material by what it draws. StoreShader describes a shader, MakeShader loads it, and Draw
 * clears, sets the pass and returns the pixel. Between draws the tests change the material, or
 * unload or destroy what it uses. The expected pixels are sums: a glow of 0.2 adds 51 of 255 to
 * red, green and blue.
 */
#include "Runtime/Shaders/Material.h"

#include "GameData/Material.h"
#include "GameData/Shader.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
using Pixel = OffscreenDevice::Pixel;

const FastPropertyName s_Color("_Color");
const FastPropertyName s_Glow("_Glow");

struct MaterialTest : testing::Test, LoadingSystem
{
    MaterialTest() { InitializeBuiltinTextures(); }
    ~MaterialTest()
    {
        // Objects go first, while the error shader and the built-in textures still exist. The
        // device is a member, so it outlasts this body.
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    /// Fills everything with "_Color", and lets "BRIGHT" add "_Glow".
    static GameData::StoredObject StoreShader(const char* name)
    {
        // One source holds both stages, told apart by a macro. Vertices 0, 1 and 2 land on (-1,
        // -1), (-1, 3) and (3, -1), one triangle that covers the whole target without a vertex
        // buffer.
        const auto fill = [](const char* color)
        {
            return std::string("#ifdef VERTEX\n#version 150\n"
                               "void main() { gl_Position = vec4(gl_VertexID == 2 ? 3 : -1, gl_VertexID == 1 ? 3 : -1, "
                               "0, 1); }\n#endif\n"
                               "#ifdef FRAGMENT\n#version 150\nuniform vec4 _Color;\nuniform float _Glow;\n"
                               "uniform sampler2D _Pane;\nout vec4 color;\nvoid main() { color = ") +
                   color + "; }\n#endif\n";
        };
        // The colour mask takes its value from "_Mask", so a float of the material can change the
        // render state and not only a uniform.
        const std::map<std::string, GameData::ShaderState> state = {{"culling", {0}}, {"colMask", {15, "_Mask"}}};
        return GameData::Shader(
            {.name = name,
             .properties = {{.name = "_Color", .kind = GameData::ShaderProperty::Color, .value = {0, 0, 1, 1}},
                            {.name = "_Glow", .value = {0.2F}},
                            {.name = "_Mask", .value = {15}}},
             .passes = {{.name = "Main",
                         .state = state,
                         .variants = {{{}, fill("_Color")},
                                      {{"BRIGHT"}, fill("_Color + _Glow")},
                                      {{"CLEAR"}, fill("texture(_Pane, vec2(0.25))")}}}}});
    }
    static Shader& MakeShader(const char* name)
    {
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, StoreShader(name));
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return shader;
    }

    Pixel Draw(Material& material)
    {
        // Opaque black is what remains when the pass can't be set. Without the check below, the
        // draw would use whatever state was set before.
        offscreen.device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
        if (material.SetPass(0) != Material::kCannotBeSet)
            offscreen.device.DrawProcedural(kPrimitiveTriangles, 3, 1);
        return offscreen.GetPixel(1, 1);
    }

    OffscreenDevice offscreen{4, 4};
};

TEST_F(MaterialTest, KeepsWhatOtherShadersNeed)
{
    Shader& shader = MakeShader("Lamp");
    Material& material = *MakeObject<Material>();
    const GameData::StoredObject stored = GameData::Material({.name = "Brass",
                                                              .keywords = {"BRIGHT", "OTHER"},
                                                              .floats = {{"_Other", 7}},
                                                              .colors = {{"_Color", {1, 0, 0, 1}}}});
    ReadStored(material, stored);
    material.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(Draw(material), (Pixel{0, 0, 0, 255})) << "without a shader, and without the error shader";
    material.SetShader(&shader);
    EXPECT_EQ(Draw(material), (Pixel{255, 51, 51, 255}));

    material.DisableKeyword("BRIGHT");
    // Keywords that the shader doesn't declare are switched as well: two go, one comes, and one is
    // left.
    material.DisableKeyword("OTHER");
    material.EnableKeyword("ANOTHER");
    EXPECT_EQ(material.GetShaderKeywords().size(), 1U);
    EXPECT_EQ(Draw(material), (Pixel{255, 0, 0, 255}));
    material.SetColor(s_Color, {0, 1, 0, 1});

    CapturedLog log;
    // The stored form gave the material a 7 here, but GetFloat answers only for what the shader
    // declares, so this gives 0 and a message. The end of the test shows that the property is
    // still written out.
    EXPECT_EQ(material.GetFloat(FastPropertyName("_Other")), 0);
    EXPECT_EQ(log.TakeText(), "Material 'Brass' with Shader 'Lamp' doesn't have a float or range property '_Other'\n");
    EXPECT_TRUE(material.GetPropertyNames(ShaderPropertyType(31)).empty()) << "there is no such kind";

    // Written out and read, for another shader of the same kind.
    Material& copy = *Material::CreateMaterialCopy(material, 0);
    copy.SetShader(&MakeShader("Lantern"));
    EXPECT_EQ(Draw(copy), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(copy.GetShaderKeywords()[0], "ANOTHER");
    EXPECT_NE(WriteStored(copy).find("_Other"), std::string::npos);
}

TEST_F(MaterialTest, ChangesNothingThatOthersDrawWith)
{
    Material& material = *Material::CreateMaterial(MakeShader("Lamp"), 0);
    // Holding this data stands for somebody who still draws with it: later changes to the material
    // must not show in it. It is released at the end.
    const SharedMaterialData* const shared = material.AcquireSharedMaterialData();
    const uint32_t stateKey = shared->stateKey;
    material.SetFloat(s_Glow, 1);
    material.SetFloat(FastPropertyName("_Mask"), 2); // blue
    material.EnableKeyword("BRIGHT");
    EXPECT_FALSE(material.IsReadyForRendering());
    // The default blue plus a glow of 1 would be white, but the mask lets only blue through. After
    // the next two changes blue is 0, and the masked red and green leave black.
    EXPECT_EQ(Draw(material), (Pixel{0, 0, 255, 255}));
    material.SetColor(s_Color, {1, 1, 0, 1});
    material.SetFloat(s_Glow, 0);
    EXPECT_EQ(Draw(material), (Pixel{0, 0, 0, 255}));

    EXPECT_EQ(shared->stateKey, stateKey);
    EXPECT_TRUE(shared->keywords.IsEmpty());
    EXPECT_FLOAT_EQ(shared->properties->FindProperty(s_Glow, kShaderPropFloat).GetFloat(), 0.2F);
    const SharedMaterialData* const present = material.AcquireSharedMaterialData();
    EXPECT_NE(present, shared);
    EXPECT_NE(present->stateKey, stateKey);
    shared->Release();
    present->Release();
}

TEST_F(MaterialTest, DrawsAtOnceWithTexturesThatWereUnloaded)
{
    Material& material = *Material::CreateMaterial(MakeShader("Window"), 0);
    material.EnableKeyword("CLEAR");
    material.SetTexture(FastPropertyName("_Pane"), GetStoredTexture(folder)); // which the shader doesn't declare
    // Each round after the first begins with the texture unloaded, so the draw itself must bring
    // it back.
    for (int i = 0; i < 3; ++i)
    {
        EXPECT_EQ(Draw(material), (Pixel{255, 128, 0, 255})) << i;
        UnloadAsset(GetStoredTexture(folder));
    }
}

TEST_F(MaterialTest, OutlivesItsShader)
{
    Shader& shader = MakeShader("Lamp");
    Material& material = *Material::CreateMaterial(shader, 0);
    material.EnableKeyword("BRIGHT");
    // The material loses its shader but keeps "BRIGHT", which the second "Lamp" then shows: its
    // default blue plus 0.2 is (51, 51, 255).
    DestroyObjectImmediate(&shader);
    EXPECT_TRUE(material.ShaderMissingOrUnsupported());
    EXPECT_EQ(Draw(material), (Pixel{0, 0, 0, 255}));
    material.SetShader(&MakeShader("Lamp"));
    EXPECT_EQ(Draw(material), (Pixel{51, 51, 255, 255}));
}

TEST_F(MaterialTest, StaysAsItIsWhileItsShaderIsUnloadedAndLoadedAgain)
{
    GameData::SerializedFile file;
    // The shader is added first so that the material can refer to it, which makes the material
    // object 2 of the file.
    const GameData::ObjectRef shader = file.Add(StoreShader("Lamp"));
    file.Add(GameData::Material({.name = "Brass", .shader = shader, .keywords = {"BRIGHT"}}));
    folder.Write("assets", file.Bytes());
    const PPtr<Material> material = GetStoredAsset<Material>("assets", 2);
    material->SetVector(s_Color, {1, 0, 0, 1}); // which is not saved
    EXPECT_EQ(Draw(*material), (Pixel{255, 51, 51, 255}));

    // The unsaved red and the keyword must both survive the unloading, and a keyword switched
    // afterwards must still change what is drawn.
    UnloadAsset(material->GetShader());
    EXPECT_EQ(Draw(*material), (Pixel{255, 51, 51, 255}));
    material->DisableKeyword("BRIGHT");
    EXPECT_EQ(Draw(*material), (Pixel{255, 0, 0, 255}));
}
} // namespace
