#pragma once

#include "GameData/DataFolder.h"

#include <span>

/// Small scenes that show what files hold. `place` is a game object for what the kind is about.
struct SceneKind
{
    const char* name;
    void (*fill)(GameData::SerializedFile& scene, const GameData::GameObjectRef& place);
    const char* resource = nullptr; ///< which it reads from
};
std::span<const SceneKind> GetSceneKinds();

/// Adds the assets that these refer to outside of their file.
void AddWhatScenesNeed(GameData::DataFolder& data);
