#include "Runtime/Math/JacobiSVD3x3.h"

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Matrix3x3f.h"

#include <algorithm>

// After McAdams et al., "Computing the Singular Value Decomposition of 3x3 matrices with minimal branching". Rotations
// are kept as quaternions: each step turns by an angle whose half has the cosine `ch` and the sine `sh`.

namespace
{
/// matrix = u * diagonal(values) * transposed(v)
struct SVD
{
    Quaternionf u, v;
    float values[3]; // by size; only the last may be negative
};

struct HalfAngle
{
    float ch, sh;

    float Cosine() const { return ch * ch - sh * sh; }
    float Sine() const { return 2.0F * ch * sh; }
};

HalfAngle Normalized(float ch, float sh)
{
    const float scale = ReciprocalSquareRoot(Splat(ch * ch + sh * sh))[0];
    return {ch * scale, sh * scale};
}

/// The turn in the plane of axes p and q.
Quaternionf MakeTurn(int p, int q, HalfAngle half)
{
    Quaternionf turn(0.0F, 0.0F, 0.0F, half.ch);
    turn[3 - p - q] = q == (p + 1) % 3 ? half.sh : -half.sh;
    return turn;
}

/// Finds the v that makes transposed(v) * s * v diagonal, or nearly so.
Quaternionf JacobiEigenanalysis(Matrix3x3f s)
{
    Quaternionf v = Quaternionf::kIdentity;
    for (int step = 0; step < 15; ++step)
    {
        const int p = step % 3;
        const int q = (p + 1) % 3;
        const int k = (p + 2) % 3;
        const float ch = 2.0F * (s.Get(p, p) - s.Get(q, q));
        const float sh = s.Get(q, p);
        const bool isSmall = ch * ch > 5.8284273F * sh * sh;
        const HalfAngle normalized = Normalized(ch, sh);
        const HalfAngle half = isSmall ? normalized : HalfAngle{0.9238795F, 0.3826834F};

        const float a = half.Cosine();
        const float b = half.Sine();
        const float pp = s.Get(p, p), qq = s.Get(q, q), pq = s.Get(q, p);
        const float pk = s.Get(k, p), qk = s.Get(k, q);
        s.Get(p, p) = a * (a * pp + b * pq) + b * (a * pq + b * qq);
        s.Get(q, q) = a * (a * qq - b * pq) - b * (a * pq - b * pp);
        s.Get(p, q) = s.Get(q, p) = a * (a * pq - b * pp) + b * (a * qq - b * pq);
        s.Get(p, k) = s.Get(k, p) = a * pk + b * qk;
        s.Get(q, k) = s.Get(k, q) = a * qk - b * pk;
        v = v * MakeTurn(p, q, half);
    }
    return Normalize(v);
}

/// Puts the longer of two columns first. One changes its sign, so that the exchange is a rotation.
void SortColumns(Matrix3x3f& b, Quaternionf& v, float lengths[3], int i, int j)
{
    if (!(lengths[j] > lengths[i]))
        return;
    constexpr float kSqrtHalf = 0.70710677F;
    const Vector3f first = b.GetColumn(i);
    b.SetColumn(i, b.GetColumn(j));
    b.SetColumn(j, -first);
    std::swap(lengths[i], lengths[j]);
    v = v * MakeTurn(i, j, {kSqrtHalf, kSqrtHalf});
}

/// Turns rows i and j of b so that element (j, i) becomes 0. Returns the turn.
Quaternionf ClearElement(Matrix3x3f& b, int i, int j)
{
    constexpr float kEpsilon = 1e-15F;
    const float pivot = b.Get(i, i);
    const float other = b.Get(j, i);
    const float length = __builtin_sqrtf(pivot * pivot + other * other);
    float sh = length > kEpsilon ? other : 0.0F;
    float ch = __builtin_fabsf(pivot) + std::max(length, kEpsilon);
    if (pivot < 0.0F)
        std::swap(ch, sh);
    const HalfAngle half = Normalized(ch, sh);
    const float cosine = half.Cosine();
    const float sine = half.Sine();
    for (int column = 0; column < 3; ++column)
    {
        const float upper = b.Get(i, column);
        const float lower = b.Get(j, column);
        b.Get(i, column) = cosine * upper + sine * lower;
        b.Get(j, column) = cosine * lower - sine * upper;
    }
    return MakeTurn(i, j, half);
}

SVD Decompose(const float* in)
{
    Matrix3x3f m, squared, b;
    m.SetBasis(Vector3f(in[0], in[1], in[2]), Vector3f(in[4], in[5], in[6]), Vector3f(in[8], in[9], in[10]));
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            squared.Get(i, j) = Dot(m.GetColumn(i), m.GetColumn(j));

    SVD result;
    result.v = JacobiEigenanalysis(squared);
    QuaternionToMatrix(result.v, b);
    b = (m *= b);

    float lengths[3];
    for (int i = 0; i < 3; ++i)
        lengths[i] = SqrMagnitude(b.GetColumn(i));
    SortColumns(b, result.v, lengths, 0, 1);
    SortColumns(b, result.v, lengths, 0, 2);
    SortColumns(b, result.v, lengths, 1, 2);

    result.u = ClearElement(b, 0, 1);
    result.u = result.u * ClearElement(b, 0, 2);
    result.u = result.u * ClearElement(b, 1, 2);
    for (int i = 0; i < 3; ++i)
        result.values[i] = b.Get(i, i);
    return result;
}
} // namespace

void PseudoInverse3x3(float* out, const float* in)
{
    const SVD svd = Decompose(in);
    Matrix3x3f u, v;
    QuaternionToMatrix(svd.u, u);
    QuaternionToMatrix(svd.v, v);
    for (int i = 0; i < 3; ++i)
        v.SetColumn(i, __builtin_fabsf(svd.values[i]) < 1e-6F ? Vector3f::kZero : v.GetColumn(i) / svd.values[i]);
    u.Transpose();
    v *= u;
    for (int i = 0; i < 3; ++i)
        StoreFloat4(out + 4 * i, LoadFloat3(v.m_Data + 3 * i));
}

Quaternionf ClosestRotation3x3(const float* in)
{
    const SVD svd = Decompose(in);
    return svd.u * Conjugate(svd.v);
}
