#include "Samples/ParcelHall.h"

#include "Samples/Scenery.h"
#include "Tests/Support/GameData/PhysicsComponents.h"
#include "Tests/Support/GameData/ShaderSource.h"

using namespace GameData;

static StoredObject MakeOnlineServices(const std::string& headOffice)
{
    StoredObject services = DefaultQuarnConnectSettings();
    services["m_Enabled"] = true;
    services["m_ConfigUrl"] = headOffice + "/config";
    services["m_EventUrl"] = headOffice + "/events";
    services["QuarnAnalyticsSettings"]["m_Enabled"] = true;
    services["CrashReportingSettings"]["m_Enabled"] = true;
    services["CrashReportingSettings"]["m_EventUrl"] = headOffice;
    return services;
}

DataFolder MakeParcelHall(const std::string& headOffice)
{
    DataFolder data;
    data.assemblies.push_back({"QuarnEngine.QuarnAnalyticsModule.dll", 2});
    data.Manager("PlayerSettings")["cloudProjectId"] = "parcels";
    data.managers.push_back(MakeOnlineServices(headOffice));

    data.AddShader(ReadShaderFile(SHADER_FOLDER "/BlitCopy.shader"));
    const ObjectRef litShader = data.AddShader(ReadShaderFile(SAMPLE_SHADER_FOLDER "/Lit.shader"));
    const ObjectRef script = data.AddScript("ParcelHall", "Lanterns");
    Scene& hall = data.AddScene("Assets/ParcelHall.quarn");
    Scenery scenery(hall, litShader);
    scenery.SetAmbientLight({0.35f, 0.33f, 0.3f});
    const auto addSolid =
        [&](const char* name, const Float3& position, const Float3& size, const Rgb& color, const Float3& angles = {})
    {
        const GameObjectRef solid = scenery.AddBox(name, {}, position, size, color, angles);
        AddComponent(hall.objects, solid, BoxCollider());
        return solid;
    };
    const Rgb wood = {0.45f, 0.3f, 0.18f};
    addSolid("floor", {0, -0.5f, 0}, {24, 1, 10}, {0.4f, 0.38f, 0.35f});
    addSolid("wall", {0, 3, 3}, {24, 9, 0.2f}, {0.35f, 0.45f, 0.42f});
    addSolid("chute", {-3, 3.4f, 1}, {3.6f, 0.1f, 1.8f}, wood, {0, 0, -48});
    for (const float x : {-2.0f, 2.5f}) // of a bin
        addSolid("side", {x, 0.5f, 1}, {0.1f, 1, 2.6f}, wood);
    addSolid("front", {0.25f, 0.35f, -0.3f}, {4.5f, 0.7f, 0.1f}, wood);
    scenery.AddLamp({}, {1.5f, 4.5f, -2}, {1, 0.88f, 0.65f}, 4);
    scenery.AddCamera({0, 3.6f, -6}, {17, 0, 0});

    const GameObjectRef parcel = addSolid("a parcel", {-3.7f, 5.2f, 1}, {0.7f, 0.5f, 0.6f}, {0.75f, 0.58f, 0.38f});
    scenery.AddBox("string", parcel, {}, {0.1f, 1.04f, 1.04f}, {0.85f, 0.2f, 0.15f});
    hall.objects[parcel.gameObject]["m_IsActive"] = false;
    const ObjectRef sample = AddComponent(hall.objects, parcel, Rigidbody());
    AddScriptComponent(hall.objects, AddGameObject(hall.objects, "a clerk"), script,
                       {Reference("sample", "Rigidbody", sample)});
    return data;
}
