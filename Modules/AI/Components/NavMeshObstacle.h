#pragma once

#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/Quaternionf.h"

/// An obstacle for agents: a box or an upright capsule. They go around it, or, if it carves and stands still, around
/// the hole that it leaves in the navigation mesh. Main thread only.
class NavMeshObstacle final : public Behaviour
{
    DECLARE_NATIVE_CLASS(NavMeshObstacle, Behaviour, 208)
    DECLARE_OBJECT_TRANSFER()

public:
    explicit NavMeshObstacle(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override { FitExtents(); }
    void AddToManager() override;
    void RemoveFromManager() override;

    static void InitializeClass();
    static void CleanupClass();

    int32_t GetShape() const { return m_Shape; }
    void SetShape(int32_t shape); ///< fits it to what is seen
    const Vector3f& GetCenter() const { return m_Center; }
    void SetCenter(const Vector3f& center) { Store(m_Center, center); }
    /// Half the size. For a capsule, these are the radius and half the height.
    const Vector3f& GetExtents() const { return m_Extents; }
    void SetExtents(const Vector3f& extents) { Store(m_Extents, extents); }
    void SetRadius(float radius);
    void SetHeight(float height);
    bool GetCarving() const { return m_Carve; }
    void SetCarving(bool carving) { Store(m_Carve, carving); }
    /// Whether the obstacle only carves while it stands still.
    bool GetCarveOnlyStationary() const { return m_CarveOnlyStationary; }
    void SetCarveOnlyStationary(bool onlyStationary) { Store(m_CarveOnlyStationary, onlyStationary); }
    float GetCarvingMoveThreshold() const { return m_MoveThreshold; }
    void SetCarvingMoveThreshold(float threshold) { StoreQuietly(m_MoveThreshold, threshold); }
    float GetCarvingTimeToStationary() const { return m_TimeToStationary; }
    void SetCarvingTimeToStationary(float seconds) { StoreQuietly(m_TimeToStationary, seconds); }
    const Vector3f& GetVelocity() const { return m_Velocity; }
    /// Sets the velocity that agents expect. If there is a body, the body's velocity counts instead.
    void SetVelocity(const Vector3f& velocity) { m_Velocity = velocity; }

    /// Makes the obstacle as large as the box around the game object's renderer.
    void FitExtents();

    // --- For the NavMeshManager ---

    int32_t GetManagerIndex() const { return m_ManagerIndex; }
    void SetManagerIndex(int32_t index) { m_ManagerIndex = index; }
    /// Tells obstacles whose transforms have changed.
    static void CollectMovedTransforms();
    /// Finds out whether the obstacle moves, and how fast. Called once a frame.
    void UpdateState();
    bool IsMoving() const { return m_Moving; }
    /// A number that changes when the hole must be cut again.
    uint32_t GetCarveVersion() const { return m_CarveVersion; }
    /// The shape that it carves, in the world.
    NavMeshCarveShape GetCarveShape() const;

private:
    enum ChangeFlags : uint32_t
    {
        kTransformChanged = 1,
        kSettingsChanged = 2
    };

    /// Scripts may set the same in each frame: the hole isn't cut anew for that.
    template <class T>
    void Store(T& setting, const T& value)
    {
        if (setting == value)
            return;
        setting = value;
        m_ChangeFlags |= kSettingsChanged;
        ReportObjectChanged(this);
    }
    void StoreQuietly(float& setting, float value);
    Vector3f GetWorldExtents() const;
    bool HasMoved(float threshold) const;
    void TakeSnapshot();

    int32_t m_ManagerIndex = -1;
    int32_t m_Shape = kObstacleShapeBox;
    Vector3f m_Center = Vector3f::kZero;
    Vector3f m_Extents = {0.5F, 1, 0.5F};
    bool m_Carve = false;
    bool m_CarveOnlyStationary = true;
    float m_MoveThreshold = 0.1F;    ///< metres
    float m_TimeToStationary = 0.5F; ///< seconds
    Vector3f m_Velocity = Vector3f::kZero;

    // The state when it last counted as moved
    Vector3f m_LastPosition = Vector3f::kZero;
    Quaternionf m_LastRotation = Quaternionf::kIdentity;
    Vector3f m_LastScale = Vector3f::kOne;
    float m_SizeSqr = 0;

    uint32_t m_ChangeFlags = kSettingsChanged; // since then
    bool m_Moving = false;
    float m_StationaryTime = 0;
    uint32_t m_CarveVersion = 0;
};
