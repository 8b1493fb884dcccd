#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstdint>

class GameObject;
class PhysicsSceneRecord;
struct PhysicsSettings;

// The physics scenes, by their handles. Nothing in one touches anything in another. The default one serves every scene
// of the game that has none of its own; it lasts as long as the physics module runs.
//
//     if (PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle))
//
// Jobs may look scenes up, too: making and releasing one waits for the queries.

constexpr uint32_t kNoPhysicsScene = 0xFFFFFFFF;

/// Makes a scene. Its handle is never used again.
uint32_t CreatePhysicsScene();
/// Releases a scene. If its step tells scripts something just now, it goes after that. Unknown handles, and that of the
/// default scene, do nothing.
void ReleasePhysicsScene(uint32_t handle);
uint32_t GetDefaultPhysicsScene(); ///< kNoPhysicsScene while there is no physics
PhysicsSceneRecord* GetPhysicsSceneRecord(uint32_t handle);

uint32_t GetPhysicsSceneOfGameObject(const GameObject& gameObject);
/// Finds the physics scene of a game object. Returns null when it is gone.
PhysicsSceneRecord* GetPhysicsSceneForGameObject(const GameObject& gameObject);
/// Finds the physics of a scene by the scene's handle. kNoPhysicsScene when there is no such scene.
uint32_t GetPhysicsSceneOfScene(int32_t sceneHandle);
/// Whether there is nothing in the scene. A scene that doesn't exist is empty, too.
bool IsPhysicsSceneEmpty(uint32_t handle);

/// All physics scenes, in the order in which they were made.
dynamic_array<PhysicsSceneRecord*> GetPhysicsScenes();
template <class Function>
void ForEachPhysicsScene(Function function)
{
    for (PhysicsSceneRecord* scene : GetPhysicsScenes())
        function(*scene);
}

/// Gives scenes without actors new PhysX scenes, with the present settings.
void RecreateEmptyPhysicsScenes();
void RecreateEmptyPhysicsScenes(const PhysicsSettings& settings);

void CreateDefaultPhysicsScene();
void ReleaseAllPhysicsScenes();
