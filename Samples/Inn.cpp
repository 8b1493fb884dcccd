#include "Samples/Inn.h"

#include "Samples/Scenery.h"
#include "Tests/Support/GameData/ShaderSource.h"

using namespace GameData;

static constexpr float kFarAway = 300; // the street is still there

void AddInn(DataFolder& data, ObjectRef litShader)
{
    for (const char* const module : {"QuarnEngine.UIElementsModule.dll", "QuarnEngine.TextCoreFontEngineModule.dll"})
        data.assemblies.push_back({module, 2});
    data.AddShader(ReadShaderFile(SHADER_FOLDER "/UIToolkit.shader"));
    const ObjectRef script = data.AddScript("Inn", "Lanterns");
    Scene& inn = data.AddScene("Assets/Inn.quarn");
    Scenery scenery(inn, litShader);
    scenery.SetAmbientLight({0.25f, 0.2f, 0.18f});

    const Rgb wood = {0.4f, 0.25f, 0.14f}, plaster = {0.75f, 0.65f, 0.5f};
    scenery.AddBox("wall", {}, {0, 3, kFarAway + 3}, {24, 10, 0.2f}, plaster);
    scenery.AddBox("floor", {}, {0, -0.1f, kFarAway - 2}, {24, 0.2f, 10}, {0.3f, 0.2f, 0.13f});
    scenery.AddBox("counter", {}, {0, 0.5f, kFarAway}, {8, 1, 0.8f}, wood);
    scenery.AddBox("board", {}, {0, 1.05f, kFarAway}, {8.2f, 0.1f, 1}, {0.5f, 0.33f, 0.2f});
    scenery.AddBox("shelf", {}, {0, 2.9f, kFarAway + 2.7f}, {7, 0.1f, 0.5f}, wood);
    for (int i = 0; i < 14; ++i)
    {
        const float height = 0.5f + 0.07f * float(i * 5 % 7);
        const Rgb glass = {0.1f + 0.12f * float(i % 3), 0.35f - 0.08f * float(i % 4), 0.15f + 0.05f * float(i % 5)};
        scenery.AddBox("bottle", {}, {-3.25f + 0.5f * float(i), 2.95f + height / 2, kFarAway + 2.7f},
                       {0.2f, height, 0.2f}, glass);
    }
    scenery.AddBox("candle", {}, {-3, 1.3f, kFarAway}, {0.12f, 0.4f, 0.12f}, {0.9f, 0.88f, 0.8f});
    scenery.AddLamp({}, {-3, 1.8f, kFarAway - 0.3f}, {1, 0.7f, 0.4f}, 1.4f);
    scenery.AddLamp({}, {3, 2.6f, kFarAway - 3}, {1, 0.75f, 0.5f}, 1);
    AddScriptComponent(inn.objects, AddGameObject(inn.objects, "a menu"), script, {});
    scenery.AddCamera({0, 1.9f, kFarAway - 5}, {2, 0, 0})["m_Depth"] = 1.0f; // over the street
}
