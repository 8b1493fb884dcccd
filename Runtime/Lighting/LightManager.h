#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

class Light;

/// Hears of all lights that shine.
class LightListener
{
public:
    virtual void OnLightAdded(Light& light) = 0;
    virtual void OnLightRemoved(Light& light) = 0;
    virtual void OnLightChanged(Light& light) = 0;

protected:
    ~LightListener() = default;
};

/// Knows all lights that shine: those that are enabled on active game objects. Main thread only.
class LightManager
{
public:
    LightManager();
    LightManager(const LightManager&) = delete;
    ~LightManager();

    /// The lights in the order in which they were switched on.
    const dynamic_array<Light*>& GetLights() const { return m_Lights; }
    /// The same without those that are only baked.
    const dynamic_array<Light*>& GetRealtimeLights() const { return m_RealtimeLights; }
    /// The lights of that type that shine on the layer.
    dynamic_array<Light*> GetLights(int32_t type, uint32_t layer) const;

    // Lights call these.

    void AddLight(Light& light);
    void RemoveLight(Light& light);
    void OnLightChanged(Light& light);
    void UpdateBakedState(Light& light);

    /// Moves all lights whose game objects have moved since the last time.
    void UpdateChangedTransforms();
    bool IsTransformUpToDate(const Light& light) const;
    /// Call it when textures were destroyed. Lights that had one as their cookie shine as if they had none; a texture
    /// that was only unloaded is loaded again.
    void ForgetDestroyedCookies();

    /// The listener is also told of lights that shine already, and when it is removed, that they are all gone.
    void AddListener(LightListener& listener);
    void RemoveListener(LightListener& listener);

private:
    dynamic_array<Light*> m_Lights{kMemManager};
    dynamic_array<Light*> m_RealtimeLights{kMemManager};
    dynamic_array<LightListener*> m_Listeners{kMemManager};
    TransformChangeSystemHandle m_TransformSystem;
};

LightManager& GetLightManager();
