#pragma once

#include "Runtime/Player/LoadSceneMode.h"

class AwakeFromLoadQueue;
class RuntimeScene;
struct NativeTypeRecord;

/// Destroys the game objects of all loaded scenes, save those that outlive scenes.
void ReplaceLoadedScenes();

/// Once the objects of a scene that replaced the others are awake: the engine lets go of what belonged to them, and
/// everybody hears of the new one.
void NotifySceneLoaded(RuntimeScene& scene, LoadSceneMode mode);

/// Makes a scene of the objects that were read for it, in place of the others or beside them: they awake all at once.
/// The flag is for those who listen to sceneAwake.
void IntegrateScene(RuntimeScene& scene, AwakeFromLoadQueue& loadedObjects, LoadSceneMode mode, uint8_t awakeFlag);

/// No game object, no component and no manager of the scene.
bool IsPlainAssetType(const NativeTypeRecord& type);
