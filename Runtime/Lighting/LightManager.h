#pragma once

/// Knows all lights that shine. Main thread only.
// Provisional: there are none.
class LightManager
{
public:
    /// Lights follow their game objects.
    void UpdateChangedTransforms() {}
};

inline LightManager& GetLightManager()
{
    static LightManager s_Manager;
    return s_Manager;
}
