#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/GameCode/Behaviour.h"

/// A script on a game object, or a script asset.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class MonoBehaviour : public Behaviour
{
    DECLARE_NATIVE_CLASS(MonoBehaviour, Behaviour, 114)

public:
    using Behaviour::Behaviour;

    void AddToManager() override {}
    void RemoveFromManager() override {}

    bool IsDestroying() const { return false; }
    core::string GetScriptClassName() const { return {}; }
    ScriptingClassPtr GetScriptClass() const { return nullptr; }
};
