#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"

class Renderer;

/// A box in which a large object is lit by many light probes, as shaders know it. A new one stands for no volume.
struct ProbeVolumeSample
{
    ProbeVolumeSample();

    TextureID light;         ///< of all probes
    TextureID realtimeLight; ///< what real-time global illumination adds, alone
    float texelSize = 1;
    AABB bounds = {Vector3f::kZero, Vector3f::kInfinity};
    Matrix4x4f worldToVolume = Matrix4x4f::identity;
    bool isLocal = true; ///< the box lies in the volume's space, else in the world
    /// Says that the texture only has the coarse part of the light. The fine one comes from the probe that the object
    /// has for itself.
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
    /// Removes all volumes, and finds out whether scenes have light probes and the device supports volumes.
    void Reset();

    /// The volume on the renderer's own game object, or else on the one that it names.
    uint16_t GetRendererVolumeIndex(const Renderer& renderer) const;
    /// Finds a volume by the instance ID of its component.
    uint16_t GetVolumeIndex(int32_t volumeID) const;

    dynamic_array<ProbeVolumeSample> samples{kMemRenderer};
    bool isEnabled = false;
};
