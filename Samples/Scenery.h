#pragma once

#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"

#include <map>

using Float3 = std::array<float, 3>;
using Rgb = std::array<float, 3>;

/// Builds what is to be seen of a scene, out of boxes:
///
///     Scenery scenery(scene, litShader);
///     scenery.AddBox("house", root, {0, 2, 8}, {4, 4, 4}, {0.5F, 0.4F, 0.4F});
///     scenery.AddCamera({0, 2, -6}, {10, 0, 0});
///
/// Angles are in degrees, around x, y and z. It adds the scene's RenderSettings, too: a scene has them once.
class Scenery
{
public:
    Scenery(GameData::Scene& scene, GameData::ObjectRef litShader);

    /// Adds a box. Here and below, an empty `parent` is the top of the scene.
    GameData::GameObjectRef AddBox(const char* name, const GameData::GameObjectRef& parent, const Float3& position,
                                   const Float3& size, const Rgb& color, const Float3& angles = {});
    GameData::GameObjectRef AddBox(const char* name, const GameData::GameObjectRef& parent, const Float3& position,
                                   const Float3& size, GameData::ObjectRef material, const Float3& angles = {});

    /// An inactive box of size 1, for scripts to copy. Returns its renderer.
    GameData::ObjectRef AddPiece(const char* name, const Rgb& color);

    /// Adds a lamp that shines into all directions, and throws shadows. The air glows around it. Returns its light, to
    /// be changed. A script's field refers to that as `Reference("lamp", "Light", {0, lamp.pathID})`.
    GameData::StoredObject& AddLamp(const GameData::GameObjectRef& parent, const Float3& position, const Rgb& color,
                                    float intensity);
    /// Adds a puddle, which mirrors what stands around it when the scene begins. It stays black unless the quality
    /// level has "realtimeReflectionProbes".
    void AddPuddle(const GameData::GameObjectRef& parent, const Float3& position, const Float3& size);
    /// Sets the light that comes from everywhere, and throws no shadows.
    void SetAmbientLight(const Rgb& color);
    void AddSun(const Float3& angles, const Rgb& color, float intensity);
    /// The scene's settings, to be changed: the latest ones hold for the whole scene.
    GameData::StoredObject& Settings() { return m_Scene.objects[m_Settings]; }
    GameData::StoredObject& AddCamera(const Float3& position, const Float3& angles);
    /// A material with the picture that another camera sees.
    GameData::ObjectRef AddView(const Float3& position, const Float3& angles, int32_t width, int32_t height);

    /// A material of the scene, as its objects refer to it.
    GameData::ObjectRef AddMaterial(const char* name, GameData::ObjectRef shader, const Rgb& color,
                                    GameData::ObjectRef texture = {});
    /// A picture for materials: white, and less and less of it towards its edge.
    GameData::ObjectRef AddGlow();

private:
    GameData::ObjectRef GetPaint(const Rgb& color);

    GameData::Scene& m_Scene;
    const GameData::ObjectRef m_LitShader;
    const GameData::ObjectRef m_Cube;
    const GameData::ObjectRef m_Settings;
    std::map<Rgb, GameData::ObjectRef> m_Paints;
};
