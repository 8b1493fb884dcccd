/*
 * Draws the materials of a small wall into the albedo and emission textures of its system, and
 * checks single texels. The fixture writes and loads the system's data, then builds a mapping that
 * gives each of two renderers its part of the lightmap. One test captures at once with
 * CaptureSystemMaterials; the other goes through MaterialCapture, where Start, IsPending and
 * Finish are called in that order while frames go on.
 */
#include "Modules/GlobalIllumination/Inputs/MaterialCapture.h"

#include "GameData/Illumination.h"
#include "GameData/ShaderSource.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"
#include "Modules/GlobalIllumination/Data/GISceneData.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Lightmaps/EnlightenSceneMapping.h"
#include "Runtime/Lighting/Lightmaps/LightingSettings.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <array>

namespace
{
/// The place in the lightmap is that of the mesh. Only the last pass counts.
constexpr char kPaint[] = R"(#pragma shader Paint
#pragma property _Color color 1 1 1 1
#pragma property _Glow vector 0 0 0 0
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_MatrixVP;
uniform vec4 quarn_DynamicLightmapST, quarn_MetaVertexControl;
in vec3 in_POSITION0;
void main()
{
    vec2 place = in_POSITION0.xy * quarn_DynamicLightmapST.xy + quarn_DynamicLightmapST.zw;
    gl_Position = quarn_MatrixVP * vec4(place * quarn_MetaVertexControl.y, 0, 1);
}
#pragma pass
#pragma tag LIGHTMODE Meta
#pragma fragment
out vec4 color;
void main() { color = vec4(0, 0, 1, 1); }
#pragma pass
#pragma tag LIGHTMODE Meta
#pragma fragment
uniform vec4 _Color, _Glow, quarn_MetaFragmentControl;
out vec4 color;
void main() { color = quarn_MetaFragmentControl.x * _Color + quarn_MetaFragmentControl.y * vec4(_Glow.rgb, 1); }
)";

/// A wall of two halves, in one system: red to the left, and green, glowing, to the right. Its upper half is bare.
struct MaterialCaptureTest : testing::Test, RenderingSystem
{
    MaterialCaptureTest() : shader(AddShader(GameData::ReadShaderSource(kPaint)))
    {
        LightingSettings::PostInitializeClass();
        // The files last as long as this constructor, so the data has to be loaded from them here.
        // It is committed before it is looked up.
        const TemporaryFolder files;
        for (const auto& [path, bytes] : GameData::Illumination({wall}))
            files.Write(path, bytes);
        SortedHashSet<Hash128> systems;
        systems.Add(std::bit_cast<Hash128>(wall.DataHash()));
        LoadSystemData(manager, 0, files.GetPath().c_str(), systems);
        manager.CommitPending(0);
        data = manager.FindRadiosityData(std::bit_cast<Hash128>(wall.DataHash()));

        EnlightenSystemInformation& information = mapping.m_Systems.emplace_back();
        information.inputSystemHash = system;
        // Has to match the number of renderers that the two calls of AddHalf append to the
        // mapping.
        information.rendererSize = 2;
        // Scale, then offset: the unit square shrinks to 0..0.5 both ways, which is columns 0 and
        // 1 and rows 0 and 1 of the 4 by 4 texels. The second half is moved by 0.5 to columns 2
        // and 3. Rows 2 and 3 stay bare.
        AddHalf({1, 0, 0, 1}, {0.5F, 0.5F, 0, 0});
        // The flag marks the glow as real-time. Both materials have the same _Glow, so this alone
        // decides which half shows it.
        AddHalf({0, 1, 0, 1}, {0.5F, 0.5F, 0.5F, 0}).SetLightmapFlags(1);
    }

    // Adds a quad with a material of its own and enters its renderer in the mapping. The material
    // is returned so that the caller can change its flags.
    Material& AddHalf(const ColorRGBAf& color, const Vector4f& place)
    {
        const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
        const uint16_t quad[] = {0, 1, 2, 3};
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(corners, 4);
        mesh.SetIndices(quad, 4, 0, kPrimitiveQuads);
        Material& material = *Material::CreateMaterial(shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        material.SetVector(FastPropertyName("_Glow"), Vector4f(0, 3, 0, 0));
        GameObject& half = MakeGameObject("Half", {0, 0, 0});
        Add<MeshFilter>(half).SetSharedMesh(PPtr<Mesh>(&mesh));
        auto& renderer = Add<MeshRenderer>(half);
        renderer.SetMaterial(material.GetInstanceID(), 0);
        mapping.m_Renderers.push_back({PPtr<Object>(&renderer), place});
        return material;
    }

    /// The albedo at a place of the 4 by 4 texels.
    std::array<int, 3> GetAlbedo(int x, int y)
    {
        // Four bytes a texel: the place (3, 1) begins at byte (1 * 4 + 3) * 4 = 28.
        const uint8_t* texel = data->GetAlbedoTextureData() + ptrdiff_t(y * 4 + x) * 4;
        return {texel[0], texel[1], texel[2]};
    }
    // Four half floats a texel, of which green is the second: the place (3, 1) has it at index 7 *
    // 4 + 1 = 29.
    float GetGreenGlow(int x, int y) { return HalfToFloat(data->GetEmissiveTextureData()[(y * 4 + x) * 4 + 1]); }

    void ExpectWall()
    {
        // Blue would mean that the first of the shader's two meta passes had been drawn instead of
        // the last.
        EXPECT_EQ(GetAlbedo(0, 0), (std::array{255, 0, 0}));
        EXPECT_EQ(GetAlbedo(0, 1), (std::array{255, 0, 0}));
        EXPECT_EQ(GetAlbedo(3, 1), (std::array{0, 255, 0}));
        EXPECT_EQ(GetAlbedo(0, 3), (std::array{0, 0, 0}));
        // The red half has a _Glow of 3 too, but its material isn't flagged, so it must stay dark.
        EXPECT_EQ(GetGreenGlow(0, 1), 0);
        EXPECT_EQ(GetGreenGlow(3, 1), 3);
    }

    // The order matters: members are initialised as they are declared, and the system's hash is
    // taken from the wall.
    const GameData::LitRectangle wall{"wall", {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, 8, 8};
    const Hash128 system = std::bit_cast<Hash128>(wall.SystemGuid());
    GIKit kit;
    RadiosityDataManager manager;
    RadiosityData* data;
    EnlightenSceneMapping mapping;
    Shader& shader;
};
} // namespace

TEST_F(MaterialCaptureTest, SurfacesAreDrawnAsTheLightmapHasThem)
{
    ASSERT_TRUE(CaptureSystemMaterials(system, mapping, true, *data)) << log.GetText();
    ExpectWall();
    // The shader scales its places by this component, so a capture has to set it back to 0 for
    // whatever is drawn afterwards.
    EXPECT_EQ(GetGlobalShaderProperties().sheet.GetColor(FastPropertyName("quarn_MetaVertexControl")).g, 0);
    // Without emission the glow of the capture before must be cleared, not left in place.
    ASSERT_TRUE(CaptureSystemMaterials(system, mapping, false, *data));
    EXPECT_EQ(GetGreenGlow(3, 1), 0);
    // A system that the mapping doesn't have counts as a success, and its albedo turns black.
    EXPECT_TRUE(CaptureSystemMaterials(Hash128(), mapping, true, *data)) << "nothing is in it";
    EXPECT_EQ(GetAlbedo(0, 0), (std::array{0, 0, 0}));
    EXPECT_EQ(log.GetText(), "");

    // Data that was never loaded has no textures to fill, so the capture has to fail.
    RadiosityData incomplete;
    EXPECT_FALSE(CaptureSystemMaterials(system, mapping, true, incomplete));
}

TEST_F(MaterialCaptureTest, NobodyWaitsForTheDevice)
{
    MaterialCapture capture;
    ASSERT_TRUE(capture.Start(system, mapping, true, *data));
    // Presenting frames lets the read-backs arrive. The limit keeps a lost one from hanging the
    // test.
    for (int i = 0; i < 1000 && capture.IsPending(); ++i)
        window.device.PresentFrame();
    ASSERT_TRUE(capture.Finish(*data)) << log.GetText();
    ExpectWall();
    EXPECT_EQ(log.GetText(), "");

    // A capture that was never started has nothing to wait for and nothing to deliver.
    MaterialCapture never, interrupted;
    EXPECT_FALSE(never.IsPending());
    EXPECT_FALSE(never.Finish(*data));
    EXPECT_TRUE(interrupted.Start(system, mapping, true, *data));
    // The textures are destroyed while a capture still uses them. Its destructor runs after that,
    // at the end of the test, and has to cope with their absence.
    const dynamic_array<RenderTexture*> textures = FindAllObjects<RenderTexture>(); // the game ends
    EXPECT_GE(textures.size(), 2U);
    for (RenderTexture* texture : textures)
        DestroyObjectHighLevel(texture);
}
