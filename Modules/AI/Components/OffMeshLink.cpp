/*
 * Keeps one connection of the navigation mesh in step with two end transforms and the link's
 * settings. UpdatePositions drops the old connection through OnNavMeshCleanup and lets Create ask
 * the manager for a new one. New ends merely mark the link as pending, and UpdateMovedPositions
 * rebuilds it in its next call. Cost and activation go to the live connection at once, while an
 * area needs a rebuild.
 */
#include "Modules/AI/Components/OffMeshLink.h"

#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(OffMeshLink, "AI")

template <class TransferFunction>
void OffMeshLink::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_AreaIndex, "m_AreaIndex");
    transfer.Transfer(m_AgentTypeID, "m_AgentTypeID", kMetaNotAnimatable);
    transfer.Transfer(m_Start, "m_Start");
    transfer.Transfer(m_End, "m_End");
    transfer.Transfer(m_CostOverride, "m_CostOverride");
    transfer.Align();
    transfer.Transfer(m_BiDirectional, "m_BiDirectional");
    transfer.Transfer(m_Activated, "m_Activated");
    transfer.Transfer(m_AutoUpdatePositions, "m_AutoUpdatePositions");
    // Data up to version 2 has the area under this name. It goes into the same field, after
    // m_AreaIndex, so an old layer 3 ends up as area 3.
    if (transfer.IsVersionSmallerOrEqual(2))
        transfer.Transfer(m_AreaIndex, "m_NavMeshLayer");
}
IMPLEMENT_OBJECT_TRANSFER(OffMeshLink)

void OffMeshLink::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    UpdatePositions();
}

void OffMeshLink::Reset()
{
    Super::Reset();
    m_Start = m_End = nullptr;
    m_CostOverride = -1;
    m_BiDirectional = m_Activated = true;
    m_AutoUpdatePositions = false;
}

void OffMeshLink::AddToManager()
{
    GetNavMeshManager().RegisterOffMeshLink(*this);
    // Has the next UpdateMovedPositions try to connect, even if the link doesn't follow its ends.
    m_PendingUpdate = true;
}

void OffMeshLink::RemoveFromManager()
{
    OnNavMeshCleanup();
    GetNavMeshManager().UnregisterOffMeshLink(*this);
}

// --- Settings ---

void OffMeshLink::SetActivated(bool activated)
{
    if (m_Activated == activated)
        return;
    m_Activated = activated;
    // Create passes m_Activated on as well, so a value set while there is no connection counts
    // later.
    GetNavMeshManager().SetOffMeshLinkActivated(m_LinkHandle, activated);
    ReportObjectChanged(this);
}

bool OffMeshLink::IsOccupied() const
{
    return GetNavMeshManager().IsOffMeshLinkOccupied(m_LinkHandle);
}

void OffMeshLink::SetCostOverride(float cost)
{
    if (m_CostOverride == cost)
        return;
    m_CostOverride = cost;
    GetNavMeshManager().SetOffMeshLinkCostModifier(m_LinkHandle, cost);
    ReportObjectChanged(this);
}

void OffMeshLink::SetBiDirectional(bool biDirectional)
{
    if (m_BiDirectional == biDirectional)
        return;
    m_BiDirectional = biDirectional;
    ReportObjectChanged(this);
}

void OffMeshLink::SetArea(uint32_t area)
{
    if (m_AreaIndex == area)
        return;
    m_AreaIndex = area;
    // The area is given when a connection is added. With kNotWalkableArea the old connection goes
    // and no new one comes.
    UpdatePositions();
    ReportObjectChanged(this);
}

void OffMeshLink::SetAutoUpdatePositions(bool follows)
{
    m_AutoUpdatePositions = follows;
    ReportObjectChanged(this);
}

void OffMeshLink::SetEnd(PPtr<Transform>& end, const Transform* transform)
{
    if (static_cast<Transform*>(end) == transform)
        return;
    end = transform;
    // A connected link that doesn't follow its ends stays where it is until UpdatePositions is
    // called.
    m_PendingUpdate = m_AutoUpdatePositions || m_LinkHandle == 0; // a new link still needs its connection
    ReportObjectChanged(this);
}

// --- The connection ---

void OffMeshLink::UpdatePositions()
{
    // Returns before m_PendingUpdate is cleared, so a rebuild that is due isn't lost while the
    // link is inactive or disabled.
    if (!GetGameObjectPtr() || !GetGameObject().IsActive() || !GetEnabled())
        return;
    OnNavMeshCleanup();
    Create();
    // Cleared even if Create made nothing, or a link without ends would be tried again in each
    // frame.
    m_PendingUpdate = false;
}

void OffMeshLink::OnNavMeshCleanup()
{
    if (m_LinkHandle != 0)
        GetNavMeshManager().RemoveOffMeshLinkConnection(m_LinkHandle);
    m_LinkHandle = 0;
}

void OffMeshLink::OnNavMeshAdded()
{
    if (m_LinkHandle == 0)
        UpdatePositions();
}

void OffMeshLink::UpdateMovedPositions()
{
    if (m_PendingUpdate || (m_AutoUpdatePositions && HaveEndpointsMoved()))
        UpdatePositions();
}

void OffMeshLink::Create()
{
    const Transform *end = m_End, *start = m_Start;
    if (!end || !start || m_AreaIndex == kNotWalkableArea)
        return;
    NavMeshManager& manager = GetNavMeshManager();
    // If the connection fails, these stay at the transforms, so a following link doesn't try again
    // until an end moves or ground is added.
    m_StartSnapshot = start->GetPosition();
    m_EndSnapshot = end->GetPosition();
    m_LinkHandle = manager.AddOffMeshLinkConnection(m_StartSnapshot, m_EndSnapshot, GetInstanceID(), m_BiDirectional,
                                                    m_AreaIndex, m_AgentTypeID);
    if (m_LinkHandle == 0)
        return;
    manager.SetOffMeshLinkCostModifier(m_LinkHandle, m_CostOverride);
    manager.SetOffMeshLinkActivated(m_LinkHandle, m_Activated);
    // From now on movement is measured from the connection's own ends, which the manager writes
    // over the transforms' positions.
    manager.GetOffMeshLinkEndPoints(m_LinkHandle, m_StartSnapshot, m_EndSnapshot);
    const Vector3f extents = manager.GetLinkQueryExtents(m_AgentTypeID);
    m_UpdateThreshold = std::min(extents.x, extents.y);
}

bool OffMeshLink::HaveEndpointsMoved() const
{
    const Transform *start = m_Start, *end = m_End;
    const float limit = m_UpdateThreshold * m_UpdateThreshold;
    // The negated comparison also counts NaN and the infinite first snapshots as moved. With a
    // threshold of 0.5 the limit is 0.25: an end 0.4 away (0.16) stays, one 0.6 away (0.36) causes
    // a rebuild.
    return start && end &&
           !(SqrMagnitude(start->GetPosition() - m_StartSnapshot) <= limit &&
             SqrMagnitude(end->GetPosition() - m_EndSnapshot) <= limit);
}
