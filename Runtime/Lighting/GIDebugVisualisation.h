#pragma once

#include <cstdint>

/// Shows scripts, object by object, what real-time global illumination works with.
// Provisional: there is no such illumination, so that no object is ever shown.
class GIDebugVisualisation
{
public:
    int32_t textureType = 3; ///< irradiance
    bool isPaused = false;

    /// Goes on to the next object by itself, every few seconds.
    void SetCycleMode(bool isOn) { m_IsCycling = isOn; }
    bool GetCycleMode() const { return m_IsCycling; }
    void CycleSkipInstances(int32_t count) {}
    void CycleSkipSystems(int32_t count) {}
    void ResetDebugTexture() {}

private:
    bool m_IsCycling = false;
};

/// Null before the engine starts and after it ends. Main thread only.
inline GIDebugVisualisation* GetGIDebugVisualisationPtr()
{
    static GIDebugVisualisation s_Visualisation;
    return &s_Visualisation;
}
