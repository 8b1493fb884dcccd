/*
 * Registers the engine's math functions under the names by which internal calls reach them. The
 * object at the end takes one function that runs the five Bind functions, and each of these ties
 * its group of names to a function. Where a function fits as it stands it is bound directly.
 * Otherwise a small adapter clamps the weight, normalises the input, remaps the result or turns an
 * in-place or output-parameter function into one that returns a value. The adapters hold no state
 * of their own.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/PerlinNoise.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Math/Vector3fMath.h"

#include <algorithm>
#include <cmath>

namespace
{
float Clamp01(float t)
{
    // Both comparisons are false for NaN, so it falls through to the last branch. 1.5 gives 1 and
    // -0.2 gives 0.
    return t < 0 ? 0 : t > 1 ? 1 : t; // NaN stays NaN
}

/// A matrix that one of its setters makes.
template <auto kSet, class... A>
Matrix4x4f Make(A... arguments)
{
    // The matrix starts uninitialised, so this fits only setters that write all sixteen elements.
    // A setter that keeps some of them, such as AdjustDepthRange, would leave or read garbage
    // here.
    Matrix4x4f matrix;
    (matrix.*kSet)(arguments...);
    return matrix;
}

/// Places an object that looks to a point.
Matrix4x4f LookAt(const Vector3f& from, const Vector3f& to, const Vector3f& up)
{
    Matrix3x3f rotation;
    LookRotationToMatrix(to - from, up, rotation);
    Matrix4x4f matrix(rotation);
    // SetPosition keeps element (3, 3), so the matrix has to be built from the rotation first:
    // that puts the 1 there.
    matrix.SetPosition(from);
    return matrix;
}

Matrix4x4f Inverse(const Matrix4x4f& matrix)
{
    Matrix4x4f inverse;
    // The flag isn't needed to tell failure: a matrix without an inverse comes back as all zeros.
    Matrix4x4f::Invert(matrix, inverse);
    return inverse;
}

Matrix4x4f Transpose(const Matrix4x4f& matrix)
{
    Matrix4x4f transposed = matrix;
    transposed.Transpose();
    return transposed;
}

void BindMatrixCalls()
{
    BindInternalCall<&Matrix4x4f::GetRotation>("QuarnEngine.Matrix4x4::GetRotation_Injected");
    BindInternalCall<&Matrix4x4f::GetLossyScale>("QuarnEngine.Matrix4x4::GetLossyScale_Injected");
    BindInternalCall<&Matrix4x4f::GetDeterminant>("QuarnEngine.Matrix4x4::GetDeterminant_Injected");
    BindInternalCall<&Matrix4x4f::DecomposeProjection>("QuarnEngine.Matrix4x4::DecomposeProjection_Injected");
    BindInternalCall<&Matrix4x4f::ValidTRS>("QuarnEngine.Matrix4x4::ValidTRS_Injected");
    // The tolerance holds for each element by itself, and one NaN is enough for false.
    BindInternalCall("QuarnEngine.Matrix4x4::IsIdentity_Injected",
                     [](const Matrix4x4f& matrix) { return matrix.IsIdentity(0.00001F); });

    // Bound as it is, so the success flag and the matrix both belong to the call, unlike Inverse
    // below, which returns the matrix alone.
    BindInternalCall<&Matrix4x4f::Invert3DAffine>("QuarnEngine.Matrix4x4::Inverse3DAffine_Injected");
    BindInternalCall<&Inverse>("QuarnEngine.Matrix4x4::Inverse_Injected");
    BindInternalCall<&Transpose>("QuarnEngine.Matrix4x4::Transpose_Injected");

    // The lambda takes references, while an instance of Make takes its arguments by value. The
    // projections below have plain floats, so they can bind Make itself.
    BindInternalCall("QuarnEngine.Matrix4x4::TRS_Injected",
                     [](const Vector3f& position, const Quaternionf& rotation, const Vector3f& scale)
                     { return Make<&Matrix4x4f::SetTRS>(position, rotation, scale); });
    // The argument types are spelled out because there is no call here from which the pack could
    // be deduced.
    BindInternalCall<&Make<&Matrix4x4f::SetOrtho, float, float, float, float, float, float>>(
        "QuarnEngine.Matrix4x4::Ortho_Injected");
    BindInternalCall<&Make<&Matrix4x4f::SetPerspective, float, float, float, float>>(
        "QuarnEngine.Matrix4x4::Perspective_Injected");
    BindInternalCall<&Make<&Matrix4x4f::SetFrustum, float, float, float, float, float, float>>(
        "QuarnEngine.Matrix4x4::Frustum_Injected");
    BindInternalCall<&LookAt>("QuarnEngine.Matrix4x4::LookAt_Injected");
}

void BindVectorCalls()
{
    BindInternalCall("QuarnEngine.Vector3::Slerp_Injected",
                     [](const Vector3f& a, const Vector3f& b, float t) { return SlerpVector3(a, b, Clamp01(t)); });
    BindInternalCall<&SlerpVector3>("QuarnEngine.Vector3::SlerpUnclamped_Injected");
    BindInternalCall("QuarnEngine.Vector3::OrthoNormalize2",
                     [](Vector3f& normal, Vector3f& tangent) { OrthoNormalize(normal, tangent); });
    BindInternalCall("QuarnEngine.Vector3::OrthoNormalize3", [](Vector3f& normal, Vector3f& tangent, Vector3f& binormal)
                     { OrthoNormalize(normal, tangent, binormal); });
    BindInternalCall<&RotateTowards>("QuarnEngine.Vector3::RotateTowards_Injected");
}

// A quaternion and its negative are the same rotation, so b is negated when it lies in the other
// half: the blend then goes the short way round. With a = (0, 0, 0, 1), b = (0, 0, 0, -1) and t =
// 0.5 the result stays a, where the plain sum would be zero. A straight blend is shorter than 1
// between its ends, hence the normalising.
Quaternionf Lerp(const Quaternionf& a, const Quaternionf& b, float t)
{
    return NormalizeSafe(a + ((Dot(a, b) < 0 ? -b : b) - a) * t);
}

void ToAxisAngle(const Quaternionf& q, Vector3f& axis, float& radians)
{
    const Quaternionf rotation = NormalizeSafe(q);
    const Vector3f xyz(rotation.x, rotation.y, rotation.z);
    const float length = Magnitude(xyz);
    // For length 1 the vector part is as long as the sine of half the angle, and w is the cosine.
    // (0, 0, 0.7071, 0.7071) gives atan2 = pi / 4, so the angle is pi / 2 about z. The length is
    // never negative, which keeps the angle within 0 to 2 pi.
    radians = 2 * std::atan2(length, rotation.w); // next to 1, w alone can't tell small turns
    // With almost no vector part there is no direction to divide out, so x stands in. The angle is
    // then near 0, or near 2 pi if w is negative.
    axis = length > 0.000001F ? xyz / length : Vector3f(1, 0, 0);
}

Quaternionf AngleAxis(float degrees, const Vector3f& axis)
{
    const float length = Magnitude(axis);
    // Written as a negated comparison so that a NaN length gives the identity too.
    if (!(length > 0.000001F))
        return Quaternionf::kIdentity;
    const float half = degrees / 360 * kPi;
    // Dividing by the length here lets the axis have any length. For 90 degrees about (0, 2, 0)
    // the factor is 0.7071 / 2, so y becomes 0.7071, and w is 0.7071 as well.
    const Vector3f xyz = axis * (std::sin(half) / length);
    return Quaternionf(xyz.x, xyz.y, xyz.z, std::cos(half));
}

Quaternionf LookRotation(const Vector3f& forward, const Vector3f& up)
{
    Quaternionf rotation = Quaternionf::kIdentity;
    // The result is used only on success. Failure goes on to the cases below, which ask whether
    // forward has a direction at all.
    if (LookRotationToQuaternion(forward, up, rotation))
        return rotation;
    const float length = Magnitude(forward);
    if (length > 0.00001F) // straight up or down: any turn will do
        return MatrixToQuaternion(FromToRotation(Vector3f(0, 0, 1), forward / length));
    LogMessage("Look rotation viewing vector is zero");
    return Quaternionf::kIdentity;
}

void BindQuaternionCalls()
{
    BindInternalCall<&FromToQuaternion>("QuarnEngine.Quaternion::FromToRotation_Injected");
    // The conjugate equals the inverse only for length 1; for other lengths the two differ by the
    // squared length.
    BindInternalCall<&Conjugate>("QuarnEngine.Quaternion::Inverse_Injected");
    BindInternalCall("QuarnEngine.Quaternion::Slerp_Injected",
                     [](const Quaternionf& a, const Quaternionf& b, float t) { return Slerp(a, b, Clamp01(t)); });
    BindInternalCall("QuarnEngine.Quaternion::SlerpUnclamped_Injected",
                     [](const Quaternionf& a, const Quaternionf& b, float t) { return Slerp(a, b, t); });
    // This and the next call share Lerp and differ only in the clamp: a weight of 1.5 stops at b
    // here, but goes past it there.
    BindInternalCall("QuarnEngine.Quaternion::Lerp_Injected",
                     [](const Quaternionf& a, const Quaternionf& b, float t) { return Lerp(a, b, Clamp01(t)); });
    BindInternalCall("QuarnEngine.Quaternion::LerpUnclamped_Injected",
                     [](const Quaternionf& a, const Quaternionf& b, float t) { return Lerp(a, b, t); });
    BindInternalCall("QuarnEngine.Quaternion::Internal_FromEulerRad_Injected",
                     [](const Vector3f& euler) { return EulerToQuaternion(euler); });
    BindInternalCall("QuarnEngine.Quaternion::Internal_ToEulerRad_Injected",
                     [](const Quaternionf& q) { return QuaternionToEuler(NormalizeSafe(q)); });
    BindInternalCall<&ToAxisAngle>("QuarnEngine.Quaternion::Internal_ToAxisAngleRad_Injected");
    BindInternalCall<&AngleAxis>("QuarnEngine.Quaternion::AngleAxis_Injected");
    BindInternalCall<&LookRotation>("QuarnEngine.Quaternion::LookRotation_Injected");
}

// Takes it as an unsigned number: 0 and what is above 2^31 come out as 0.
uint32_t NextPowerOfTwo(uint32_t value)
{
    // Taking 1 off first lets a power of two map to itself. The shifts then copy the highest set
    // bit into all lower ones, and adding 1 carries into the next bit: 17 becomes 16, then 31,
    // then 32, while 16 becomes 15 and then 16 again. For 0 both steps wrap round.
    uint32_t bits = value - 1;
    for (int shift = 16; shift > 0; shift /= 2)
        bits |= bits >> shift;
    return bits + 1;
}

int32_t ClosestPowerOfTwo(uint32_t value)
{
    const uint32_t next = NextPowerOfTwo(value);
    const uint32_t before = next >> 1;
    // A tie goes up: 5 is 1 from 4 and 3 from 8, so it gives 4, but 6 is 2 from both and gives 8.
    // For 0 both candidates are 0.
    return int32_t(value - before < next - value ? before : next);
}

/// Noise from about 0 to 1.
float ToUnitRange(float noise)
{
    // Maps -0.69 to 0 and 0.793 to 1. Nothing is clamped, so noise beyond these bounds leaves the
    // range.
    return (noise + 0.69F) / 1.483F;
}

void BindMathfCalls()
{
    // A negative number such as -5 turns into an unsigned one above 2^31 and so gives 0.
    BindInternalCall("QuarnEngine.Mathf::NextPowerOfTwo", [](int32_t value) { return int32_t(NextPowerOfTwo(value)); });
    BindInternalCall("QuarnEngine.Mathf::ClosestPowerOfTwo", [](int32_t value) { return ClosestPowerOfTwo(value); });
    // The mask clears the lowest set bit, so nothing is left of 8 & 7, but 6 & 5 leaves 4. Zero
    // counts as a power of two. The unsigned type lets 0 and the lowest integer wrap without
    // undefined behaviour.
    BindInternalCall("QuarnEngine.Mathf::IsPowerOfTwo",
                     [](int32_t value) { return (uint32_t(value) & (uint32_t(value) - 1)) == 0; });

    // Below 0 the curve goes straight on, in this direction alone.
    BindInternalCall("QuarnEngine.Mathf::GammaToLinearSpace",
                     [](float value) { return SignedGammaToLinearSpace(value); });
    BindInternalCall("QuarnEngine.Mathf::LinearToGammaSpace", [](float value) { return LinearToGammaSpace(value); });
    BindInternalCall<&CorrelatedColorTemperatureToRGB>("QuarnEngine.Mathf::CorrelatedColorTemperatureToRGB_Injected");
    BindInternalCall<&FloatToHalf>("QuarnEngine.Mathf::FloatToHalf");
    BindInternalCall<&HalfToFloat>("QuarnEngine.Mathf::HalfToFloat");
    BindInternalCall("QuarnEngine.Mathf::PerlinNoise",
                     [](float x, float y) { return ToUnitRange(PerlinNoise2D(x, y)); });
    BindInternalCall("QuarnEngine.Mathf::PerlinNoise1D", [](float x) { return ToUnitRange(PerlinNoise1D(x)); });
}

void BindHarmonicsCalls()
{
    using Harmonics = SphericalHarmonicsL2;
    BindInternalCall<&Harmonics::SetZero>("QuarnEngine.Rendering.SphericalHarmonicsL2::SetZero_Injected");
    BindInternalCall<&Harmonics::AddAmbient>("QuarnEngine.Rendering.SphericalHarmonicsL2::AddAmbientLight_Injected");
    BindInternalCall<&Harmonics::AddDirectionalLight>(
        "QuarnEngine.Rendering.SphericalHarmonicsL2::AddDirectionalLightInternal_Injected");
    // The shorter span sets the count: five directions with room for three colors evaluate three,
    // and an empty span evaluates none.
    BindInternalCall(
        "QuarnEngine.Rendering.SphericalHarmonicsL2::EvaluateInternal",
        [](const Harmonics& self, std::span<const Vector3f> directions, std::span<Vector4f> colors)
        { self.Evaluate(directions.data(), int(std::min(directions.size(), colors.size())), colors.data()); });
}

// The Bind functions are reached only through this list, so a new group has to be added here or
// its names stay unbound.
const CoreInternalCalls s_Calls(
    []
    {
        BindHarmonicsCalls();
        BindMatrixCalls();
        BindVectorCalls();
        BindQuaternionCalls();
        BindMathfCalls();
    });
} // namespace
