#pragma once

#include "Runtime/Player/LoadSceneMode.h"

class RuntimeScene;
struct NativeTypeRecord;

/// Destroys the game objects of all loaded scenes, save those that outlive scenes.
void ReplaceLoadedScenes();

/// Once the objects of a scene that replaced the others are awake: the engine lets go of what belonged to them, and
/// everybody hears of the new one.
void NotifySceneLoaded(RuntimeScene& scene, LoadSceneMode mode);

/// No game object, no component and no manager of the scene.
bool IsPlainAssetType(const NativeTypeRecord& type);
