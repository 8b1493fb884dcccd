#pragma once

#include "GameData/SerializedFile.h"

// Components as the engine makes them, for AddBehaviour() and AddComponent():
//
//     StoredObject sun = Light();
//     sun["m_Type"] = 1;
//     AddBehaviour(file, AddGameObject(file, "Sun"), std::move(sun));

namespace GameData
{

// --- Behaviours ---

StoredObject Camera();
StoredObject OrthographicCamera(float size); ///< half the height of what it sees
StoredObject Light();
StoredObject ReflectionProbe(); ///< baked, and without a texture
StoredObject LightProbeProxyVolume();
StoredObject SortingGroup();
StoredObject Animator(ObjectRef controller = {}, ObjectRef avatar = {}); ///< only humans need an avatar
/// Plays a script's PlayableAsset from the scene's start on. What its tracks move is bound to them here:
///
///     Field& binding = director["m_SceneBindings"].Append();
///     binding["key"] = track;
///     binding["value"] = hero;
StoredObject PlayableDirector(ObjectRef asset = {});

// --- Other components ---

StoredObject MeshFilter(ObjectRef mesh = {});
StoredObject MeshRenderer(const std::vector<ObjectRef>& materials = {{}});
StoredObject SkinnedMeshRenderer(ObjectRef mesh = {}, const std::vector<ObjectRef>& materials = {{}});
StoredObject SpriteRenderer(ObjectRef sprite = {}, ObjectRef material = {});
StoredObject SpriteMask(ObjectRef sprite = {}, ObjectRef material = {});

/// The fields that every renderer stores behind its game object.
std::vector<Field> RendererFields(const std::vector<ObjectRef>& materials = {{}});

/// The settings of a scene. Not a component: add it to the scene's objects as it is.
StoredObject RenderSettings();

/// Adds the fields that stand before a component's own. AddBehaviour() and AddComponent() do this, too.
StoredObject AsComponent(StoredObject component, ObjectRef owner = {});
StoredObject AsBehaviour(StoredObject behaviour, ObjectRef owner = {}, bool isEnabled = true);

} // namespace GameData
