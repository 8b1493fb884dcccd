/*
 * Builds the inn's interior from boxes, far from the street, with two lamps and a camera. The menu
 * is not modelled: its object carries nothing but a script, and AddInn also registers the UI
 * modules and the UI shader with the data folder.
 */
#include "Samples/Inn.h"

#include "GameData/ShaderSource.h"
#include "Samples/Scenery.h"

using namespace GameData;

static constexpr float kFarAway = 300; // away from the street, which stays loaded

void AddInn(DataFolder& data, ObjectRef litShader)
{
    for (const char* const module : {"QuarnEngine.UIElementsModule.dll", "QuarnEngine.TextCoreFontEngineModule.dll"})
        data.assemblies.push_back({module, 2});
    data.AddShader(ReadShaderFile(SHADER_FOLDER "/UIToolkit.shader"));
    const ObjectRef script = data.AddScript("Inn", "Lanterns");
    Scene& inn = data.AddScene("Assets/Inn.quarn");
    Scenery scenery(inn, litShader);
    scenery.SetAmbientLight({0.25F, 0.2F, 0.18F});

    const Rgb wood = {0.4F, 0.25F, 0.14F}, plaster = {0.75F, 0.65F, 0.5F};
    scenery.AddBox("wall", {}, {0, 3, kFarAway + 3}, {24, 10, 0.2F}, plaster);
    scenery.AddBox("floor", {}, {0, -0.1F, kFarAway - 2}, {24, 0.2F, 10}, {0.3F, 0.2F, 0.13F});
    scenery.AddBox("counter", {}, {0, 0.5F, kFarAway}, {8, 1, 0.8F}, wood);
    scenery.AddBox("board", {}, {0, 1.05F, kFarAway}, {8.2F, 0.1F, 1}, {0.5F, 0.33F, 0.2F});
    scenery.AddBox("shelf", {}, {0, 2.9F, kFarAway + 2.7F}, {7, 0.1F, 0.5F}, wood);
    for (int i = 0; i < 14; ++i)
    {
        // Multiplying by 5 modulo 7 scatters the heights between 0.5 and 0.92, and the colours
        // repeat with other periods, so neighbours differ. The shelf's top is at 2.9 + 0.05 =
        // 2.95; adding half the height stands each bottle on it.
        const float height = 0.5F + 0.07F * float(i * 5 % 7);
        const Rgb glass = {0.1F + 0.12F * float(i % 3), 0.35F - 0.08F * float(i % 4), 0.15F + 0.05F * float(i % 5)};
        scenery.AddBox("bottle", {}, {-3.25F + 0.5F * float(i), 2.95F + height / 2, kFarAway + 2.7F},
                       {0.2F, height, 0.2F}, glass);
    }
    scenery.AddBox("candle", {}, {-3, 1.3F, kFarAway}, {0.12F, 0.4F, 0.12F}, {0.9F, 0.88F, 0.8F});
    scenery.AddLamp({}, {-3, 1.8F, kFarAway - 0.3F}, {1, 0.7F, 0.4F}, 1.4F);
    scenery.AddLamp({}, {3, 2.6F, kFarAway - 3}, {1, 0.75F, 0.5F}, 1);
    AddScriptComponent(inn.objects, AddGameObject(inn.objects, "a menu"), script, {});
    scenery.AddCamera({0, 1.9F, kFarAway - 5}, {2, 0, 0})["m_Depth"] = 1.0F; // over the street
}
