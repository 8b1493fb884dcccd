#pragma once

#include "Runtime/Math/Matrix4x4f.h"

struct BuiltinShaderParams;
struct GlobalShaderProperties;

/// How billboards stand before a camera. They turn about the world's y axis alone.
struct BillboardCameraVectors
{
    Vector3f tangent;
    Vector3f normal;
    float yaw; ///< 0 to 2 pi
};
BillboardCameraVectors CalculateBillboardCameraVectors(const Matrix4x4f& worldToCamera);

/// Tells the shaders of all billboards that are drawn next how to turn. With `facesPosition` each turns to where the
/// camera is; otherwise all stand parallel to its image.
void SetBillboardCameraParams(GlobalShaderProperties& shaderContext, BuiltinShaderParams& builtinParams,
                              bool facesPosition, const Matrix4x4f& worldToCamera, const Vector3f& cameraPosition);
