#include "Runtime/Graphics/BatchVertices.h"

#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"

#include <bit>
#include <cstring>

namespace
{
constexpr size_t kNormalSize = sizeof(Vector3f);
constexpr size_t kTangentSize = sizeof(Vector4f);

/// All that is the same for every vertex of a call.
struct Transform
{
    Matrix4x4f matrix;
    Matrix3x3f normalMatrix;
    float handedness; ///< factor of the tangents' w
    Vector3f madeNormal;
    Vector4f madeTangent;
    ColorRGBA32 color;
    uint32_t flags;
};

Transform Prepare(const Matrix4x4f& matrix, uint32_t flags, ColorRGBA32 color)
{
    Transform result;
    result.flags = flags;
    result.color = color;
    result.normalMatrix = matrix;
    if (flags & kBatchScalesUnevenly)
        result.normalMatrix.InvertTranspose();
    result.matrix = matrix;
    const float flipX = flags & kBatchFlipsX ? -1 : 1;
    result.matrix.Scale(Vector3f(flipX, flags & kBatchFlipsY ? -1 : 1, 1));
    result.handedness = std::popcount(flags & (kBatchFlipsX | kBatchFlipsY | kBatchMatrixMirrors)) % 2 ? -1 : 1;
    const float facing = flags & kBatchFacesBackward ? -1 : 1;
    result.madeNormal = result.normalMatrix.GetColumn(2) * facing;
    result.madeTangent = Vector4f(matrix.GetAxis(0) * flipX, facing * result.handedness);
    return result;
}

template <class T>
T Read(const uint8_t* from)
{
    T value;
    memcpy(&value, from, sizeof(value));
    return value;
}
template <class T>
void Write(uint8_t*& out, const T& value)
{
    memcpy(out, &value, sizeof(value));
    out += sizeof(value);
}

/// Moves coordinates to the grid that are as near to it as rounding leaves them.
Float4 MoveToGrid(Float4 place, float linesPerUnit)
{
    constexpr float kRounding = 1.0F / (1 << 21); // some units in the last place, from the stored position on
    constexpr float kWhole = 1 << 23;             // takes the digits behind the point from positive numbers
    const Float4 size = Abs(place);
    const Float4 line = (size * linesPerUnit + kWhole - kWhole) * (1 / linesPerUnit);
    return Abs(line - size) <= size * kRounding ? Float4(Int4(line) | SignBits(place)) : place;
}

template <bool kNormal, bool kTangent, bool kMakes>
void Run(uint8_t* out, const Transform& transform, uint32_t count, const BatchVertexSource& source)
{
    const Float4 x = LoadFloat4(transform.matrix.m_Data), y = LoadFloat4(transform.matrix.m_Data + 4),
                 z = LoadFloat4(transform.matrix.m_Data + 8), w = LoadFloat4(transform.matrix.m_Data + 12);
    const Float4 origin = {source.gridOrigin.x, source.gridOrigin.y, source.gridOrigin.z, 0};
    const uint32_t flags = kMakes ? transform.flags : 0;
    const bool hasNormal = kNormal || transform.flags & kBatchSkipsNormal;
    const size_t tangentOffset = sizeof(Vector3f) + (hasNormal ? kNormalSize : 0);
    const auto* vertex = static_cast<const uint8_t*>(source.positions);
    const auto* rest = static_cast<const uint8_t*>(source.rest);
    const size_t restSize = rest ? source.restSize / 4 * 4 : 0;
    for (uint32_t i = 0; i < count; ++i, vertex += source.positionStride)
    {
        const auto position = Read<Vector3f>(vertex);
        const Float4 moved = x * position.x + y * position.y + z * position.z + w;
        const Float4 placed =
            source.gridLinesPerUnit > 0 ? MoveToGrid(moved + origin, source.gridLinesPerUnit) - origin : moved;
        Write(out, Vector3f(placed[0], placed[1], placed[2]));
        if constexpr (kNormal)
            Write(out, transform.normalMatrix.MultiplyVector3(Read<Vector3f>(vertex + sizeof(Vector3f))));
        else if (flags & kBatchMakesNormal)
            Write(out, transform.madeNormal);
        if constexpr (kTangent)
        {
            const auto tangent = Read<Vector4f>(vertex + tangentOffset);
            const Float4 turned = x * tangent.x + y * tangent.y + z * tangent.z;
            Write(out, Vector4f(turned[0], turned[1], turned[2], tangent.w * transform.handedness));
        }
        else if (flags & kBatchMakesTangent)
            Write(out, transform.madeTangent);
        if (flags & kBatchMakesColor)
            Write(out, transform.color);
        if (restSize == sizeof(Vector2f)) // nearly always: a texture coordinate
            Write(out, Read<uint64_t>(rest));
        else if (restSize > 0)
        {
            memcpy(out, rest, restSize);
            out += restSize;
        }
        if (rest)
            rest += source.restStride;
        if (flags & kBatchMakesTexCoord)
            Write(out, Vector2f::kZero);
    }
}
} // namespace

uint32_t GetBatchVertexSize(uint32_t flags, uint32_t restSize)
{
    size_t size = sizeof(Vector3f) + restSize / 4 * 4;
    size += flags & (kBatchHasNormal | kBatchMakesNormal) ? kNormalSize : 0;
    size += flags & (kBatchHasTangent | kBatchMakesTangent) ? kTangentSize : 0;
    size += flags & kBatchMakesColor ? sizeof(ColorRGBA32) : 0;
    size += flags & kBatchMakesTexCoord ? sizeof(Vector2f) : 0;
    return uint32_t(size);
}

void TransformBatchVertices(void* out, const Matrix4x4f& matrix, uint32_t count, const BatchVertexSource& source,
                            uint32_t flags, ColorRGBA32 color)
{
    constexpr uint32_t kMakes = kBatchMakesNormal | kBatchMakesTangent | kBatchMakesColor | kBatchMakesTexCoord;
    constexpr decltype(&Run<false, false, false>) kLoops[] = {
        &Run<false, false, false>, &Run<true, false, false>, &Run<false, true, false>, &Run<true, true, false>,
        &Run<false, false, true>,  &Run<true, false, true>,  &Run<false, true, true>,  &Run<true, true, true>};
    const uint32_t loop = (flags & (kBatchHasNormal | kBatchHasTangent)) | (flags & kMakes ? 4 : 0);
    kLoops[loop](static_cast<uint8_t*>(out), Prepare(matrix, flags, color), count, source);
}
