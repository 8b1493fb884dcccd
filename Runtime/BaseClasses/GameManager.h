#pragma once

#include "Runtime/BaseClasses/Object.h"

/// A service or a group of settings that exists once, in a slot of the manager context. Its name is that of its class.
class GameManager : public Object
{
    DECLARE_NATIVE_CLASS(GameManager, Object, 9)

public:
    using Object::Object;

    void MainThreadCleanup() override;
    const char* GetName() const override { return GetType().className; }

    virtual bool ShouldBeLoaded() { return true; }
};

/// A manager that is loaded once, from "globalgamemanagers".
class GlobalGameManager : public GameManager
{
    DECLARE_NATIVE_CLASS(GlobalGameManager, GameManager, 6)

public:
    using GameManager::GameManager;
};

/// A manager that every scene brings along.
class LevelGameManager : public GameManager
{
    DECLARE_NATIVE_CLASS(LevelGameManager, GameManager, 3)

public:
    using GameManager::GameManager;
};
