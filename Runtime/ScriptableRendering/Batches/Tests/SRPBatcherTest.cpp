/*
 * Renders small scenes with and without batches and checks that the picture stays the same while
 * passes or draw calls become fewer. The fixture owns the camera, a shader and a cube; its Draw
 * renders one picture through a ScriptableRenderContext and returns the device's counters for it.
 * ShowBoxes and ShowLamps are shared by the tests of the usual device and those with
 * OffscreenMetal, and compare with stored pictures. The tests with shaders of their own mostly
 * read the pixels back and compare them directly.
 */
#include "GameData/Lighting.h"
#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightProbeProxyVolume.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Batching/ShaderBatching.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>
#include <set>

namespace
{
struct SRPBatcherTest : testing::Test, RenderingSystem
{
    SRPBatcherTest() : RenderingSystem(160, 120)
    {
        SetManagerPtrInContext(kLightmapSettings, MakeObject<LightmapSettings>());
        GetRenderSettings().SetAmbientSkyColor({0.2F, 0.2F, 0.2F, 1});
        GameObject& eye = MakeGameObject("eye", {0, 3, -7});
        // The tilt is in radians and aims the camera at the origin: 7 units ahead it has sunk by 7
        // * tan(0.4), about 2.96 of its height of 3.
        eye.GetTransform()->SetRotation(EulerToQuaternion({0.4F, 0, 0}));
        m_Camera = &Add<Camera>(eye);
        m_Camera->SetFov(45);
        m_Camera->SetClearFlags(kCameraClearSolidColor);
        m_Camera->SetBackgroundColor({0.2F, 0.2F, 0.2F, 1});
    }
    // The switch is global, so without this the tests that follow would inherit what the last Draw
    // chose.
    ~SRPBatcherTest() { GraphicsSettings::SetUseSRPBatching(false); }

    Material& MakeMaterial(const ColorRGBAf& color)
    {
        Material& material = *Material::CreateMaterial(m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        return material;
    }

    /// As a render pipeline does it.
    GfxDeviceCounters Draw(bool inBatches, uint32_t perObjectData)
    {
        GraphicsSettings::SetUseSRPBatching(inBatches);
        // Starts from zero so that the result covers this call alone, not the passes of earlier
        // pictures.
        g_GfxDeviceStats.m_Counters = {};
        dynamic_array<Camera*> cameras;
        ScriptableRenderContext context(cameras);
        ScriptableCullingParameters parameters;
        EXPECT_TRUE(GetScriptableCullingParameters(*m_Camera, parameters));
        RendererDrawingSettings drawing = {.perObjectData = perObjectData};
        drawing.passNames[0] = GetShaderTagID("ForwardBase");
        drawing.sorting.criteria = kSortByStateChanges;
        const RendererFilterSettings filter;
        window.Activate();
        window.device.Clear(kGfxClearAll, {0.2F, 0.2F, 0.2F, 1}, 1, 0);
        const RendererListDescription list = {context.Cull(parameters), drawing, filter};
        context.SetupCameraProperties(*m_Camera);
        context.DrawRenderers(list);
        context.Submit();
        return g_GfxDeviceStats.m_Counters;
    }

    std::vector<uint8_t> ReadPixels()
    {
        // Rows follow one another without padding, four bytes to a pixel.
        // ShadersKnowTheSameOfObjectsEitherWay relies on that to get from a byte to its pixel.
        std::vector<uint8_t> pixels(size_t(window.width * window.height * 4));
        ImageReference image(window.width, window.height, window.width * 4, kFormatRGBA8_UNorm, pixels.data());
        window.device.ReadPixels(image, 0, 0, window.width, window.height, 0, 0);
        return pixels;
    }

    void ShowBoxes()
    {
        // Has to be asked first: with a shader that doesn't suit batches, the pictures could still
        // be right and only the count of passes would hint at the reason.
        const SubShaderBatching& batching = m_Shader.GetRuntimeShader()->GetSubShader(0).GetBatching();
        ASSERT_STREQ(GetBatcherCompatibilityMessage(batching.problem), "OK") << batching.property.c_str();

        std::string pixels;
        // Squares of 4 by 4 pixels: i / 4 counts them along a row, i / 64 counts rows of squares.
        // Pixel 0 is red (0 and 0), pixel 4 blue (1 and 0), and pixel 64 blue, too (0 and 1).
        for (int i = 0; i < 16 * 16; ++i)
            pixels += i / 4 % 2 == i / 64 % 2 ? std::string("\xFF\x60\x60\xFF", 4) : std::string("\x60\x60\xFF\xFF", 4);
        Texture2D& checks = MakeTexture({.name = "checks", .width = 16, .height = 16, .pixels = pixels});
        GetLightmapSettings().SetLightmaps({{.m_Lightmap = &checks}});

        MeshRenderer& ground = AddMeshObject(m_Cube, MakeMaterial({1, 1, 1, 1}), {0, -0.5F, 0}, {8, 1, 8});
        ground.SetLightmapIndex(0, kStaticLightmap);
        Material* const materials[] = {&MakeMaterial({1, 0.2F, 0.1F, 1}), &MakeMaterial({0.2F, 1, 0.1F, 1}),
                                       &MakeMaterial({1, 1, 1, 1})};
        materials[1]->SetFloat(FastPropertyName("_Strength"), 0.5F);
        materials[2]->SetTexture(FastPropertyName("_MainTex"), &checks);
        // Neighbours differ in material, one of which has a texture of its own, and box 4 is
        // mirrored by its negative width. None of this may cost a pass in batches; only the
        // ground's lightmap does.
        for (int i = 0; i < 9; ++i)
            AddMeshObject(m_Cube, *materials[i % 3], {float(i) * 0.7F - 2.8F, 0.5F, float(i % 2)},
                          {i == 4 ? -0.5F : 0.5F, 0.5F + 0.1F * float(i), 0.5F});

        constexpr uint32_t kData = kPerObjectLightProbe | kPerObjectLightmaps | kPerObjectReflectionProbes;
        const int64_t withoutBatches = Draw(false, kData).setPassCalls;
        EXPECT_TRUE(window.Shows("Boxes"));
        const int64_t inBatches = Draw(true, kData).setPassCalls;
        EXPECT_TRUE(window.Shows("Boxes"));
        EXPECT_EQ(inBatches, 2); // with the lightmap, and without
        EXPECT_GE(withoutBatches, 5);
        EXPECT_EQ(log.GetText(), "");

        // The engine's own loop agrees.
        RenderFrame();
        EXPECT_TRUE(window.Shows("Boxes"));
    }

    void ShowLamps()
    {
        // With a range of 1.8 the lamps reach different boxes: the one at -0.5 gets both, the one
        // at -2.5 only the first, and the one at 2.5 none, as its near side is still 2.25 from the
        // second lamp. So the light indices have to change from object to object.
        for (const float x : {-2.0F, 0.0F})
        {
            Light& lamp = Add<Light>(MakeGameObject("lamp", {x, 1, -1}));
            lamp.SetType(kLightPoint);
            lamp.SetRange(1.8F);
        }
        Material& material = MakeMaterial({1, 1, 1, 1});
        auto* const blue = NewWithLabel<ShaderPropertySheet>(kMemRenderer, kMemRenderer);
        blue->SetVector(FastPropertyName("_Color"), {0, 0, 1, 1});
        blue->ComputeHashes();
        for (int i = 0; i < 6; ++i)
        {
            MeshRenderer& box = AddMeshObject(m_Cube, material, {float(i) - 2.5F, 0.5F, 0}, {0.5F, 1, 0.5F});
            // The block turns one box blue in the middle of the row, so the white ones on both
            // sides show whether its colour leaks into their draws.
            if (i == 2)
                box.SetPropertyBlock(blue);
        }
        // Gives back the reference that came with the creation, now that the loop is done with the
        // sheet.
        blue->Release();
        for (const bool inBatches : {false, true})
        {
            SCOPED_TRACE(inBatches);
            Draw(inBatches, kPerObjectLightProbe | kPerObjectLightData | kPerObjectLightIndices);
            EXPECT_TRUE(window.Shows("Lamps"));
        }
        EXPECT_EQ(log.GetText(), "");
    }

    Camera* m_Camera;
    // These initializers run after the base RenderingSystem is set up and before the body of the
    // constructor, so shaders and meshes can be made here.
    Shader& m_Shader = AddShaderFile("Runtime/ScriptableRendering/Batches/Tests/Batched.shader");
    Mesh& m_Cube = MakeMesh(GameData::CubeMesh());
};
} // namespace

TEST_F(SRPBatcherTest, DrawsTheSameWithFewerPasses)
{
    ShowBoxes();
}

TEST_F(SRPBatcherTest, TellsShadersOfLightsAndLeavesOutWhatIsSpecial)
{
    ShowLamps();
}

// The order of the bases matters: OffscreenMetal is constructed before the RenderingSystem within
// SRPBatcherTest, and destroyed after it.
struct SRPBatcherMetalTest : OffscreenMetal, SRPBatcherTest
{
};

TEST_F(SRPBatcherMetalTest, DrawsTheSameWithFewerPasses)
{
    ShowBoxes();
}

TEST_F(SRPBatcherMetalTest, TellsShadersOfLightsAndLeavesOutWhatIsSpecial)
{
    ShowLamps();
}

/// All that shaders can know of an object: each pixel of a square of 8 by 8 shows another vector.
static auto ShowPerDrawValues()
{
    // One walk through the properties yields both the declarations of the block and the list of
    // vectors, so a vector's index follows from the vectorCounts before it. A matrix adds four
    // entries, name[0] to name[3]. A count other than 1 or 4 is declared as an array of two.
    std::string block, values;
    for (const PerDrawProperty& property : GetPerDrawProperties())
    {
        const std::string name = property.name.GetName();
        const bool isVector = property.vectorCount == 1, isMatrix = property.vectorCount == 4;
        block += (isMatrix ? "mat4 " : "vec4 ") + name + (isVector || isMatrix ? "" : "[2]") + ";\n";
        for (uint32_t i = 0; i < property.vectorCount; ++i)
            values += (values.empty() ? "" : ", ") + name + (isVector ? "" : "[" + std::to_string(i) + "]");
    }
    // The last line of the shader squeezes numbers of any size into a colour: 0 becomes 0.5, 1
    // becomes 0.75 and -1 becomes 0.25. Places of the square beyond the last vector show the 0.5
    // of zero. There are 64 places, so a vector after those would go unseen.
    return GameData::ReadShaderSource(R"(#pragma shader Values
layout(std140) uniform QuarnPerDraw
{
)" + block + R"(
};
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main()
{
    vec4 values[] = vec4[]()" + values +
                                      R"();
    int index = int(gl_FragCoord.x) % 8 + int(gl_FragCoord.y) % 8 * 8;
    vec4 value = index < values.length() ? values[index] : vec4(0);
    color = 0.5 + 0.5 * value / (1 + abs(value));
}
)");
}

TEST_F(SRPBatcherTest, ShadersKnowTheSameOfObjectsEitherWay)
{
    for (TierGraphicsSettings& tier : GetGraphicsSettings().m_TierSettings)
        tier.enableLPPV = true;
    // Each set is a flat square of four probes. Only both together, at x = -4 and x = 4, enclose a
    // space around the boxes, which is why the tetrahedra are made after the loop. The sets fill
    // different coefficients, so the light changes along x.
    for (const float x : {-4.0F, 4.0F})
    {
        GameData::StoredObject stored = GameData::LightProbes({{x, -4, -4}, {x, 4, -4}, {x, -4, 4}, {x, 4, 4}});
        GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
        set["m_Hash"]["bytes[0]"] = int(x) & 0xFF;
        set["m_Size"] = 4;
        for (const float light : {0.1F, 0.2F, 0.4F, 0.8F})
            stored["m_BakedCoefficients"].Append()[x < 0 ? "sh[ 0]" : "sh[10]"] = light;
        LightProbes& probes = *MakeObject<LightProbes>();
        ReadStored(probes, stored);
        GetCurrentLightProbes().AddLightProbes(probes);
    }
    TetrahedralizeCurrentLightProbes(false);

    Shader& shader = AddShader(ShowPerDrawValues());
    // Otherwise both pictures might be drawn the same way, and comparing them would prove nothing.
    ASSERT_TRUE(shader.GetRuntimeShader()->GetSubShader(0).GetBatching().IsCompatible());
    Material& material = *Material::CreateMaterial(shader, 0);
    std::vector<MeshRenderer*> boxes;
    for (int i = 0; i < 6; ++i)
    {
        boxes.push_back(&AddMeshObject(m_Cube, material, {float(i % 3) * 2 - 2, float(i / 3) * 2 - 0.5F, 0},
                                       {i == 1 ? -1.5F : 1.5F, 1.8F, 1}));
        boxes[i]->SetLightProbeUsage(kLightProbesBlend);
        boxes[i]->SetReflectionProbeUsage(kReflectionProbesBlend);
        boxes[i]->GetTransform().SetRotation(EulerToQuaternion({0, 0.1F * float(i), 0}));
    }
    boxes[2]->SetLightProbeUsage(kLightProbesProxyVolume);
    Add<LightProbeProxyVolume>(boxes[2]->GetGameObject());
    boxes[3]->SetMotionVectorMode(kMotionVectorsForceNone);
    Cubemap& sky = *MakeObject<Cubemap>();
    sky.InitTexture(4, 4, kFormatRGBA8_UNorm, {});
    // The probes' boxes are 3 wide and reach from -3.5 to -0.5 and from -2 to 1, so they overlap
    // where objects are to blend between them.
    for (const float x : {-2.0F, -0.5F})
    {
        ReflectionProbe& probe = Add<ReflectionProbe>(MakeGameObject("probe", {x, 1.5F, 0}));
        probe.m_BoxSize = {3, 2, 2};
        probe.m_BoxProjection = true;
        probe.SetMode(kReflectionProbeCustom);
        probe.SetCustomBakedTexture(&sky);
    }
    for (const float x : {-2.0F, 1.0F, 2.0F})
        Add<Light>(MakeGameObject("lamp", {x, 1, -1})).SetType(kLightPoint);
    // Comes before the move so that the boxes have a last position that differs from the present
    // one.
    RenderFrame();
    for (MeshRenderer* box : boxes)
        box->GetTransform().SetPosition(box->GetTransform().GetPosition() + Vector3f(0.2F, 0.1F, 0));
    // Draw doesn't go through RenderFrame, so what depends on the moved boxes and the new probes
    // is brought up to date here.
    GetLightProbeProxyVolumeList().Update();
    GetReflectionProbes().RebuildProbeData();

    constexpr auto kData = ~uint32_t(kPerObjectReflectionProbeData); // which batches don't have
    Draw(false, kData);
    const std::vector<uint8_t> alone = ReadPixels();
    Draw(true, kData);
    const std::vector<uint8_t> batched = ReadPixels();
    std::set<std::string> differences;
    for (size_t i = 0; i < alone.size(); ++i)
        if (std::abs(alone[i] - batched[i]) > 1)
        {
            // From the byte to the pixel, then to its place in the square, as the shader does it:
            // in a picture 160 wide, byte 5000 is pixel 1250, at x = 130 and y = 7, which shows
            // vector 2 + 7 * 8 = 58.
            const size_t x = i / 4 % size_t(window.width), y = i / 4 / size_t(window.width);
            size_t vector = x % 8 + y % 8 * 8;
            for (const PerDrawProperty& property : GetPerDrawProperties())
            {
                if (vector < property.vectorCount)
                    differences.insert(property.name.GetName());
                // Counts down to the property that holds the vector: with counts of 4 and 4,
                // vector 5 becomes 1 and falls into the second. After a hit the unsigned number
                // wraps around to a huge one, so no later property matches.
                vector -= property.vectorCount;
            }
        }
    // Batches tell the renderer's number, too, and have zeros for objects without lightmaps.
    EXPECT_THAT(differences, testing::ElementsAre("quarn_DynamicLightmapST", "quarn_LODFade", "quarn_LightmapST"));
    // Two empty pictures would be equal as well, but a plain background has only a few different
    // bytes.
    EXPECT_GT(std::set(alone.begin(), alone.end()).size(), 50U); // something is seen
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(SRPBatcherTest, NeighboursMayDifferInMeshesAndStates)
{
    // _Mask sets a render state and is not in the block of the material, so a batch can't carry it
    // from object to object as it does _Color.
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(#pragma shader Masked
#pragma property _Color color 1 1 1 1
#pragma property _Mask float 15
#pragma state colMask [_Mask]
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
};
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
};
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = _Color; }
)"));
    Mesh& triangle =
        MakeMesh({.name = "triangle",
                  .vertices = {{{-0.5F, 0, 0}, {0, 0, -1}}, {{0, 1, 0}, {0, 0, -1}}, {{0.5F, 0, 0}, {0, 0, -1}}},
                  .subMeshes = {{0, 1, 2}}});
    Material* materials[2];
    for (int i = 0; i < 2; ++i)
    {
        materials[i] = Material::CreateMaterial(shader, 0);
        materials[i]->SetColor(FastPropertyName("_Color"), {1, 0.8F, 0.6F, 1});
        materials[i]->SetFloat(FastPropertyName("_Mask"), i == 0 ? 15 : 8); // red alone
    }
    // The mesh changes with every object, the material just once, between objects 4 and 5. Two
    // passes therefore mean that other meshes are no reason for a new one, but another colour mask
    // is.
    for (int i = 0; i < 9; ++i)
        AddMeshObject(i % 2 ? triangle : m_Cube, *materials[i / 5], {float(i) * 0.7F - 2.8F, 0.5F, 0},
                      {0.5F, 0.5F, 0.5F});
    Draw(false, 0);
    const std::vector<uint8_t> alone = ReadPixels();
    EXPECT_EQ(Draw(true, 0).setPassCalls, 2);
    EXPECT_EQ(ReadPixels(), alone);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(SRPBatcherTest, DrawsStaticBatchesInOnePiece)
{
    GameData::MeshDescription squares = {.name = "squares"};
    constexpr int kCount = 4;
    for (uint16_t i = 0; i < kCount; ++i)
    {
        for (const std::array<float, 2> corner : {std::array{0.0F, 0.0F}, {0.0F, 0.8F}, {0.8F, 0.8F}, {0.8F, 0.0F}})
            squares.vertices.push_back({{corner[0] + float(i) - 2, corner[1], 0}, {0, 0, -1}});
        // Each square has four vertices and six indices of its own, for the second one 4, 5, 6 and
        // 4, 6, 7. The submeshes are added in order, so that the indices of neighbours adjoin.
        const auto first = uint16_t(i * 4);
        squares.subMeshes.push_back(
            {first, uint16_t(first + 1), uint16_t(first + 2), first, uint16_t(first + 2), uint16_t(first + 3)});
    }
    Mesh& mesh = MakeMesh(squares);
    Material& material = MakeMaterial({1, 0.5F, 0, 1});
    GameObject& root = MakeGameObject("root", {0, 0, 0});
    MeshRenderer* parts[kCount];
    for (int i = 0; i < kCount; ++i)
    {
        parts[i] = &AddMeshObject(mesh, material, {0, 0, 0}, {1, 1, 1});
        // Each renderer shows one submesh of the common mesh, the one with its own number. All
        // have the same root, material and placement, so nothing keeps them from being drawn as
        // one range.
        parts[i]->SetStaticBatchInfo(uint32_t(i), 1);
        parts[i]->SetStaticBatchRoot(root.GetTransform());
    }
    const auto draw = [&] { return Draw(true, kPerObjectLightProbe).drawCalls; };
    EXPECT_EQ(draw(), 1);
    EXPECT_TRUE(window.Shows("Squares"));
    // Part 1 now differs in its per-object values, so it can't share a draw with its neighbours.
    // That leaves part 0, part 1, and parts 2 and 3 together: three calls for the same picture.
    parts[1]->SetRenderingLayerMask(2); // which shaders may see
    EXPECT_EQ(draw(), 3);
    EXPECT_TRUE(window.Shows("Squares"));
}
