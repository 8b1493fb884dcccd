#pragma once

#include "Modules/Physics/Colliders/Collider.h"

struct RootMotionData;
namespace physx
{
class PxCapsuleController;
}

/// Walks a character through the world: up steps and along walls, without forces.
///
///     if (controller->Move(motion) & CharacterController::kBelow) ... // it stands on something
///
/// It is an upright capsule, whatever the rotation of its game object. Bodies bump into it, but don't push it. Scripts
/// hear of all that it touches. Others meet a smaller capsule, of four fifths of its size: rays, triggers and bodies.
/// So a head needs a collider of its own to be hit.
///
/// It moves only when somebody tells it to, or moves its transform.
class CharacterController final : public Collider
{
    DECLARE_NATIVE_CLASS(CharacterController, Collider, 143)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The sides on which it touched something during a move.
    enum CollisionFlags : uint32_t
    {
        kSides = 1,
        kAbove = 2,
        kBelow = 4
    };

    using Collider::Collider;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void ResetFromComponents() override;
    void SetIsTrigger(bool isTrigger) override;
    AABB GetBounds() const override;
    Vector3f GetCenter() const override { return m_Center; }
    physx::PxTransform CalculateShapePose(const Vector3f& position, const Quaternionf& rotation,
                                          const Vector3f& scale) const override;
    void Create(const Component* ignoredBody) override;
    void Cleanup() override;
    bool ReattachIfBodyChanged() override { return false; } ///< it never is a part of a body
    void ScaleChanged() override;
    void PoseChanged(bool force) override;
    /// Goes where a script has put its transform, if that is farther away than it is wide. Called in frames without a
    /// step, too, where nobody syncs transforms: else every second respawn would be lost at 144 frames a second.
    void GoWhereItWasPut();

    static void InitializeClass();

    /// Moves the character. Returns the CollisionFlags of the sides on which it has touched something.
    uint32_t Move(const Vector3f& motion);
    /// Moves with gravity. In the air it keeps the speed that it had on the ground. Returns whether it stands on
    /// something.
    bool SimpleMove(const Vector3f& speed);

    Vector3f GetVelocity() const { return m_Velocity; } ///< of the last move
    uint32_t GetCollisionFlags() const { return m_CollisionFlags; }
    bool IsGrounded() const { return m_CollisionFlags & kBelow; }

    float GetRadius() const { return m_Radius; }
    void SetRadius(float radius);
    float GetHeight() const { return m_Height; } ///< with both caps
    void SetHeight(float height);
    void SetCenter(const Vector3f& center);
    float GetSlopeLimit() const { return m_SlopeLimit; } ///< in degrees
    void SetSlopeLimit(float degrees);
    float GetStepOffset() const { return m_StepOffset; }
    void SetStepOffset(float offset);
    float GetSkinWidth() const { return m_SkinWidth; }
    void SetSkinWidth(float width);
    float GetMinMoveDistance() const { return m_MinMoveDistance; } ///< in a fiftieth of a second
    void SetMinMoveDistance(float distance) { m_MinMoveDistance = distance > 0 ? distance : 0; }
    bool GetDetectCollisions() const { return m_DetectCollisions; }
    void SetDetectCollisions(bool detect);
    /// The setting holds for all controllers in its physics scene.
    bool GetEnableOverlapRecovery() const { return m_EnableOverlapRecovery; }
    void SetEnableOverlapRecovery(bool enable);

private:
    struct ScaledCapsule
    {
        float radius;
        float height; // of the cylinder alone
    };
    ScaledCapsule GetScaledCapsule() const;
    float GetWidth() const { return 2 * GetScaledCapsule().radius; }
    void ReleaseController();
    void ApplyCapsule();
    bool LogWhatIsWrong() const;
    bool ReportHits();
    void HandleRootMotion(RootMotionData* motion);

    float m_Height = 2;
    float m_Radius = 0.3F;
    float m_SlopeLimit = 45;
    float m_StepOffset = 0.3F;
    float m_SkinWidth = 0.08F;
    float m_MinMoveDistance = 0.001F;
    Vector3f m_Center = Vector3f::kZero;

    physx::PxCapsuleController* m_Controller = nullptr; // whose shape is the collider's
    float m_VerticalSpeed = 0;
    Vector3f m_Velocity = Vector3f::kZero;
    Vector3f m_GroundSpeed = Vector3f::kZero; // the speed of the last SimpleMove that ended on the ground
    uint32_t m_CollisionFlags = 0;
    double m_LastMoveTime = 0; // 0: never
    bool m_DetectCollisions = true;
    bool m_EnableOverlapRecovery = true;
};
