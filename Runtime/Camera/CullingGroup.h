#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Sphere.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <span>

class Transform;
struct CullResults;

/// Spheres for which a script wants to know whether a camera sees them, and in which band of distances they lie: band 0
/// ends at the first bounding distance. They stay in the script's own array, so that what it changes there counts.
///
///     group.SetBoundingSpheres(array);
///     group.SetBoundingDistances(std::array{10.0F, 50.0F});
///     if (group.IsVisible(0) && group.GetDistance(0) == 0)
///
/// Without a camera nothing is in sight, and the script hears of no changes; distances still count. Main thread only.
class CullingGroup
{
public:
    /// Keeps the script's object alive, as long as the group lives.
    explicit CullingGroup(ScriptingObjectPtr scriptingObject);
    CullingGroup(const CullingGroup&) = delete;
    ~CullingGroup();

    /// Called while a camera is culled. Scripts whose groups belong to it hear what has changed.
    static void CullAllAndSendEvents(const CullResults& cull);

    bool IsEnabled() const;
    void SetEnabled(bool enabled);
    int32_t GetTargetCameraID() const { return m_TargetCameraID; } ///< an instance ID; 0: none
    void SetTargetCameraID(int32_t cameraID) { m_TargetCameraID = cameraID; }

    /// Uses all of the array's spheres. Null for none.
    void SetBoundingSpheres(ScriptingArrayPtr spheres);
    void SetBoundingSphereCount(uint32_t count); ///< the first ones of the array
    uint32_t GetBoundingSphereCount() const { return uint32_t(m_States.size()); }
    /// The last sphere takes the place of the erased one, in the array as well.
    void EraseSwapBack(uint32_t index);

    /// Distances are in ascending order; what lies beyond the last one is out of sight, unless that is infinite.
    void SetBoundingDistances(std::span<const float> distances);
    void SetDistanceReferencePoint(const Vector3f& point);
    void SetDistanceReferenceTransform(const Transform* transform); ///< while it exists, the point doesn't count
    Vector3f GetDistanceReferencePoint() const;

    enum QueryOptions : int32_t
    {
        kIgnoreVisibility = 1,
        kIgnoreDistance = 2
    };
    /// Writes the indices of the spheres that match, and returns how many there are. Looks at no more spheres, from the
    /// first one on, than there is room for results. Without a result array, it looks at all.
    uint32_t QueryIndices(bool visible, int32_t distance, int32_t options, int32_t* results, uint32_t resultCapacity,
                          uint32_t firstIndex) const;
    bool IsVisible(uint32_t index) const { return m_ReportedStates[index] & kVisible; }
    int32_t GetDistance(uint32_t index) const { return m_States[index] & kDistanceBand; }

private:
    // The state of a sphere is one byte.
    static constexpr uint8_t kVisible = 0x80;
    static constexpr uint8_t kDistanceBand = 0x7F;

    void CullSpheres(uint32_t first, uint32_t end, const Vector3f& referencePoint, bool isSeen,
                     const CullResults& cull);
    void SendEvents();

    ScriptingGCHandle m_ScriptingObject;
    ScriptingGCHandle m_SphereArray; // keeps the array alive, and in its place
    std::span<Sphere> m_Spheres;
    dynamic_array<uint8_t> m_States{kMemCulling};
    dynamic_array<uint8_t> m_ReportedStates{kMemCulling}; // the last ones that the script was told
    dynamic_array<float> m_BoundingDistances{kMemCulling};
    Vector3f m_ReferencePoint = {0, 0, 0};
    int32_t m_ReferenceTransformID = 0;
    int32_t m_TargetCameraID = 0;
};
