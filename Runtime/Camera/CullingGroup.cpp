#include "Runtime/Camera/CullingGroup.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

CullingGroup::~CullingGroup()
{
    m_SphereArray.Release();
    m_ScriptingObject.Release();
}

// --- Spheres ---

void CullingGroup::SetBoundingSpheres(ScriptingArrayPtr spheres)
{
    m_SphereArray.ReleaseAndClear();
    m_Spheres = {};
    if (spheres)
    {
        m_SphereArray.AcquireStrong(reinterpret_cast<ScriptingObjectPtr>(spheres));
        m_Spheres = {GetScriptingArrayElements<BoundingSphere>(spheres), GetScriptingArrayLength(spheres)};
    }
    SetBoundingSphereCount(uint32_t(m_Spheres.size()));
}

void CullingGroup::SetBoundingSphereCount(uint32_t count)
{
    if (count > m_Spheres.size())
    {
        LogWarning("Bounding sphere count must be less or equal to the bounding sphere array.");
        return;
    }
    m_States.resize(count, 0);
    m_ReportedStates.resize(count, 0);
}

void CullingGroup::EraseSwapBack(uint32_t index)
{
    if (index >= m_States.size())
    {
        LogError("CullingGroup index is out of bounds");
        return;
    }
    m_Spheres[index] = m_Spheres[m_States.size() - 1];
    m_States.erase_swap_back(&m_States[index]);
    m_ReportedStates.erase_swap_back(&m_ReportedStates[index]);
}

uint32_t CullingGroup::QueryIndices(bool visible, int32_t distance, int32_t options, int32_t* results,
                                    uint32_t resultCapacity, uint32_t firstIndex) const
{
    const uint32_t count = uint32_t(m_States.size());
    const uint32_t end = results ? uint32_t(std::min<uint64_t>(uint64_t(firstIndex) + resultCapacity, count)) : count;
    uint32_t found = 0;
    for (uint32_t i = firstIndex; i < end; ++i)
    {
        if (!(options & kIgnoreVisibility) && bool(m_States[i] & kVisible) != visible)
            continue;
        if (!(options & kIgnoreDistance) && (m_States[i] & kDistanceBand) != distance)
            continue;
        if (results)
            results[found] = int32_t(i);
        ++found;
    }
    return found;
}

// --- Distances ---

void CullingGroup::SetBoundingDistances(std::span<const float> distances)
{
    if (distances.size() > kDistanceBand)
        LogError("CullingGroup only supports a maximum of %i bounding distances.", int(kDistanceBand));
    else if (!std::is_sorted(distances.begin(), distances.end()))
        LogError("CullingGroup bounding distances must be sorted in ascending order.");
    else
        m_BoundingDistances.assign(distances.begin(), distances.end());
}

void CullingGroup::SetDistanceReferencePoint(const Vector3f& point)
{
    m_ReferencePoint = point;
    m_ReferenceTransformID = 0;
}

void CullingGroup::SetDistanceReferenceTransform(const Transform* transform)
{
    m_ReferenceTransformID = transform ? transform->GetInstanceID() : 0;
}

Vector3f CullingGroup::GetDistanceReferencePoint() const
{
    const auto* transform = dynamic_object_cast<Transform>(Object::IDToPointer(m_ReferenceTransformID));
    return transform ? transform->GetPosition() : m_ReferencePoint;
}
