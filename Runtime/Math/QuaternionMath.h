#pragma once

#include "Runtime/Math/Quaternionf.h"

#include <cstdint>

class Matrix3x3f;
class Matrix4x4f;

/// The order in which the three Euler angles turn. Curves store the number.
enum RotationOrder : int32_t
{
    kOrderXYZ,
    kOrderXZY,
    kOrderYZX,
    kOrderYXZ,
    kOrderZXY,
    kOrderZYX,
    kRotationOrderDefault = kOrderZXY
};

/// The axes that an order turns about, by number.
struct RotationOrderAxes
{
    uint8_t first, middle, last;
    int8_t sign; ///< 1 when the three follow each other as x, y, z, x, y do
};
inline constexpr RotationOrderAxes kRotationOrderAxes[6] = {{0, 1, 2, 1},  {0, 2, 1, -1}, {1, 2, 0, 1},
                                                            {1, 0, 2, -1}, {2, 0, 1, 1},  {2, 1, 0, -1}};

// Angles are in radians.

/// An unknown order gives the identity.
Quaternionf EulerToQuaternion(const Vector3f& euler, RotationOrder order = kRotationOrderDefault);

/// When the middle angle is a quarter turn, the first angle is 0, and the last one holds the rest.
/// QuaternionToEulerSIMD does it the other way round. An unknown order gives zero.
Vector3f QuaternionToEuler(const Quaternionf& q, RotationOrder order = kRotationOrderDefault);

Quaternionf MatrixToQuaternion(const Matrix3x3f& rotation);
Quaternionf MatrixToQuaternion(const Matrix4x4f& rotation);

/// Takes the shorter way round. `t` may lie outside 0 ... 1.
Quaternionf Slerp(const Quaternionf& from, const Quaternionf& to, float t);

/// The angle between two rotations.
float AngularDistance(const Quaternionf& a, const Quaternionf& b);

/// The shortest rotation between two directions of length 1.
Matrix3x3f FromToRotation(const Vector3f& from, const Vector3f& to);
Quaternionf FromToQuaternionNormalized(const Vector3f& from, const Vector3f& to);
/// Does the same for vectors of any length. Very short ones give the identity.
Quaternionf FromToQuaternion(const Vector3f& from, const Vector3f& to);

/// Turns z to `forward`, and y as near to `up` as that allows. Returns false when the two don't decide it: the matrix
/// is then the identity, and the quaternion stays as it was.
bool LookRotationToMatrix(const Vector3f& forward, const Vector3f& up, Matrix3x3f& out);
bool LookRotationToQuaternion(const Vector3f& forward, const Vector3f& up, Quaternionf& out);
