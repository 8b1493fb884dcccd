#pragma once

#include "Runtime/Math/Vector3f.h"

/// Three functions of a point, each linear in x, y and z: the first three rows of an affine matrix.
struct Matrix3x4f
{
    static const char* GetTypeString() { return "Matrix3x4f"; }

    /// The elements are stored row by row.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        static constexpr const char* kNames[12] = {"e00", "e01", "e02", "e03", "e10", "e11",
                                                   "e12", "e13", "e20", "e21", "e22", "e23"};
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 4; ++column)
                transfer.Transfer(columns[column][row], kNames[4 * row + column]);
    }

    constexpr Vector3f MultiplyPoint3(const Vector3f& p) const { return MultiplyVector3(p) + columns[3]; }
    /// Leaves out the last column.
    constexpr Vector3f MultiplyVector3(const Vector3f& v) const
    {
        return columns[0] * v.x + columns[1] * v.y + columns[2] * v.z;
    }

    constexpr bool operator==(const Matrix3x4f& other) const = default;

    Vector3f columns[4] = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}};
};
