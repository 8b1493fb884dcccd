#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Transform/Transform.h"

/// A way between two places that the ground doesn't join: over a ditch, down a ledge. It leads from one transform to
/// another, and owns one connection of the navigation mesh, as long as both ends are there. Main thread only.
class OffMeshLink final : public Behaviour
{
    DECLARE_NATIVE_CLASS(OffMeshLink, Behaviour, 191)
    DECLARE_OBJECT_TRANSFER()

public:
    explicit OffMeshLink(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    bool GetActivated() const { return m_Activated; }
    void SetActivated(bool activated);
    /// Whether somebody is on the link.
    bool IsOccupied() const;
    float GetCostOverride() const { return m_CostOverride; }
    void SetCostOverride(float cost); ///< below 0: the area's cost
    bool GetBiDirectional() const { return m_BiDirectional; }
    void SetBiDirectional(bool biDirectional); ///< counts when the connection is made next
    uint32_t GetArea() const { return m_AreaIndex; }
    void SetArea(uint32_t area);
    /// Whether the link follows its ends when they move.
    bool GetAutoUpdatePositions() const { return m_AutoUpdatePositions; }
    void SetAutoUpdatePositions(bool follows);
    Transform* GetStartTransform() const { return m_Start; }
    void SetStartTransform(const Transform* transform) { SetEnd(m_Start, transform); }
    Transform* GetEndTransform() const { return m_End; }
    void SetEndTransform(const Transform* transform) { SetEnd(m_End, transform); }

    /// Makes the connection again.
    void UpdatePositions();

    // --- For the NavMeshManager ---

    int32_t GetManagerIndex() const { return m_ManagerIndex; }
    void SetManagerIndex(int32_t index) { m_ManagerIndex = index; }
    NavMeshPolyRef GetConnection() const { return m_LinkHandle; } ///< 0: none
    void UpdateMovedPositions();                                  ///< called every frame
    void OnNavMeshAdded();
    void OnNavMeshCleanup();

private:
    void SetEnd(PPtr<Transform>& end, const Transform* transform);
    void Create();
    bool HaveEndpointsMoved() const;

    NavMeshPolyRef m_LinkHandle = 0;
    PPtr<Transform> m_Start;
    PPtr<Transform> m_End;
    Vector3f m_StartSnapshot = Vector3f::kInfinity; // where the connection has its ends
    Vector3f m_EndSnapshot = Vector3f::kInfinity;
    float m_UpdateThreshold = 0.5F;
    float m_CostOverride = -1;
    uint32_t m_AreaIndex = 0;
    int32_t m_AgentTypeID = 0;
    int32_t m_ManagerIndex = -1;
    bool m_AutoUpdatePositions = false;
    bool m_PendingUpdate = false;
    bool m_BiDirectional = true;
    bool m_Activated = true;
};
