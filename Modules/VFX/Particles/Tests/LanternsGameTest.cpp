#include "GameData/ComputeShader.h"
#include "GameData/Material.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Modules/VFX/Particles/Tests/ParticleEffect.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <gmock/gmock.h>

/// A whole game: its manager, the effect and its shaders come from files.
TEST(LanternsGameTest, LightsThem)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const std::string folder = TEST_KERNELS "/";

    AddVFXManager(game.data, EFFECT_SHADERS);
    const GameData::ObjectRef shader = game.data.AddShader(GameData::ReadShaderFile(folder + "Lanterns.shader"));
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Street.quarn").objects;
    const auto addKernel = [&](const std::string& name)
    { return scene.Add(GameData::ComputeShader(name, GameData::ReadComputeFile(folder + name + ".compute"))); };
    ParticleEffect effect(60);
    effect.AddLanterns(addKernel("LanternsInit"), addKernel("LanternsUpdate"),
                       scene.Add(GameData::Material({.name = "Lanterns", .shader = shader})));
    const GameData::GameObjectRef street = AddGameObject(scene, "Street");
    AddBehaviour(scene, street, GameData::VisualEffect(scene.Add(effect.stored)));
    AddScriptComponent(scene, street, game.data.AddScript("Lamplighter", "Game"), {});
    GameData::StoredObject camera = GameData::OrthographicCamera(4);
    camera["m_HDR"] = false; // draws into the window itself
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {4, 4, -5}}), std::move(camera));

    const std::string window = "-logfile - -screen-fullscreen 0 -screen-width 320 -screen-height 320 -force-glcore";
    for (const char* threads : {"force-gfx-direct", "force-gfx-mt"})
    {
        game.data.bootConfig = {{threads, ""}};
        ASSERT_EQ(game.Play(window + " -force-glcore43"), 7) << game.output;
        EXPECT_THAT(game.output, testing::HasSubstr("40 lanterns after 0.66"));
        const Picture picture = Picture::Load(game.folder / "Lanterns.png");
        const auto getPixel = [&](size_t x, size_t y) // from the lower left
        {
            const uint8_t* const pixel = &picture.rows.at(((picture.height - 1 - y) * picture.width + x) * 4);
            return std::array{pixel[0], pixel[1], pixel[2]};
        };
        for (size_t row = 0; row < 8; ++row)
            EXPECT_EQ(getPixel(15, row * 40 + 15) != getPixel(35, row * 40 + 15), row < 5) << threads << ' ' << row;
    }

    // Without a device that computes there are none.
    EXPECT_EQ(game.Play(window), 7) << game.output;
    EXPECT_THAT(game.output, testing::HasSubstr("0 lanterns"));
    EXPECT_THAT(game.output, testing::HasSubstr("Invalid VFX Particle System. It is skipped."));
}
