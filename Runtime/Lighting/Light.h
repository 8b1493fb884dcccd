#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Lighting/SharedLightData.h"

class Flare;
class Texture;

/// Makes its game object a light source.
///
///     light.SetColor(ColorRGBAf(1, 0.8F, 0.6F, 1));
///     SharedObjectRef<const SharedLightData> data(&light.GetData());     // stays as it is while somebody holds it
///
/// All settings lie in its SharedLightData. Main thread only.
class Light : public Behaviour
{
    DECLARE_NATIVE_CLASS(Light, Behaviour, 108)
    DECLARE_OBJECT_TRANSFER()

public:
    Light(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();
    static void CleanupClass();

    void Reset() override;
    void CheckConsistency() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AddToManager() override;
    void RemoveFromManager() override;
    void MainThreadCleanup() override;

    /// The data, with the transform as the light manager has seen it last: see EnsureTransformUpToDate.
    const SharedLightData& GetData() const { return *m_Data; }
    void EnsureTransformUpToDate();
    /// Called by the light manager.
    void OnTransformChanged();

    /// The consequences of a change. Each includes those before it.
    enum Consequence
    {
        kStoreOnly,
        kTrack,    ///< those who watch objects hear of it
        kNotify,   ///< listeners of the light manager, too
        kRecompute ///< and what is drawn with follows
    };
    /// Changes a setting: `change` gets the data, which nobody else holds.
    template <class Change>
    void Modify(Consequence consequence, const Change& change)
    {
        change(GetWritableData());
        ReportChange(consequence);
    }

    void SetType(int32_t type);
    void SetShape(int32_t shape) { Set(&LightState::m_Shape, shape); }
    void SetColor(const ColorRGBAf& color) { Set(&LightState::m_Color, color); }
    void SetIntensity(float intensity) { Set(&LightState::m_Intensity, intensity < 0 ? 0 : intensity); }
    void SetRange(float range) { Set(&LightState::m_Range, range > 0 ? range : 0); }
    void SetSpotAngle(float degrees) { Set(&LightState::m_SpotAngle, degrees); }
    void SetInnerSpotAngle(float degrees) { Set(&LightState::m_InnerSpotAngle, degrees); }
    void SetCookieSize(float size) { Set(&LightState::m_CookieSize, size); }
    /// Sets a value, and brings all settings into their limits. Animations set values without regard to the limits; the
    /// next call corrects these, too.
    void SetLimited(float LightState::*field, float value);
    void SetColorTemperature(float kelvin) { Set(&LightState::m_ColorTemperature, kelvin); }
    void SetBounceIntensity(float intensity) { Set(&LightState::m_BounceIntensity, intensity, kNotify); }
    void SetDrawHalo(bool draw);
    void SetShadows(int32_t type) { SetShadow(&ShadowSettings::m_Type, type); }
    void SetShadowStrength(float strength);
    void SetShadowBias(float bias) { SetShadow(&ShadowSettings::m_Bias, bias); }
    void SetShadowNormalBias(float bias) { SetShadow(&ShadowSettings::m_NormalBias, bias); }
    void SetShadowNearPlane(float distance) { SetShadow(&ShadowSettings::m_NearPlane, distance); }
    /// Stores the results of baking. A light that is wholly baked leaves the manager's realtime lights.
    void SetBakingOutput(const LightBakingOutput& output);
    void SetCookie(Texture* texture);
    Texture* GetCookie() const;
    void SetFlare(Flare* flare);
    Flare* GetFlare() const;

    /// Updates the glow around the light, which the scene's settings make stronger or weaker.
    void UpdateHalo();
    /// Updates what lenses show of the light.
    void UpdateFlare();

    /// Call it after a change of the project's settings for lights.
    static void UpdateAll();

protected:
    ~Light() override;

private:
    friend class LightManager;

    SharedLightData& GetWritableData();
    void ReportChange(Consequence consequence);
    template <class T>
    void Set(T LightState::*field, const T& value, Consequence consequence = kRecompute)
    {
        Modify(consequence, [&](SharedLightData& data) { data.*field = value; });
    }
    template <class T>
    void SetShadow(T ShadowSettings::*field, const T& value)
    {
        Modify(kNotify, [&](SharedLightData& data) { data.m_Shadows.*field = value; });
    }
    void Recompute();
    void UpdateTransform();
    void UpdateCookie();
    ColorRGBAf GetShownColor() const; ///< as screens show it

    SharedLightData* m_Data;
    PPtr<Flare> m_Flare;
    bool m_IsInManager = false;
};
