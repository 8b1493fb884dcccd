#pragma once

#include "Tests/Support/LoadingSystem.h"

#include <string>

class GameObject;

/// What game objects need besides: the classes are initialised, messages arrive, and time is managed.
struct GameObjectSystem : LoadingSystem
{
    GameObjectSystem();
    ~GameObjectSystem();

    /// Its objects awake, and belong to no file. False when it cannot be loaded.
    static bool LoadScene(const char* file);

    /// Throws when there is none.
    static GameObject& FindGameObject(const std::string& name);
};
