#include "Samples/Scenery.h"

#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Texture.h"

#include <algorithm>
#include <cmath>

using namespace GameData;

Scenery::Scenery(Scene& scene, ObjectRef litShader)
    : m_Scene(scene)
    , m_LitShader(litShader)
    , m_Cube(scene.AddAsset(Mesh(CubeMesh())))
    , m_Settings(scene.objects.Add(RenderSettings()))
{
}

ObjectRef Scenery::AddMaterial(const char* name, ObjectRef shader, const Rgb& color, ObjectRef texture)
{
    return m_Scene.AddAsset(Material({.name = name,
                                      .shader = shader,
                                      .textures = {{"_MainTex", {texture}}},
                                      .colors = {{"_Color", {color[0], color[1], color[2], 1}}},
                                      .isInstanced = true}));
}

ObjectRef Scenery::AddGlow()
{
    constexpr int kSize = 32;
    std::string pixels;
    for (int i = 0; i < kSize * kSize; ++i)
    {
        const float distance = std::hypot(float(i % kSize) - 15.5F, float(i / kSize) - 15.5F) / 15.5F;
        pixels.append(3, '\xFF');
        pixels += char(uint8_t(255 * std::clamp(1.6F * (1 - distance), 0.0F, 1.0F)));
    }
    return m_Scene.sharedAssets.Add(
        Texture2D({.name = "glow", .width = kSize, .height = kSize, .pixels = std::move(pixels)}));
}

ObjectRef Scenery::GetPaint(const Rgb& color)
{
    ObjectRef& paint = m_Paints[color];
    if (paint.pathID == 0)
        paint = AddMaterial("paint", m_LitShader, color);
    return paint;
}

GameObjectRef Scenery::AddBox(const char* name, const GameObjectRef& parent, const Float3& position, const Float3& size,
                              const Rgb& color, const Float3& angles)
{
    return AddBox(name, parent, position, size, GetPaint(color), angles);
}

GameObjectRef Scenery::AddBox(const char* name, const GameObjectRef& parent, const Float3& position, const Float3& size,
                              ObjectRef material, const Float3& angles)
{
    const GameObjectRef box = AddGameObject(
        m_Scene.objects, name, {.parent = parent, .position = position, .rotation = Euler(angles), .scale = size});
    AddComponent(m_Scene.objects, box, MeshFilter(m_Cube));
    AddComponent(m_Scene.objects, box, MeshRenderer({material}));
    return box;
}

ObjectRef Scenery::AddPiece(const char* name, const Rgb& color)
{
    const GameObjectRef piece = AddGameObject(m_Scene.objects, name, {.isActive = false});
    AddComponent(m_Scene.objects, piece, MeshFilter(m_Cube));
    return AddComponent(m_Scene.objects, piece, MeshRenderer({GetPaint(color)}));
}

static StoredObject MakeLight(int32_t type, const Rgb& color, float intensity)
{
    constexpr int32_t kHardShadows = 1;
    StoredObject light = Light();
    light["m_Type"] = type;
    light["m_Color"] = {color[0], color[1], color[2], 1};
    light["m_Intensity"] = intensity;
    light["m_Shadows"]["m_Type"] = kHardShadows;
    return light;
}

StoredObject& Scenery::AddLamp(const GameObjectRef& parent, const Float3& position, const Rgb& color, float intensity)
{
    constexpr int32_t kPoint = 2;
    StoredObject light = MakeLight(kPoint, color, intensity);
    light["m_DrawHalo"] = true;
    const GameObjectRef lamp = AddGameObject(m_Scene.objects, "light", {.parent = parent, .position = position});
    return m_Scene.objects[AddBehaviour(m_Scene.objects, lamp, std::move(light))];
}

void Scenery::AddPuddle(const GameObjectRef& parent, const Float3& position, const Float3& size)
{
    const ObjectRef water = m_Scene.AddAsset(Material({.name = "water",
                                                       .shader = m_LitShader,
                                                       .floats = {{"_Mirror", 0.6F}},
                                                       .colors = {{"_Color", {0.05F, 0.06F, 0.08F, 1}}},
                                                       .isInstanced = true}));
    const GameObjectRef puddle = AddBox("puddle", parent, position, size, water);
    constexpr int32_t kRealtime = 1;
    StoredObject probe = ReflectionProbe();
    probe["m_Mode"] = kRealtime;
    probe["m_Resolution"] = 256;
    probe["m_BoxProjection"] = true;
    probe["m_BoxSize"] = {20, 8, 12}; // as far as the houses
    probe["m_BoxOffset"] = {0, 3.9F, 0};
    AddBehaviour(m_Scene.objects, puddle, std::move(probe));
}

void Scenery::SetAmbientLight(const Rgb& color)
{
    constexpr int32_t kFlat = 3;
    Settings()["m_AmbientMode"] = kFlat;
    Settings()["m_AmbientSkyColor"] = {color[0], color[1], color[2], 1};
}

void Scenery::AddSun(const Float3& angles, const Rgb& color, float intensity)
{
    constexpr int32_t kDirectional = 1;
    AddBehaviour(m_Scene.objects, AddGameObject(m_Scene.objects, "sun", {.rotation = Euler(angles)}),
                 MakeLight(kDirectional, color, intensity));
}

StoredObject& Scenery::AddCamera(const Float3& position, const Float3& angles)
{
    const GameObjectRef eye = AddGameObject(m_Scene.objects, "eye", {.position = position, .rotation = Euler(angles)});
    return m_Scene.objects[AddBehaviour(m_Scene.objects, eye, Camera())];
}

ObjectRef Scenery::AddView(const Float3& position, const Float3& angles, int32_t width, int32_t height)
{
    const ObjectRef picture = m_Scene.AddAsset(RenderTexture("view", width, height));
    AddCamera(position, angles)["m_TargetTexture"] = picture;
    return AddMaterial("view", m_LitShader, {1, 1, 1}, {0, picture.pathID});
}
