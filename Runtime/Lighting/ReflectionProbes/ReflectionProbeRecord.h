#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector4f.h"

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
