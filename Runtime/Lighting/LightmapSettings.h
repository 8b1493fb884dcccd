#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"

/// What of a scene takes part in real-time global illumination.
// Provisional: nothing does.
struct EnlightenSceneMapping
{
};

/// How the lighting of scenes was baked. Several may share it.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class LightingSettings : public NamedObject
{
    DECLARE_NATIVE_CLASS(LightingSettings, NamedObject, 850595691)

public:
    using NamedObject::NamedObject;

    bool GetRealtimeGI() const { return false; }
    bool GetUsingShadowmask() const { return false; }
};
/// Those of the active scene; null without any.
inline const LightingSettings* GetLightingSettings()
{
    return nullptr;
}

/// The baked lighting of a scene.
// Provisional: has no data, and is not registered: no scene has one.
class LightmapSettings : public LevelGameManager
{
    DECLARE_NATIVE_CLASS(LightmapSettings, LevelGameManager, 157)

public:
    using LevelGameManager::LevelGameManager;

    const EnlightenSceneMapping& GetEnlightenSceneMapping() const { return m_EnlightenSceneMapping; }
    const PPtr<LightingSettings>& GetLightingSettings() const { return m_LightingSettings; }

private:
    EnlightenSceneMapping m_EnlightenSceneMapping;
    PPtr<LightingSettings> m_LightingSettings;
};
