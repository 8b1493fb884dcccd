#pragma once

#include "Modules/Physics2D/Colliders/PhysicsShapeGroup2D.h"
#include "Modules/Physics2D/Solver/SolverMath2D.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Matrix4x4f.h"

/// The state of a script's PhysicsShapeGroup2D, as calls pass it.
struct ShapeGroupArgument2D
{
    ScriptingExceptionPtr CheckForScript() const
    {
        return shapes && vertices ? nullptr : CreateArgumentNullException("physicsShapeGroup");
    }

    std::span<const PhysicsShape> GetShapes() const { return ListResults<PhysicsShape, "">{shapes}.GetElements(); }
    std::span<const Vector2f> GetVertices() const { return ListResults<Vector2f, "">{vertices}.GetElements(); }

    /// Fills the script's group with shapes that are placed by the matrix. Returns how many there are.
    int32_t Fill(const PhysicsShapeGroup2D& group, const Matrix4x4f& matrix);
    /// Fills the script's group with shapes that have the place of the body.
    int32_t Fill(const PhysicsShapeGroup2D& group, const Transform2D& body);

    ScriptingObjectPtr shapes;
    ScriptingObjectPtr vertices;
    Matrix4x4f localToWorld;
};
