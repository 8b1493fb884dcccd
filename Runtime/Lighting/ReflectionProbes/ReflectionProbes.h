#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeBlending.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeRecord.h"
#include "Runtime/Threads/Mutex.h"

class Camera;
class ReflectionProbe;
class Texture;
class Transform;
struct ReflectionProbeRenderContext;

/// How much of a renderer's reflections a probe gives it.
struct ReflectionProbeBlendEntry
{
    ReflectionProbe* probe;
    float weight;
};

/// Knows all reflection probes that are enabled, renders those that are realtime, and tells the rest of rendering of
/// them:
///
///     GetReflectionProbes().Update();                         // once a frame
///     const Mutex::AutoLock lock(GetReflectionProbes().mutex);
///     for (const ReflectionProbeRecord& probe : GetReflectionProbes().records) ...
///
/// A render has several steps. Those of time-sliced ones wait in a queue, of which every frame takes one: however many
/// probes there are, they cost no more than that. Probes that render as they awake do so once more when the light of
/// global illumination has arrived. Main thread only.
class ReflectionProbes
{
public:
    enum Step
    {
        kRenderFaces,
        kBlur,
        kBlurAndFinish,
        kRenderWhole ///< all of these steps, in the next update, and again for each bounce of the light
    };
    static constexpr uint32_t kAllFaces = 0x3F;

    ReflectionProbes();
    ReflectionProbes(const ReflectionProbes&) = delete;
    ~ReflectionProbes();

    // --- What rendering reads ---

    dynamic_array<ReflectionProbeRecord> records{kMemManager}; ///< of all cubes
    ReflectionProbeBlendData defaultReflection;                ///< where no probe reaches
    Mutex mutex;                                               ///< held while these are made again

    /// Call it after probes have moved or changed.
    void RebuildProbeData();
    void UpdateProbeData(const ReflectionProbe& probe); ///< does nothing for a probe without a record

    /// Finds the probes that reach a renderer as it is now, beginning with the one that counts most. `anchor` is where
    /// it wants to be lit, and may be null; `usage` is a ReflectionProbeUsage.
    void GetClosestProbes(const AABB& rendererBounds, const Transform* anchor, uint32_t usage,
                          dynamic_array<ReflectionProbeBlendEntry>& closest) const;

    // --- The default ---

    void SetDefaultTexture(Texture* texture, float intensity); ///< a cube, or null
    /// A black texture when none was set.
    Texture* GetDefaultTexture() const;
    Vector4f GetDefaultDecodeValues() const;
    Vector4f GetDecodeValuesWithDefaultIntensity(const Texture* texture) const;

    // --- Rendering ---

    /// Renders the probes that are due. Returns whether a render that was spread over frames is finished now.
    bool Update();
    /// Does nothing for a probe that isn't enabled. While probes are rendered, it only logs a warning.
    void Schedule(Step step, ReflectionProbe& probe, uint32_t faceMask = kAllFaces);

    // --- For probes ---

    void AddProbe(ReflectionProbe& probe);
    void RemoveProbe(ReflectionProbe& probe);
    bool Contains(const ReflectionProbe& probe) const;
    void ReleaseRenderContext(ReflectionProbe& probe);
    /// Releases textures that are kept from render to render, but not from scene to scene.
    void ReleaseFreeRenderContexts();

private:
    struct RefreshStep
    {
        ReflectionProbe* probe;
        uint32_t faceMask;
        Step step;
        uint32_t waitedUpdates = 0; ///< since it ran without all light, after which it runs again
    };

    bool ProcessQueues();
    void ProcessStep(const RefreshStep& step);
    bool RenderFaces(ReflectionProbe& probe, uint32_t faceMask);
    void FinishRender(ReflectionProbe& probe);
    Camera& GetProbeCamera();
    ReflectionProbeRenderContext& AcquireRenderContext(ReflectionProbe& probe);

    PPtr<Texture> m_DefaultTexture;
    float m_DefaultIntensity = 1;
    PPtr<Camera> m_Camera;
    dynamic_array<ReflectionProbe*> m_Probes{kMemManager};
    dynamic_array<RefreshStep> m_ImmediateSteps{kMemManager};
    dynamic_array<RefreshStep> m_TimeSlicedSteps{kMemManager}; // the next one first
    dynamic_array<ReflectionProbeRenderContext*> m_RenderContexts{kMemManager};
    ReflectionProbe* m_Rendered = nullptr; // its step runs. Null again once it has been disabled
    bool m_IsProcessing = false;
};

ReflectionProbes& GetReflectionProbes();

/// The values with which shaders decode a reflection; the texture may be null.
Vector4f GetReflectionDecodeValues(const Texture* texture, float intensity);
