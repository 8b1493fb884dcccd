#pragma once

#include "Runtime/Camera/TemporaryTargetMap.h"
#include "Runtime/Lighting/Culling/ForwardLights.h"
#include "Runtime/Lighting/Shadows/ShadowMap.h"

class Camera;
class RenderLoopContext;

/// The shadow maps that one run of the forward loop needs: those of lights whose shadows may fall on what it draws.
///
///     shadows.AddReceivers(lighting, lights, bounds, hasShadowedPasses);   // for each object
///     shadows.Prepare();
///     ...                                                                  // jobs share out the casters meanwhile
///     shadows.Render(flags);
///     shadows.Apply(light, lightContext);                                  // by those who draw, on any thread
class ForwardShadows
{
public:
    /// Only those who add receivers need the cull.
    ForwardShadows(const RenderLoopContext& context, const CullResults* cull);

    /// Adds the object to what the shadows of its lights fall on. Returns whether shadows fall on it at all.
    bool AddReceivers(const ForwardObjectLighting& lighting, const dynamic_array<ForwardLight>& lights,
                      const RenderNode& node, bool hasShadowedPasses);
    /// Adds what one light throws shadows on, for callers that know it.
    void AddReceivers(const ActiveLight& light, const MinMaxAABB& bounds);
    void Prepare();
    bool HasMapsToRender() const;
    /// Sets up the camera again with the CameraRenderFlags if there are any.
    void Render(uint32_t setupFlags);

    /// Tells shaders where the shadows of the light are. Without a light, they look for none.
    void Apply(const ActiveLight* light, const LightShaderContext& context) const;

private:
    /// The shadow of one light on what the loop draws.
    struct LightShadow
    {
        const ActiveLight* light;
        MinMaxAABB receivers;
        SharedObjectRef<ShadowMap> prepared; ///< null: there is one already, or nothing throws shadows
        bool needsCollecting = false;        ///< the shadows on the screen are still to be collected from the map
        CachedShadowMap map; ///< a copy, since jobs may outlast the camera's; without a texture there are no shadows
    };

    void FindMap(LightShadow& shadow);
    void RenderMap(LightShadow& shadow, const LightShaderContext& context);
    void Collect(LightShadow& shadow, const LightShaderContext& context);
    void SetSamplingConstants(const LightState& light, const CachedShadowMap& map,
                              const LightShaderContext& context) const;

    const RenderLoopContext& m_Context;
    const CullResults* const m_Cull;
    const bool m_IsEnabled;
    const bool m_AllowsLocalLights;
    const bool m_AllowsSoft;
    const bool m_HasPlainMasks; ///< baked shadows hold nearby, too
    dynamic_array<LightShadow> m_Shadows{kMemTempJobAlloc};
};
