#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Vector3f;

/// The functions of cloths for skinned renderers and the physics settings. Main thread only.
class ClothModuleInterface
{
public:
    // A cloth gives its renderer a slot: see SkinnedMeshRenderer.

    /// Hands the simulated vertices over for drawing. Returns false when there are none.
    virtual bool UploadSkinData(int32_t slot) = 0;
    virtual void UnlinkRenderer(int32_t slot) = 0; ///< call it before the renderer is gone

    /// Called when the physics starts. A module that starts later does this by itself.
    virtual void Initialize() = 0;
    virtual void Cleanup() = 0;

    virtual void SetGravity(const Vector3f& gravity) = 0;
    virtual float GetInterCollisionDistance() const = 0;
    virtual void SetInterCollisionDistance(float distance) = 0;
    virtual float GetInterCollisionStiffness() const = 0;
    virtual void SetInterCollisionStiffness(float stiffness) = 0;

protected:
    ~ClothModuleInterface() = default;
};
