#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"

/// The settings with which the lighting of scenes was baked, and those for the part that is computed while the game
/// runs. An asset that several scenes may share:
///
///     if (GetLightingSettings().GetUsingShadowmask())      // those of the active scene; see LightmapSettings.h
///
/// Main thread only.
class LightingSettings : public NamedObject
{
    DECLARE_NATIVE_CLASS(LightingSettings, NamedObject, 850595691)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;
    static void InitializeClass();
    static void PostInitializeClass();
    static void CleanupClass();

    /// The settings of scenes that have none. Null before graphics start.
    static LightingSettings* GetDefault();

    void Reset() override;

    bool GetBakedGI() const { return m_EnableBakedLightmaps; }
    void SetBakedGI(bool isOn) { Set(m_EnableBakedLightmaps, isOn); }
    bool GetRealtimeGI() const { return m_EnableRealtimeLightmaps; }
    void SetRealtimeGI(bool isOn) { Set(m_EnableRealtimeLightmaps, isOn); }
    bool GetRealtimeEnvironmentLighting() const { return m_RealtimeEnvironmentLighting; }
    void SetRealtimeEnvironmentLighting(bool isOn) { Set(m_RealtimeEnvironmentLighting, isOn); }
    /// The baked shadows of mixed lights lie in textures of their own.
    bool GetUsingShadowmask() const { return m_UsingShadowmask; }

    // How global illumination treats light that bounces. Each value is kept in its limits.
    float GetBounceScale() const { return m_BounceScale; }
    void SetBounceScale(float scale) { Set(m_BounceScale, Limit(scale, 0, 10)); }
    float GetAlbedoBoost() const { return m_AlbedoBoost; }
    void SetAlbedoBoost(float boost) { Set(m_AlbedoBoost, Limit(boost, 1, 10)); }
    float GetIndirectOutputScale() const { return m_IndirectOutputScale; }
    void SetIndirectOutputScale(float scale) { Set(m_IndirectOutputScale, Limit(scale, 0, 5)); }

private:
    static float Limit(float value, float low, float high)
    {
        const float limited = value < high ? value : high;
        return limited < low ? low : limited;
    }
    template <class T>
    void Set(T& field, T value)
    {
        if (field == value)
            return;
        field = value;
        ReportObjectChanged(this);
    }

    int32_t m_GIWorkflowMode = 1; // the player doesn't use it
    bool m_EnableBakedLightmaps = true;
    bool m_EnableRealtimeLightmaps = false;
    bool m_RealtimeEnvironmentLighting = true;
    float m_BounceScale = 1;
    float m_AlbedoBoost = 1;
    float m_IndirectOutputScale = 1;
    bool m_UsingShadowmask = true;
};
