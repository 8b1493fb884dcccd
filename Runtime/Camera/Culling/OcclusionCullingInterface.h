#pragma once

#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Math/Sphere.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstddef>
#include <span>

class OcclusionData;
class OcclusionShadowCuller;
class PortalStateBuffer;
struct SceneCullingParameters;

/// The part of the baked occlusion data that a view sees: one for each job of a query.
class OcclusionVisibility
{
public:
    IndexList visibleObjects; ///< of the static objects, by their index in the data

protected:
    ~OcclusionVisibility() = default;
};

/// Tells the engine which objects hide others. The data were baked from static objects; portals are gates between them
/// that open and close while the game runs. Without the module, everybody culls as if nothing hid anything.
///
/// The main thread makes and destroys things; jobs ask, several at once.
class OcclusionCullingInterface
{
public:
    // --- Data ---

    /// Keeps no reference to the bytes. Returns null, with a warning, when they aren't occlusion data, or are too old.
    virtual OcclusionData* LoadOcclusionData(std::span<const std::byte> bytes) = 0;
    virtual void UnloadOcclusionData(OcclusionData* data) = 0;
    /// The bytes as they were loaded.
    virtual std::span<const std::byte> GetOcclusionDataBytes(const OcclusionData& data) const = 0;
    virtual uint32_t GetStaticObjectCount(const OcclusionData& data) const = 0;
    /// The ID by which the scene finds the renderer.
    virtual uint32_t GetStaticObjectUserID(const OcclusionData& data, uint32_t object) const = 0;

    // --- Portals ---

    /// All portals begin closed. Null when the data have none.
    virtual PortalStateBuffer* CreatePortalStates(const OcclusionData& data) = 0;
    virtual void DestroyPortalStates(PortalStateBuffer* states) = 0;
    virtual uint32_t GetPortalCount(const OcclusionData& data) const = 0;
    virtual uint32_t GetPortalUserID(const OcclusionData& data, uint32_t portal) const = 0;
    /// Logs an error when there is no such portal.
    virtual void SetPortalState(const OcclusionData& data, PortalStateBuffer& states, uint32_t portal, bool isOpen) = 0;

    // --- What a view sees ---

    virtual OcclusionVisibility* CreateVisibility(const OcclusionData& data) = 0;
    virtual void DestroyVisibility(OcclusionVisibility* visibility) = 0;
    /// Called by one of several jobs that share a view between them. Returns false when it fails: then nothing is known
    /// to be hidden.
    virtual bool QueryCameraVisibility(OcclusionVisibility& visibility, const SceneCullingParameters& parameters,
                                       uint32_t job, uint32_t jobCount) = 0;
    /// Adds to the first of them what the others see.
    virtual void MergeVisibility(std::span<OcclusionVisibility* const> visibilities) = 0;

    /// Drops the boxes that are hidden.
    virtual void FilterVisibleBoxes(const OcclusionVisibility& visibility, const AABB* boxes, IndexSlice& list) = 0;
    /// Sets the bit in the state of each sphere that isn't hidden, and clears it in the others'.
    virtual void CullSpheres(const OcclusionVisibility& visibility, std::span<const Sphere> spheres, uint8_t* states,
                             uint8_t visibleBit) = 0;
    /// Drops the lights that are hidden, and those with a flag also if walls keep them from all that is seen.
    virtual void CullLocalLights(const OcclusionVisibility& visibility, const Sphere* spheres, const uint8_t* flags,
                                 IndexSlice& lights) = 0;

    // --- What throws shadows into a view ---

    virtual OcclusionShadowCuller* CreateShadowCuller() = 0;
    virtual void DestroyShadowCuller(OcclusionShadowCuller* culler) = 0;
    /// Makes the culler ready for a directional light. The boxes are those of all that is visible besides the static
    /// objects.
    virtual void PrepareShadowCuller(OcclusionShadowCuller& culler, const SceneCullingParameters& parameters,
                                     const Vector3f& lightDirection, std::span<const AABB> visibleBoxes) = 0;
    /// Finds the static objects from `first` to `end` whose shadow may be seen. `indices` has room for all.
    virtual IndexSlice CullStaticShadowCasters(const OcclusionShadowCuller& culler, uint32_t first, uint32_t end,
                                               uint32_t* indices) = 0;
    /// Does the same for any boxes.
    virtual IndexSlice CullShadowCasters(const OcclusionShadowCuller& culler, const AABB* boxes, uint32_t first,
                                         uint32_t end, uint32_t* indices) = 0;

protected:
    ~OcclusionCullingInterface() = default;
};
