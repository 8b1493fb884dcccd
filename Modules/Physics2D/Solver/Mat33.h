#pragma once

#include "Modules/Physics2D/Solver/SolverMath2D.h"
#include "Runtime/Math/Vector3f.h"

// Matrices of effective masses, stored by columns. One that cannot be inverted gives zero: the constraint does nothing.

struct Mat22
{
    constexpr Vector2f operator*(const Vector2f& v) const { return ex * v.x + ey * v.y; }

    constexpr float GetInverseDeterminant() const
    {
        const float determinant = Cross(ex, ey);
        return determinant != 0 ? 1 / determinant : 0;
    }
    constexpr Vector2f Solve(const Vector2f& b) const
    {
        return GetInverseDeterminant() * Vector2f(ey.y * b.x - ey.x * b.y, ex.x * b.y - ex.y * b.x);
    }
    constexpr Mat22 GetInverse() const
    {
        const float d = GetInverseDeterminant();
        return {Vector2f(d * ey.y, -d * ex.y), Vector2f(-d * ey.x, d * ex.x)};
    }

    Vector2f ex = Vector2f::kZero;
    Vector2f ey = Vector2f::kZero;
};

struct Mat33
{
    Vector3f operator*(const Vector3f& v) const { return ex * v.x + ey * v.y + ez * v.z; }

    Vector3f Solve33(const Vector3f& b) const;
    Vector2f Solve22(const Vector2f& b) const { return GetMat22().Solve(b); }
    Mat22 GetMat22() const { return {Vector2f(ex.x, ex.y), Vector2f(ey.x, ey.y)}; }

    /// The inverse of the upper left part. The rest is zero.
    Mat33 GetInverse22() const;
    /// The inverse of a symmetric matrix.
    Mat33 GetSymInverse33() const;

    Vector3f ex = Vector3f(0, 0, 0);
    Vector3f ey = Vector3f(0, 0, 0);
    Vector3f ez = Vector3f(0, 0, 0);
};
