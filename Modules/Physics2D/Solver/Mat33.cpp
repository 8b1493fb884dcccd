#include "Modules/Physics2D/Solver/Mat33.h"

static float GetInverseOrZero(float determinant)
{
    return determinant != 0 ? 1 / determinant : 0;
}

Vector3f Mat33::Solve33(const Vector3f& b) const
{
    const Vector3f yz = Cross(ey, ez);
    const float d = GetInverseOrZero(Dot(ex, yz));
    return Vector3f(d * Dot(b, yz), d * Dot(ex, Cross(b, ez)), d * Dot(ex, Cross(ey, b)));
}

Mat33 Mat33::GetInverse22() const
{
    const Mat22 inverse = GetMat22().GetInverse();
    Mat33 result;
    result.ex = Vector3f(inverse.ex.x, inverse.ex.y, 0);
    result.ey = Vector3f(inverse.ey.x, inverse.ey.y, 0);
    return result;
}

Mat33 Mat33::GetSymInverse33() const
{
    const float d = GetInverseOrZero(Dot(ex, Cross(ey, ez)));
    Mat33 result;
    result.ex = Vector3f(ey.y * ez.z - ez.y * ez.y, ez.x * ez.y - ey.x * ez.z, ey.x * ez.y - ez.x * ey.y) * d;
    result.ey = Vector3f(result.ex.y, (ex.x * ez.z - ez.x * ez.x) * d, (ez.x * ey.x - ex.x * ez.y) * d);
    result.ez = Vector3f(result.ex.z, result.ey.z, (ex.x * ey.y - ey.x * ey.x) * d);
    return result;
}
