#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/TextureBindingInfo.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Threads/Mutex.h"

class Texture;

/// A reflection probe as renderers use it.
struct ReflectionProbeRecord
{
    AABB bounds; ///< of all that it reflects on; never turned
    TextureID texture;
    Vector4f decodeValues; ///< of the texture, with the probe's intensity
    Vector3f boxOffset;
    float blendDistance;
    Matrix4x4f localToWorld; ///< without scale
    int32_t importance;
    int32_t textureInstanceID; ///< 0: none
    bool hasBoxProjection;
    bool isAnchor; ///< some renderer takes its reflections from the probe's own place
    int32_t probeInstanceID;
    uint64_t sceneCullingMask;
    uint32_t cullingMask;
};

/// Knows all reflection probes that are enabled.
// Provisional: there are none.
class ReflectionProbes
{
public:
    /// One for each probe. Hold the mutex: they are made anew while cameras render.
    dynamic_array<ReflectionProbeRecord> records{kMemManager};
    Mutex mutex;

    /// For places that no probe covers. May be null.
    void SetDefaultTexture(Texture* texture, float intensity) {}
};

inline ReflectionProbes& GetReflectionProbes()
{
    static ReflectionProbes s_Probes;
    return s_Probes;
}
