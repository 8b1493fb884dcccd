#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"

class Renderer;

/// A box in which a large object is lit by many light probes, as shaders know it. At first it stands for none.
struct ProbeVolumeSample
{
    ProbeVolumeSample();

    TextureID light;         ///< of all probes
    TextureID realtimeLight; ///< what real-time global illumination adds, alone
    float texelSize = 1;
    AABB bounds = {Vector3f::kZero, Vector3f::kInfinity};
    Matrix4x4f worldToVolume = Matrix4x4f::identity;
    bool isLocal = true; ///< the box lies in the volume's space, else in the world
    /// The texture has the coarse part of the light. The fine one comes from the probe that the object has for itself.
    bool needsOwnProbe = true;
};

/// The volumes of a frame. Render nodes know theirs by its number:
///
///     const uint16_t volume = volumes.GetRendererVolumeIndex(renderer);    // RenderNode::kNoProbe: none
///
/// LightProbeProxyVolumeManager fills it before nodes are made; then any thread may read.
class ProbeVolumeContext
{
public:
    /// There are no volumes, and it is found out whether there may be any.
    void Reset();

    /// That of its own game object, or else of the one that it names.
    uint16_t GetRendererVolumeIndex(const Renderer& renderer) const;
    /// By the instance ID of the component.
    uint16_t GetVolumeIndex(int32_t volumeID) const;

    dynamic_array<ProbeVolumeSample> samples{kMemRenderer};
    bool isEnabled = false;
};
