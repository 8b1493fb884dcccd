#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Colliders/PhysicsShapeGroup2D.h"

/// The shapes that a script gives it. Its i-th shape in the world always belongs to the i-th one of the group.
///
/// Shapes that only change their size or place keep their contacts. Groups that come from outside must be valid: see
/// PhysicsShapeGroup2D::FindInvalidShape.
class CustomCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(CustomCollider2D, Collider2D, 893571522)
    DECLARE_OBJECT_TRANSFER()

public:
    CustomCollider2D(MemLabelId label, ObjectCreationMode mode);

    void CheckConsistency() override;
    void Reset() override;

    const PhysicsShapeGroup2D& GetCustomShapes() const { return m_CustomShapes; }
    void SetCustomShapes(const PhysicsShapeGroup2D& shapes);
    void SetCustomShape(int32_t index, const PhysicsShapeGroup2D& source, int32_t sourceIndex);
    void RemoveCustomShapes(int32_t first, int32_t count);

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;

private:
    void GroupChanged();

    PhysicsShapeGroup2D m_CustomShapes;
};
