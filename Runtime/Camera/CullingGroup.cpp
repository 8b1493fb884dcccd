/*
 * Tests the spheres of scripts against a camera's view, sorts them into distance bands and tells
 * the scripts what has changed. CullAllAndSendEvents lines up the spheres of the enabled groups as
 * one range and splits it into job blocks, in which CullSpheres writes a state byte for each
 * sphere. Once the blocks are done, SendEvents compares these bytes with the ones last reported
 * and passes the differences to the script. The spheres are read straight from the script's array,
 * while the two state arrays belong to the group and must keep the same length.
 */
#include "Runtime/Camera/CullingGroup.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static ProfilerMarker s_CullSphereRange("CullGroupSphereRange", kProfilerRender);
static ProfilerMarker s_SendEvents("CullingGroupSendEvents", kProfilerRender);

// The enabled groups. Being in this list is what enabled means; no flag is kept elsewhere.
static LazyStaticObject<dynamic_array<CullingGroup*>> s_CullingGroups(kMemCulling, "Rendering", "CullingGroups");

CullingGroup::CullingGroup(ScriptingObjectPtr scriptingObject)
{
    m_ScriptingObject.AcquireStrong(scriptingObject);
    SetEnabled(true);
}

CullingGroup::~CullingGroup()
{
    // The list holds plain pointers, so the group has to leave it before it is gone.
    SetEnabled(false);
    m_SphereArray.Release();
    m_ScriptingObject.Release();
}

bool CullingGroup::IsEnabled() const
{
    return contains(*s_CullingGroups, this);
}

void CullingGroup::SetEnabled(bool enabled)
{
    if (enabled == IsEnabled())
        return;
    // Removal moves the last group into the gap, so the order of groups is not kept.
    if (enabled)
        s_CullingGroups->push_back(this);
    else
        erase_swap_back(*s_CullingGroups, this);
}

// --- Spheres ---

void CullingGroup::SetBoundingSpheres(ScriptingArrayPtr spheres)
{
    // The span points into the array that this handle holds, so both are dropped together before
    // the new array is taken. With null, the count becomes 0.
    m_SphereArray.ReleaseAndClear();
    m_Spheres = {};
    if (spheres)
    {
        m_SphereArray.AcquireStrong(reinterpret_cast<ScriptingObjectPtr>(spheres));
        m_Spheres = {GetScriptingArrayElements<Sphere>(spheres), GetScriptingArrayLength(spheres)};
    }
    SetBoundingSphereCount(uint32_t(m_Spheres.size()));
}

void CullingGroup::SetBoundingSphereCount(uint32_t count)
{
    // A count that is too large changes nothing.
    if (count > m_Spheres.size())
    {
        LogWarning("Bounding sphere count must be less or equal to the bounding sphere array.");
        return;
    }
    // The size of m_States is the group's sphere count. Added spheres start as out of sight in
    // band 0, so one that turns out to be just that causes no event.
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
    // The last sphere in use, not the last of the array: with 5 of 10 in use, erasing 1 copies
    // sphere 4 there. Both states move along with it, so the move alone causes no event.
    m_Spheres[index] = m_Spheres[m_States.size() - 1];
    m_States.erase_swap_back(&m_States[index]);
    m_ReportedStates.erase_swap_back(&m_ReportedStates[index]);
}

uint32_t CullingGroup::QueryIndices(bool visible, int32_t distance, int32_t options, int32_t* results,
                                    uint32_t resultCapacity, uint32_t firstIndex) const
{
    const uint32_t count = uint32_t(m_States.size());
    // Added in 64 bits, so that a large capacity can't wrap around. From 90 with room for 20, the
    // search among 100 spheres ends at 100. If the first index is past the end, nothing is found.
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
    // There is one more band than there are distances. With 127 of them the bands run from 0 to
    // 127, which just fits beside the visible bit. Refused distances leave the former ones in
    // force.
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
    // Otherwise the transform, while it exists, would still win over the point.
    m_ReferenceTransformID = 0;
}

void CullingGroup::SetDistanceReferenceTransform(const Transform* transform)
{
    // Kept as an ID rather than a pointer, so that GetDistanceReferencePoint can fall back to the
    // point once the transform is destroyed.
    m_ReferenceTransformID = Object::PointerToID(transform);
}

Vector3f CullingGroup::GetDistanceReferencePoint() const
{
    const Transform* transform = PPtr<Transform>(m_ReferenceTransformID);
    return transform ? transform->GetPosition() : m_ReferencePoint;
}

// --- Culling ---

namespace
{
/// Four spheres side by side.
struct FourSpheres
{
    explicit FourSpheres(const Sphere* spheres)
    {
        // Each load takes four floats from center.x on, so the radius must directly follow the
        // centre in Sphere.
        const Float4 a = LoadFloat4(&spheres[0].center.x), b = LoadFloat4(&spheres[1].center.x);
        const Float4 c = LoadFloat4(&spheres[2].center.x), d = LoadFloat4(&spheres[3].center.x);
        // Turns four spheres into one vector per coordinate. Indices from 4 up pick from the
        // second argument: abXY is a.x, b.x, a.y, b.y, and its first half joined with that of cdXY
        // gives the four x.
        const Float4 abXY = Shuffle<0, 4, 1, 5>(a, b), abZR = Shuffle<2, 6, 3, 7>(a, b);
        const Float4 cdXY = Shuffle<0, 4, 1, 5>(c, d), cdZR = Shuffle<2, 6, 3, 7>(c, d);
        x = Shuffle<0, 1, 4, 5>(abXY, cdXY);
        y = Shuffle<2, 3, 6, 7>(abXY, cdXY);
        z = Shuffle<0, 1, 4, 5>(abZR, cdZR);
        radius = Shuffle<2, 3, 6, 7>(abZR, cdZR);
    }

    Float4 x, y, z, radius;
};
} // namespace

/// Calls the function with four spheres at a time, and the first one's number. At the end there may be fewer.
template <class Function>
static void ForFourSpheres(const Sphere* spheres, uint32_t first, uint32_t end, Function function)
{
    for (; first + 4 <= end; first += 4)
        function(FourSpheres(spheres + first), first, 4);
    if (first == end)
        return;
    // Loading four spheres here would read past the end, so the rest goes through a zeroed copy.
    // The count tells the function how many results to keep.
    Sphere rest[4] = {};
    std::copy(spheres + first, spheres + end, rest);
    function(FourSpheres(rest), first, end - first);
}

void CullingGroup::CullSpheres(uint32_t first, uint32_t end, const Vector3f& referencePoint, bool isSeen,
                               const CullResults& cull)
{
    // The plane test below can only add the visible bit, so it is cleared first. If nobody sees
    // the group, it stays cleared.
    uint8_t* const states = m_States.data();
    for (uint32_t i = first; i < end; ++i)
        states[i] &= kDistanceBand;
    if (!m_BoundingDistances.empty())
        ForFourSpheres(m_Spheres.data(), first, end,
                       [&](const FourSpheres& spheres, uint32_t index, uint32_t count)
                       {
                           const Float4 x = spheres.x - referencePoint.x, y = spheres.y - referencePoint.y,
                                        z = spheres.z - referencePoint.z;
                           const Float4 square = x * x + y * y + z * z;
                           Int4 bands = {};
                           for (const float distance : m_BoundingDistances)
                           {
                               const Float4 end = spheres.radius + distance;
                               // A true comparison is -1 in its lane, so subtracting it counts the
                               // distances that end before the sphere begins. With distances 10
                               // and 50, a sphere of radius 2 whose centre is 30 away has 12 * 12
                               // < 900 but not 52 * 52 < 900, which gives band 1.
                               bands -= end * end < square;
                           }
                           for (uint32_t i = 0; i < count; ++i)
                               states[index + i] = uint8_t(bands[i]);
                       });
    if (!isSeen)
        return;

    const VisibleLists& lists = cull.visibleLists;
    if (lists.usesOcclusionCulling)
        GetOcclusionCullingInterface()->CullSpheres(*lists.occlusionVisibility, m_Spheres.subspan(first, end - first),
                                                    states + first, kVisible);
    else
        ForFourSpheres(m_Spheres.data(), first, end,
                       [&](const FourSpheres& spheres, uint32_t index, uint32_t count)
                       {
                           Int4 outside = {};
                           for (int i = 0; i < cull.parameters.cullingPlaneCount; ++i)
                           {
                               const auto& [normal, distance] = cull.parameters.cullingPlanes[i];
                               // Normals point into the view. For normal (1, 0, 0) and distance
                               // 10, a sphere of radius 2 at x -11 gives -1, which is not below
                               // -2, so it stays; at x -13 it gives -3 and is outside. Near a
                               // corner, a sphere outside the view may still pass each plane by
                               // itself.
                               outside |=
                                   spheres.x * normal.x + spheres.y * normal.y + spheres.z * normal.z + distance <
                                   -spheres.radius;
                           }
                           for (uint32_t i = 0; i < count; ++i)
                               states[index + i] |= outside[i] ? 0 : kVisible;
                       });

    // Beyond the last distance nothing is visible, unless that has no end.
    if (!m_BoundingDistances.empty() && m_BoundingDistances.back() < __builtin_inff())
        for (uint32_t i = first; i < end; ++i)
            if ((states[i] & kDistanceBand) == m_BoundingDistances.size())
                states[i] &= kDistanceBand;
}

void CullingGroup::CullAllAndSendEvents(const CullResults& cull)
{
    // What the jobs need to know of a group, worked out beforehand so that they look up no
    // objects.
    struct Share
    {
        CullingGroup* group;
        size_t firstSphere; // among those of all groups
        Vector3f referencePoint;
        bool isSeen;
    };
    dynamic_array<Share> shares(kMemTempAlloc);
    const int32_t cameraID = cull.parameters.cameraInstanceID;
    size_t total = 0;
    for (CullingGroup* group : *s_CullingGroups)
    {
        const bool hasCamera = Object::IDToPointer(group->m_TargetCameraID) != nullptr;
        // A group whose camera exists takes part in that camera's cull alone. One without a camera
        // takes part in each cull, for its distances.
        if (group->m_States.empty() || (hasCamera && group->m_TargetCameraID != cameraID))
            continue;
        shares.push_back({group, total, group->GetDistanceReferencePoint(), hasCamera});
        total += group->m_States.size();
    }
    if (total == 0)
        return;

    // CullSpheres reads the result of the occlusion query.
    WaitForFence(cull.occlusionQueryFence);
    ForEachJobBlock(total, 256,
                    [&](size_t first, size_t end)
                    {
                        const ProfilerMarker::AutoSample sample(s_CullSphereRange);
                        for (const Share& share : shares)
                        {
                            // A block may span several groups, and a group several blocks. If
                            // groups have 300 and 100 spheres, a block from 256 to 400 takes 256
                            // to 300 of the first and 0 to 100 of the second. Blocks don't
                            // overlap, so no two write the same state.
                            const size_t shareEnd = share.firstSphere + share.group->m_States.size();
                            if (share.firstSphere < end && first < shareEnd)
                                share.group->CullSpheres(
                                    uint32_t(std::max(first, share.firstSphere) - share.firstSphere),
                                    uint32_t(std::min(end, shareEnd) - share.firstSphere), share.referencePoint,
                                    share.isSeen, cull);
                        }
                    });

    // Runs over the shares, since scripts may change the list of groups meanwhile.
    for (const Share& share : shares)
        if (share.isSeen && contains(*s_CullingGroups, share.group)) // a script may have disposed of it
            share.group->SendEvents();
}

void CullingGroup::SendEvents()
{
    /// The event as scripts read it.
    struct Event
    {
        int32_t index;
        uint8_t previousState;
        uint8_t state;
    };
    // The script gets a bare pointer, so the layout must agree on both sides: 4 bytes, two single
    // ones and 2 of padding.
    static_assert(sizeof(Event) == 8);

    const ProfilerMarker::AutoSample sample(s_SendEvents);
    dynamic_array<Event> events(kMemTempAlloc);
    // The reported state is brought up to date before the script is called, so the script already
    // finds the new one if it asks the group. A sphere that comes into sight in band 1 gives 0 as
    // the previous state and 0x81 as the new one.
    for (size_t i = 0; i < m_States.size(); ++i)
        if (m_States[i] != m_ReportedStates[i])
            events.push_back({int32_t(i), std::exchange(m_ReportedStates[i], m_States[i]), m_States[i]});
    if (events.empty())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().CullingGroup_SendEvents);
    invocation.AddObject(m_ScriptingObject.Resolve());
    // The events live until this method returns, so the script has to read them during the call.
    invocation.AddIntPtr(events.data());
    invocation.AddInt(int32_t(events.size()));
    if (invocation.method)
        invocation.Invoke();
}
