/*
 * Tests the cubemap of the ambient light for flat, three-coloured and skybox ambient, and the hash
 * that tells when it has to be computed again. The fixture has a rendering system and computes
 * cubemaps of 8 by 8 texels a face. The sky is read both at once and through an
 * EnvironmentReadback, and the two results have to agree.
 */
#include "Modules/GlobalIllumination/Inputs/EnvironmentLighting.h"

#include "GameData/ShaderSource.h"
#include "Modules/GlobalIllumination/Inputs/GIChangeHashes.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Lightmaps/LightingSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <array>
#include <vector>

namespace
{
/// Every direction has its colour.
constexpr char kSky[] = R"(#pragma shader Sky
#pragma property _Tint color 1 1 1 1
#pragma state zWrite Off
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
out vec3 direction;
void main()
{
    gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    direction = in_POSITION0;
}
#pragma fragment
uniform vec4 _Tint;
in vec3 direction;
out vec4 color;
void main() { color = vec4(normalize(direction) * 0.5 + 0.5, 1) * _Tint; }
)";

struct EnvironmentLightingTest : testing::Test, RenderingSystem
{
    static constexpr uint32_t kSize = 8;
    using Color = std::array<float, 4>;

    EnvironmentLightingTest() { LightingSettings::PostInitializeClass(); }

    std::vector<Color> Compute()
    {
        // The faces follow one another, row by row: 6 * 64 = 384 texels of four floats, which the
        // function fills as one array.
        std::vector<Color> texels(6UL * kSize * kSize);
        EXPECT_TRUE(ComputeEnvironmentCubemap(kSize, texels[0].data()));
        return texels;
    }

    RenderSettings& settings = GetRenderSettings();
};
} // namespace

TEST_F(EnvironmentLightingTest, ColoursLightFromTheirSides)
{
    settings.SetAmbientMode(kAmbientFlat);
    settings.SetAmbientSkyColor(ColorRGBAf(0.5F, 0.5F, 0.5F, 1));
    // A gamma value of 0.5 is about 0.2140 in linear space, and the three channels are summed.
    for (const Color& color : Compute())
        ASSERT_NEAR(color[0] + color[1] + color[2], 3 * 0.2140F, 0.0003F);

    settings.SetAmbientMode(kAmbientTrilight);
    settings.SetAmbientSkyColor(ColorRGBAf(1, 0, 0, 1));
    settings.SetAmbientEquatorColor(ColorRGBAf(0, 1, 0, 1));
    settings.SetAmbientGroundColor(ColorRGBAf(0, 0, 1, 1));
    const std::vector<Color> texels = Compute();
    const Color red = {1, 0, 0, 1}, green = {0, 1, 0, 1}, blue = {0, 0, 1, 1};
    // The faces are +X, -X, +Y, -Y, +Z and -Z: the equator colours the four sides, the sky the
    // third face and the ground the fourth. Texel 130 lies in face 130 / 64 = 2, which is red.
    const Color expected[] = {green, green, red, blue, green, green};
    for (size_t i = 0; i < texels.size(); ++i)
        ASSERT_EQ(texels[i], expected[i / (kSize * kSize)]) << i;
}

TEST_F(EnvironmentLightingTest, TheSkyLightsWithAndWithoutWaiting)
{
    Material& sky = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kSky)), 0);
    settings.SetAmbientMode(kAmbientSkybox);
    settings.SetSkyboxMaterial(&sky);
    const std::vector<Color> texels = Compute();
    // For face 2 the index is (2 * 8 + 4) * 8 + 4 = 164, which is row 4, column 4 of that face.
    const auto getMiddle = [&](int face) { return texels[size_t(face * kSize + kSize / 2) * kSize + kSize / 2]; };
    // The shader maps directions from -1..1 to 0..1, so a face's own axis is nearly 1 in its
    // channel, and nearly 0 on the opposite face. The bounds leave room because no texel centre
    // lies right on the axis when the size is even.
    EXPECT_GT(getMiddle(0)[0], 0.8F);
    EXPECT_LT(getMiddle(1)[0], 0.1F);
    EXPECT_GT(getMiddle(2)[1], 0.8F);
    EXPECT_LT(getMiddle(3)[1], 0.1F);
    EXPECT_GT(getMiddle(4)[2], 0.8F);
    EXPECT_LT(getMiddle(5)[2], 0.1F);
    // On the +X face green grows with height, so the first row has to be greener than the last.
    EXPECT_GT(texels[kSize / 2][1], texels[(kSize - 1) * kSize + kSize / 2][1]) << "rows go down";

    EnvironmentReadback readback;
    EXPECT_EQ(readback.Poll(), EnvironmentReadback::kIdle);
    ASSERT_TRUE(readback.Start(ComputeEnvironmentLightingHash(), kSize)) << log.GetText();
    EXPECT_EQ(readback.GetEnvironment(), ComputeEnvironmentLightingHash());
    // Frames have to go on for the read-back to arrive. The limit turns a read-back that never
    // ends into a failure instead of a hang.
    for (int i = 0; i < 1000 && readback.Poll() == EnvironmentReadback::kPending; ++i)
        window.device.PresentFrame();
    ASSERT_EQ(readback.Poll(), EnvironmentReadback::kReady);
    std::vector<Color> later(texels.size());
    readback.Finish(later[0].data());
    for (size_t i = 0; i < texels.size(); ++i)
        for (size_t channel = 0; channel < 4; ++channel)
            ASSERT_NEAR(later[i][channel], texels[i][channel], 0.002F) << i;
    // SolverEnvironment relies on this: a finished slot of its ring is used again.
    EXPECT_TRUE(readback.IsIdle());
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(EnvironmentLightingTest, ChangesAreNoticed)
{
    Material& sky = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kSky)), 0);
    Hash128 last;
    // Each call compares with the hash of the call before, so every expectation below is about the
    // changes made since the last one.
    const auto hasChanged = [&]
    {
        const Hash128 hash = ComputeEnvironmentLightingHash();
        return std::exchange(last, hash) != hash;
    };
    settings.SetAmbientMode(kAmbientFlat);
    settings.SetAmbientSkyColor(ColorRGBAf(0, 0, 0, 0.5F));
    // The first hash is compared with zero, which stands for no environment. Black light has a
    // hash of its own.
    EXPECT_TRUE(hasChanged());
    settings.SetAmbientSkyColor(ColorRGBAf(0, 0, 0, 1));
    EXPECT_FALSE(hasChanged()) << "both are black";
    // Flat ambient takes nothing from the ground colour, so it must not cause any work.
    settings.SetAmbientGroundColor(ColorRGBAf(1, 0, 0, 1));
    EXPECT_FALSE(hasChanged());
    settings.SetAmbientMode(kAmbientTrilight);
    EXPECT_TRUE(hasChanged());
    settings.SetAmbientMode(kAmbientSkybox);
    EXPECT_TRUE(hasChanged());
    settings.SetSkyboxMaterial(&sky);
    EXPECT_TRUE(hasChanged());
    EXPECT_FALSE(hasChanged());
    // The settings still name the same material, so the hash has to cover the material's
    // properties too.
    sky.SetColor(FastPropertyName("_Tint"), ColorRGBAf(1, 0, 0, 1));
    EXPECT_TRUE(hasChanged());
    settings.SetAmbientIntensity(0.5F);
    EXPECT_TRUE(hasChanged());
    EXPECT_EQ(ComputeMetaPassHash(nullptr), Hash128());
}
