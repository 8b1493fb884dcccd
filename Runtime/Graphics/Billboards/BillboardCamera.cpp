/*
 * Derives from the view matrix how billboards stand before the camera, and hands the result to the
 * shaders through a keyword and three built-in vectors. The fourth component of the camera vector
 * carries the yaw.
 */
#include "Runtime/Graphics/Billboards/BillboardCamera.h"

#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <cmath>

static Vector3f NormalizeOr(const Vector3f& v, const Vector3f& fallback)
{
    constexpr float kSmallestSquare = 0.000001F;
    return SqrMagnitude(v) > kSmallestSquare ? Normalize(v) : fallback;
}

BillboardCameraVectors CalculateBillboardCameraVectors(const Matrix4x4f& worldToCamera)
{
    const Vector3f right = worldToCamera.GetRow(0).GetXYZ();
    const Vector3f up = worldToCamera.GetRow(1).GetXYZ();
    const Vector3f backward = worldToCamera.GetRow(2).GetXYZ();

    BillboardCameraVectors vectors;
    // A camera that looks straight up or down has `backward` parallel to the y axis. The cross
    // product then has no usable direction, and the camera's own axis stands in.
    vectors.tangent = NormalizeOr(Cross(backward, Vector3f::kYAxis), right);
    vectors.normal = NormalizeOr(Cross(Vector3f::kYAxis, vectors.tangent), up);
    // For a tangent of (1, 0, 0), atan2(-1, 0) is -pi / 2, which the next step lifts to 3 pi / 2.
    vectors.yaw = std::atan2(-vectors.tangent.x, vectors.tangent.z);
    if (vectors.yaw < 0)
        vectors.yaw += kFullTurn;
    return vectors;
}

void SetBillboardCameraParams(GlobalShaderProperties& shaderContext, BuiltinShaderParams& builtinParams,
                              bool facesPosition, const Matrix4x4f& worldToCamera, const Vector3f& cameraPosition)
{
    shaderContext.keywords.Set(kBuiltinKeywordBillboardFaceCameraPos, facesPosition);
    const BillboardCameraVectors vectors = CalculateBillboardCameraVectors(worldToCamera);
    builtinParams.SetVector(kShaderVecBillboardNormal, Vector4f(vectors.normal, 0));
    builtinParams.SetVector(kShaderVecBillboardTangent, Vector4f(vectors.tangent, 0));
    builtinParams.SetVector(kShaderVecBillboardCameraParams, Vector4f(cameraPosition, vectors.yaw));
}
