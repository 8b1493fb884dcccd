/*
 * Builds a small room whose floor and stove exchange light at run time, with a present, a sun and
 * sparks that wait for a fire. BouncingLight gathers the data for this: each Add makes a visible
 * quad and enters it in the scene's lightmap settings, and Finish closes the settings and returns
 * the files that belong to them. AddHome must therefore add its surfaces first and store the files
 * last.
 */
#include "Samples/Home.h"

#include "GameData/EngineValues.h"
#include "GameData/Illumination.h"
#include "GameData/Lighting.h"
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Particles.h"
#include "GameData/Texture.h"
#include "Samples/Scenery.h"

using namespace GameData;

namespace
{
/// Surfaces between which light goes to and fro. Their lightmaps lie side by side in one picture.
class BouncingLight
{
public:
    // The settings are kept here, outside the scene, because each Add still extends them. The
    // asset switches realtime lightmaps on for them.
    explicit BouncingLight(Scene& scene) : m_Scene(scene), m_Settings(LightmapSettings())
    {
        StoredObject lighting = LightingSettings();
        lighting["m_EnableRealtimeLightmaps"] = true;
        m_Settings["m_LightingSettings"] = scene.AddAsset(std::move(lighting));
    }

    // Call it at most kMost times: the atlas is 2 * 16 = 32 texels wide and has no room for a
    // third surface. The size is set before anything else, so that hashes, quad and files describe
    // the same surface.
    void Add(LitRectangle surface, ObjectRef material)
    {
        surface.width = surface.height = kSize;
        const auto index = int32_t(m_Surfaces.size());
        // From the middle of the first texel to that of the last: beyond them begin others.
        const auto atlasSize = float(kMost * kSize);
        // Scale, then offset. Both scales are 15 / 32; the second surface starts at 16.5 / 32 and
        // ends at 31.5 / 32, the middle of the last texel.
        const std::array<float, 4> place = {(kSize - 1) / atlasSize, (kSize - 1) / atlasSize,
                                            (float(index * kSize) + 0.5F) / atlasSize, 0.5F / atlasSize};
        StoredObject renderer = MeshRenderer({material});
        renderer["m_LightmapIndexDynamic"] = 0;
        renderer["m_LightmapTilingOffsetDynamic"] = place;
        // The object gets no position, because the vertices already hold the place in the room.
        const GameObjectRef object = AddGameObject(m_Scene.objects, surface.name);
        AddComponent(m_Scene.objects, object, MeshFilter(m_Scene.AddAsset(Mesh(MakeQuad(surface)))));

        Field& mapping = m_Settings["m_EnlightenSceneMapping"];
        // Renderer and system are appended together, one of each per surface, so the same index
        // serves as systemId and rendererIndex. Skipping one of the two would shift the links of
        // later surfaces.
        Field& entry = mapping["m_Renderers"].Append();
        entry["renderer"] = AddComponent(m_Scene.objects, object, std::move(renderer));
        entry["dynamicLightmapSTInSystem"] = {1, 1, 0, 0};
        entry["systemId"] = index;
        entry["instanceHash"] = Hash("instanceHash", surface.SurfaceGuid());
        Field& system = mapping["m_Systems"].Append();
        system["rendererIndex"] = index;
        system["rendererSize"] = 1;
        system["atlasOffsetX"] = index * kSize;
        system["inputSystemHash"] = Hash("inputSystemHash", surface.SystemGuid());
        system["radiositySystemHash"] = Hash("radiositySystemHash", surface.DataHash());
        m_Surfaces.push_back(surface);
    }

    /// When all surfaces are there. Returns the files that the scene needs.
    std::map<std::string, std::string> Finish()
    {
        // Needs at least one surface, as the first one's hash stands for the atlas. It can run
        // just once, since it moves the settings into the scene.
        Field& atlas = m_Settings["m_EnlightenSceneMapping"]["m_SystemAtlases"].Append();
        atlas["atlasSize"] = kMost * kSize;
        atlas["atlasHash"] = Hash("atlasHash", m_Surfaces[0].DataHash());
        m_Scene.objects.Add(std::move(m_Settings));
        return Illumination(m_Surfaces);
    }

private:
    static constexpr int kMost = 2, kSize = 16; // of a lightmap

    static MeshDescription MakeQuad(const LitRectangle& surface)
    {
        MeshDescription quad{.name = surface.name, .subMeshes = {{0, 1, 2, 0, 2, 3}}, .hasLightmap = true};
        // The corners go round the quad, and the six indices cut it along the diagonal from the
        // first to the third. For the floor, (1, 1) gives (-1.8 + 4, -0.5, -2 + 4) = (2.2, -0.5,
        // 2).
        for (const std::array<float, 2> place : {std::array{0.0F, 0.0F}, {0, 1}, {1, 1}, {1, 0}})
        {
            MeshVertex& vertex = quad.vertices.emplace_back(MeshVertex{.normal = surface.Normal(), .texture = place});
            for (size_t i = 0; i < 3; ++i)
                vertex.position[i] = surface.corner[i] + surface.columns[i] * place[0] + surface.rows[i] * place[1];
        }
        return quad;
    }

    Scene& m_Scene;
    StoredObject m_Settings;
    std::vector<LitRectangle> m_Surfaces;
};
} // namespace

/// Adds sparks that rise from the stove into the room. They are inactive until there is a fire.
static void AddSparks(Scene& home, ObjectRef litShader)
{
    StoredObject sparks = ParticleSystem();
    // Once activated, the system starts as if it had already run, with the stream in full flight.
    // At 80 a second and a mean life of one second, about 80 sparks are in the air.
    sparks["prewarm"] = true;
    Field& birth = sparks["InitialModule"];
    SetCurve(birth["startLifetime"], 0.5F, 1.5F);
    SetCurve(birth["startSpeed"], 0.5F, 1.5F);
    SetCurve(birth["startSize"], 0.01F, 0.04F);
    sparks["EmissionModule"]["rateOverTime"]["scalar"] = 80.0F;
    sparks["ShapeModule"]["m_Rotation"]["x"] = -50.0F;
    sparks["ShapeModule"]["m_Rotation"]["y"] = 90.0F;
    const ObjectRef glow =
        home.sharedAssets.Add(Material({.name = "sparks",
                                        .shader = litShader,
                                        .colors = {{"_Color", {0, 0, 0, 1}}, {"_EmissionColor", {1, 0.5F, 0.1F, 1}}}}));

    const GameObjectRef hearth = AddGameObject(home.objects, "hearth", {.position = {-1.7F, -0.4F, 0}});
    const GameObjectRef source = AddGameObject(home.objects, "sparks", {.parent = hearth, .isActive = false});
    AddComponent(home.objects, source, std::move(sparks));
    // The material was added to the shared assets, while the renderer lies in the scene, so the
    // reference has to be converted.
    StoredObject renderer = ParticleSystemRenderer(FromScene(glow));
    renderer["m_CastShadows"] = uint8_t(0);
    AddComponent(home.objects, source, std::move(renderer));
}

void AddHome(DataFolder& data, ObjectRef litShader)
{
    Scene& home = data.AddScene("Assets/Home.quarn");
    Scenery scenery(home, litShader);
    // Without ambient light, what the sun doesn't reach is lit by the bounces alone, and the red
    // from the tiles can be seen.
    scenery.Settings()["m_AmbientSkyColor"] = {0, 0, 0, 1};
    AddGameObject(home.objects, "Bed");
    constexpr char kPaper[] = "\xFF\xA0\x28\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x3C\xB4\x4B\xFF";
    constexpr int32_t kNoSmoothing = 0;
    // The length is given as 2 * 2 * 4 = 16 bytes, which leaves out the literal's closing zero.
    const ObjectRef paper = home.sharedAssets.Add(
        Texture2D({.name = "paper", .width = 2, .height = 2, .pixels = {kPaper, 16}, .filterMode = kNoSmoothing}));
    scenery.AddBox("present", {}, {0, 0, 0}, {1, 1, 1}, scenery.AddMaterial("paper", litShader, {1, 1, 1}, paper),
                   {0, 30, 0});
    scenery.AddSun({50, -30, 0}, {1, 1, 1}, 1);
    scenery.AddCamera({0, 1.5F, -3}, {25, 0, 0});

    BouncingLight light(home);
    // Both quads start at the same corner: the floor spreads along x and z, the stove rises from
    // the floor's left edge.
    light.Add({"floor", {-1.8F, -0.5F, -2}, {4, 0, 0}, {0, 0, 4}},
              scenery.AddMaterial("boards", litShader, {0.8F, 0.8F, 0.8F}));
    light.Add({"stove", {-1.8F, -0.5F, -2}, {0, 0, 4}, {0, 2.5F, 0}},
              scenery.AddMaterial("tiles", litShader, {0.9F, 0.15F, 0.1F}));
    AddSparks(home, litShader);
    // The map is a temporary, so its bytes can be moved out rather than copied.
    for (auto& [path, bytes] : light.Finish())
        data.resources["Assets/GI/Home/" + path] = std::move(bytes);
}
