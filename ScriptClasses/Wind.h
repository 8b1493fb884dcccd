#pragma once

#include "ScriptClasses/QuarnEngine.h"

/// What lets trees sway:
///
///     auto* wind = gameObject->AddComponent<WindZone>();
///     wind->SetMain(2);
namespace QuarnEngine
{

enum class WindZoneMode : int32_t
{
    Directional, ///< along the forward axis, everywhere
    Spherical    ///< away from the game object, up to the radius
};

#define CALL "QuarnEngine.WindZone::"
struct WindZone : Behaviour
{
    WindZone() {}

    WindZoneMode GetMode() { return CallEngine<CALL "get_mode", WindZoneMode>(this); }
    void SetMode(WindZoneMode value) { CallEngine<CALL "set_mode">(this, value); }
    float GetRadius() { return CallEngine<CALL "get_radius", float>(this); }
    void SetRadius(float value) { CallEngine<CALL "set_radius">(this, value); }
    float GetMain() { return CallEngine<CALL "get_windMain", float>(this); }
    void SetMain(float value) { CallEngine<CALL "set_windMain">(this, value); }
    float GetTurbulence() { return CallEngine<CALL "get_windTurbulence", float>(this); }
    void SetTurbulence(float value) { CallEngine<CALL "set_windTurbulence">(this, value); }
    float GetPulseMagnitude() { return CallEngine<CALL "get_windPulseMagnitude", float>(this); }
    void SetPulseMagnitude(float value) { CallEngine<CALL "set_windPulseMagnitude">(this, value); }
    float GetPulseFrequency() { return CallEngine<CALL "get_windPulseFrequency", float>(this); }
    void SetPulseFrequency(float value) { CallEngine<CALL "set_windPulseFrequency">(this, value); }
};
#undef CALL

/// Lets the renderer beside it sway in the wind.
struct Tree : Component
{
    Tree() {}

    Object* GetData() { return CallEngine<"QuarnEngine.Tree::get_data", Object*>(this); } ///< null: games have none
    void SetData(Object* value) { CallEngine<"QuarnEngine.Tree::set_data">(this, value); }
    bool HasSpeedTreeWind() { return CallEngine<"QuarnEngine.Tree::get_hasSpeedTreeWind", bool>(this); }
};

} // namespace QuarnEngine
