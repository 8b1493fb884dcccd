#pragma once

#include "Runtime/Player/LoadSceneMode.h"

class AwakeFromLoadQueue;
class RuntimeScene;

/// Makes a scene of the objects that were read for it, in place of the others or beside them: they awake all at once.
/// The flag is for those who listen to sceneAwake.
void IntegrateScene(RuntimeScene& scene, AwakeFromLoadQueue& loadedObjects, LoadSceneMode mode, uint8_t awakeFlag);

/// Destroys the game objects of all loaded scenes, save those that outlive scenes.
void ReplaceLoadedScenes();
