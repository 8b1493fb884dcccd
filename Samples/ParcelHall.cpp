#include "Samples/ParcelHall.h"

#include "GameData/PhysicsComponents.h"
#include "GameData/ShaderSource.h"
#include "Samples/Scenery.h"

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
    scenery.SetAmbientLight({0.35F, 0.33F, 0.3F});
    const auto addSolid =
        [&](const char* name, const Float3& position, const Float3& size, const Rgb& color, const Float3& angles = {})
    {
        const GameObjectRef solid = scenery.AddBox(name, {}, position, size, color, angles);
        AddComponent(hall.objects, solid, BoxCollider());
        return solid;
    };
    const Rgb wood = {0.45F, 0.3F, 0.18F};
    addSolid("floor", {0, -0.5F, 0}, {24, 1, 10}, {0.4F, 0.38F, 0.35F});
    addSolid("wall", {0, 3, 3}, {24, 9, 0.2F}, {0.35F, 0.45F, 0.42F});
    addSolid("chute", {-3, 3.4F, 1}, {3.6F, 0.1F, 1.8F}, wood, {0, 0, -48});
    for (const float x : {-2.0F, 2.5F}) // of a bin
        addSolid("side", {x, 0.5F, 1}, {0.1F, 1, 2.6F}, wood);
    addSolid("front", {0.25F, 0.35F, -0.3F}, {4.5F, 0.7F, 0.1F}, wood);
    scenery.AddLamp({}, {1.5F, 4.5F, -2}, {1, 0.88F, 0.65F}, 4);
    scenery.AddCamera({0, 3.6F, -6}, {17, 0, 0});

    const GameObjectRef parcel = addSolid("a parcel", {-3.7F, 5.2F, 1}, {0.7F, 0.5F, 0.6F}, {0.75F, 0.58F, 0.38F});
    scenery.AddBox("string", parcel, {}, {0.1F, 1.04F, 1.04F}, {0.85F, 0.2F, 0.15F});
    hall.objects[parcel.gameObject]["m_IsActive"] = false;
    const ObjectRef sample = AddComponent(hall.objects, parcel, Rigidbody());
    AddScriptComponent(hall.objects, AddGameObject(hall.objects, "a clerk"), script,
                       {Reference("sample", "Rigidbody", sample)});
    return data;
}
