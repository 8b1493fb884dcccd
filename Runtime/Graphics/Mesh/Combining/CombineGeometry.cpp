/*
 * Joins parts of several meshes into one new mesh. CombineGeometry has a Combination go over the
 * same instance list four times: it settles channels, formats and size, then fills vertices
 * channel by channel, then indices, then bones. The layout has to come first because the other
 * steps count on the sized vertex data, and the sub-mesh bounds need placed positions. ForEach
 * adds up the vertex ranges in list order, so an instance starts at the same vertex in each
 * filling step and its indices and weights meet its vertices.
 */
#include "Runtime/Graphics/Mesh/Combining/CombineGeometry.h"

#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>
#include <cmath>
#include <cstring>

constexpr Vector4f kNoScaleOffset(1, 1, 0, 0);

bool IsMeshCombinable(const SharedMeshData& mesh)
{
    const auto getDimension = [&](uint32_t channel)
    { return mesh.vertices.HasChannel(channel) ? mesh.vertices.GetChannel(channel).dimension : 0; };
    const int normal = getDimension(kChannelNormal), tangent = getDimension(kChannelTangent);
    // Change passes over channels with fewer components than it works on, so a position with two
    // would stay unmoved. Normals and tangents may be missing, which counts as 0, but a position
    // may not.
    return mesh.vertices.GetData() && getDimension(kChannelPosition) >= 3 && (normal == 0 || normal >= 3) &&
           (tangent == 0 || tangent >= 4);
}

namespace
{
/// The vertices that an instance brings along.
struct VertexRange
{
    uint32_t first;
    uint32_t count;
};

VertexRange GetRange(const CombineInstance& instance, bool isWhole)
{
    const uint32_t vertexCount = instance.mesh->vertices.GetVertexCount();
    if (isWhole)
        return {0, vertexCount};
    // Scripts may have given the sub-mesh any range.
    const SubMesh& subMesh = instance.mesh->subMeshes[instance.subMesh];
    // Summed in 64 bits so that two large values don't wrap, then cut off at the mesh's end, which
    // also keeps the subtraction below from going under zero. In a mesh of 100 vertices, base 90,
    // first 5 and count 20 give first 95 and count 5.
    const uint64_t first = std::min<uint64_t>(uint64_t(subMesh.baseVertex) + subMesh.firstVertex, vertexCount);
    return {uint32_t(first), uint32_t(std::min<uint64_t>(subMesh.vertexCount, vertexCount - first))};
}

const SharedMeshData& GetSource(const CombineInstance& instance, uint32_t channel)
{
    // The Enlighten stream wins over the additional one. When none has the channel the mesh is
    // returned all the same, so callers still have to ask HasChannel.
    for (const SharedMeshData* stream : {instance.enlightenVertexStream, instance.additionalVertexStreams})
        if (stream && stream->vertices.HasChannel(channel))
            return *stream;
    return *instance.mesh;
}

uint32_t GetChannels(const CombineInstance& instance)
{
    uint32_t channels = instance.mesh->vertices.GetChannelMask();
    for (const SharedMeshData* stream : {instance.enlightenVertexStream, instance.additionalVertexStreams})
        channels |= stream ? stream->vertices.GetChannelMask() : 0;
    constexpr uint32_t kTexCoord = 1 << kChannelTexCoord0;
    // A placed lightmap set differs from set 0 and needs a channel of its own, even when no stream
    // has one. Without the bit, FillVertices would skip the channel and the placement would be
    // lost.
    if ((channels & kTexCoord) && instance.lightmapScaleOffset != kNoScaleOffset)
        channels |= kTexCoord << 1;
    if ((channels & kTexCoord) && instance.realtimeLightmapScaleOffset != kNoScaleOffset)
        channels |= kTexCoord << 2;
    return channels;
}

/// Formats of a higher rank hold more.
int GetFormatRank(VertexAttributeFormat format)
{
    // Decides in ChooseLayout when sources differ: Float16 against a format of the default rank is
    // 7 to 4, so both are stored as Float16. On a tie the format met first stays.
    switch (format)
    {
    case kVertexFloat:
        return 10;
    case kVertexUInt32:
    case kVertexSInt32:
        return 9;
    case kVertexUInt16:
    case kVertexSInt16:
        return 8;
    case kVertexFloat16:
        return 7;
    case kVertexUInt8:
    case kVertexSInt8:
        return 6;
    case kVertexUNorm16:
    case kVertexSNorm16:
        return 5;
    default:
        return 4;
    }
}

/// Whether no other format can be converted to it.
bool IsOnlyRead(VertexAttributeFormat format)
{
    return format == kVertexUNorm16 || format == kVertexSNorm16;
}

/// A combined mesh while it is filled, channel by channel.
class Combination
{
public:
    Combination(std::span<const CombineInstance> instances, const CombineOptions& options, SharedMeshData& out)
        : m_Instances(instances), m_Options(options), m_Out(out), m_Vertices(out.vertices)
    {
    }

    void ChooseLayout();
    void FillVertices();
    void FillIndices();
    void FillBones(dynamic_array<BoneWeights4>& weights);

private:
    VertexRange GetRange(const CombineInstance& instance) const
    {
        return ::GetRange(instance, m_Options.takesWholeMeshes);
    }
    /// Calls `function(instance, range, first vertex of ours)`.
    template <class Function>
    void ForEach(const Function& function) const
    {
        uint32_t first = 0;
        for (const CombineInstance& instance : m_Instances)
        {
            const VertexRange range = GetRange(instance);
            function(instance, range, first);
            first += range.count;
        }
    }

    /// Returns false when the source lacks the channel: the vertices then get a default.
    bool CopyChannel(const SharedMeshData& source, uint32_t from, uint32_t channel, const VertexRange& range,
                     uint32_t first);
    /// Calls `function(value)` for each, as floats.
    template <class T, class Function>
    void Change(uint32_t channel, uint32_t first, uint32_t count, const Function& function);
    void PlaceNormals(uint32_t channel, const Matrix4x4f& transform, uint32_t first, uint32_t count);

    const std::span<const CombineInstance> m_Instances;
    const CombineOptions& m_Options;
    SharedMeshData& m_Out;
    VertexData& m_Vertices;
};

void Combination::ChooseLayout()
{
    uint32_t channels = 1 << kChannelPosition;
    VertexAttributeFormats formats = {};
    uint32_t vertexCount = 0;
    for (const CombineInstance& instance : m_Instances)
    {
        vertexCount += GetRange(instance).count;
        channels |= GetChannels(instance);
        for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
        {
            const VertexData& source = GetSource(instance, channel).vertices;
            if (!source.HasChannel(channel))
                continue;
            const auto attribute = source.GetAttributeFormats().channels[channel];
            auto& ours = formats.channels[channel];
            // A format that can't be written becomes Float, whose rank of 10 no later source
            // beats. Otherwise the first source sets the format, recognised by the dimension that
            // is still 0, and later ones replace it if they rank higher.
            if (IsOnlyRead(attribute.format))
                ours.format = kVertexFloat;
            else if (ours.dimension == 0 || GetFormatRank(attribute.format) > GetFormatRank(ours.format))
                ours.format = attribute.format;
            ours.dimension = std::max(ours.dimension, attribute.dimension);
        }
    }
    for (uint32_t set = 1; set <= 2; ++set) // made of the first set
        if (auto& ours = formats.channels[kChannelTexCoord0 + set]; ours.dimension == 0)
            ours = formats.channels[kChannelTexCoord0];
    m_Vertices.Resize(vertexCount, channels, 0, m_Vertices.GetChannelOrder(), formats);
}

bool Combination::CopyChannel(const SharedMeshData& source, uint32_t from, uint32_t channel, const VertexRange& range,
                              uint32_t first)
{
    if (source.vertices.HasChannel(from))
    {
        CopyVertexChannel(range.count, {source.vertices, source.vertices.GetData(), from, range.first},
                          {m_Vertices, m_Vertices.GetData(), channel, first});
        return true;
    }
    constexpr uint32_t kOne = 1;
    static constexpr float kDefaults[kChannelTexCoord0][4] = {{0, 0, 0, 1}, {0, 1, 0, 0}, {1, 0, 0, 1}, {1, 1, 1, 1}};
    static constexpr float kZero[4] = {}, kFirstBone[4] = {1, 0, 0, 0};
    const float* const values = channel < kChannelTexCoord0      ? kDefaults[channel]
                                : channel == kChannelBlendWeight ? kFirstBone
                                                                 : kZero;
    const auto attribute = m_Vertices.GetAttributeFormats().channels[channel];
    // Counts on the integer formats standing from kVertexUInt8 on in the enum. They need real
    // integers as input: the bits of the float 1 would read as 1065353216.
    const bool isInteger = attribute.format >= kVertexUInt8;
    uint32_t integers[4];
    std::transform(values, values + 4, integers, [](float value) { return value != 0 ? kOne : 0; });
    const auto* const data =
        isInteger ? reinterpret_cast<const uint8_t*>(integers) : reinterpret_cast<const uint8_t*>(values);
    const VertexAttributeFormat format = isInteger ? kVertexUInt32 : kVertexFloat;
    uint8_t vertex[16];
    const size_t size = GetVertexFormatSize(attribute.format) * attribute.dimension;
    if (attribute.format == format)
        memcpy(vertex, data, size);
    else
        ConvertVertexAttributes(1, {data, 0, format, attribute.dimension},
                                {vertex, 0, attribute.format, attribute.dimension}, 0);
    const size_t stride = m_Vertices.GetStreamOfChannel(channel).stride;
    uint8_t* const out = m_Vertices.GetData() + m_Vertices.GetChannelOffset(channel) + first * stride;
    for (uint32_t i = 0; i < range.count; ++i)
        memcpy(out + i * stride, vertex, size);
    return false;
}

template <class T, class Function>
void Combination::Change(uint32_t channel, uint32_t first, uint32_t count, const Function& function)
{
    constexpr uint8_t kDimension = sizeof(T) / sizeof(float);
    const auto attribute = m_Vertices.GetAttributeFormats().channels[channel];
    const size_t stride = m_Vertices.GetStreamOfChannel(channel).stride;
    uint8_t* const data = m_Vertices.GetData() + m_Vertices.GetChannelOffset(channel) + first * stride;
    if (attribute.dimension < kDimension)
        return;
    // Floats can be changed where they are. Components past those of T aren't touched: a Vector2f
    // changes x and y of a four-part coordinate and leaves the rest.
    if (attribute.format == kVertexFloat)
    {
        for (uint32_t i = 0; i < count; ++i)
            function(*reinterpret_cast<T*>(data + i * stride));
        return;
    }
    dynamic_array<T> values(kMemTempAlloc);
    values.resize_uninitialized(count);
    const VertexAttributeRun<uint8_t> floats = {reinterpret_cast<uint8_t*>(values.data()), sizeof(T), kVertexFloat,
                                                kDimension};
    ConvertVertexAttributes(count, {data, stride, attribute.format, attribute.dimension}, floats, 0);
    std::for_each(values.begin(), values.end(), function);
    ConvertVertexAttributes(count, {floats.data, sizeof(T), kVertexFloat, kDimension},
                            {data, stride, attribute.format, kDimension}, 0);
}

/// Normals stay upright on what they belong to, tangents stay within it. Both keep their length.
void Combination::PlaceNormals(uint32_t channel, const Matrix4x4f& transform, uint32_t first, uint32_t count)
{
    constexpr float kTolerance = 1e-5F;
    Matrix3x3f matrix(transform);
    const float lengths[] = {SqrMagnitude(transform.GetAxis(0)), SqrMagnitude(transform.GetAxis(1)),
                             SqrMagnitude(transform.GetAxis(2))};
    const auto [least, most] = std::minmax({lengths[0], lengths[1], lengths[2]});
    // Scale (2, 2, 2) gives squares of 4, 4, 4 and a ratio of 1, which is even. Scale (1, 2, 1)
    // gives 1, 4, 1 and a root of 2, which is uneven. Zero is tested first because the ratio
    // divides by it.
    const bool isUneven = least == 0 || std::sqrt(most / least) >= 1 + kTolerance;
    if (isUneven && channel == kChannelNormal)
    {
        // With scale (1, 2, 1), the direction (1, -1, 0) within a slope becomes (1, -2, 0). The
        // inverse transpose turns the slope's normal (1, 1, 0) into (1, 0.5, 0), still at right
        // angles as 1 - 1 = 0. The plain matrix would give (1, 2, 0) and tilt it. Tangents lie
        // within the surface, so they keep the plain matrix.
        matrix = Matrix3x3f(GetWorldToObject(transform));
        matrix.Transpose();
    }
    else if (!isUneven)
        matrix.Scale(Vector3f::kOne * (1 / std::sqrt(lengths[0])));
    const auto place = [&](Vector3f& direction)
    {
        direction = matrix.MultiplyVector3(direction);
        if (!isUneven)
            return;
        // Uneven scale changes the length depending on direction, so the result is brought to 1.
        // One that is too short becomes zero instead of being divided by almost nothing. Even
        // scale was already divided out of the matrix.
        const float length = Magnitude(direction);
        direction = length > kTolerance ? direction / length : Vector3f::kZero;
    };
    if (channel == kChannelNormal)
        return Change<Vector3f>(channel, first, count, place);
    // The w of a tangent says on which side the third axis of its frame lies. Mirroring, such as
    // scale (-1, 1, 1) with determinant -1, swaps the sides, so 1 becomes -1.
    const float side = transform.GetDeterminant() < 0 ? -1 : 1;
    Change<Vector4f>(channel, first, count,
                     [&](Vector4f& tangent)
                     {
                         Vector3f direction = tangent.GetXYZ();
                         place(direction);
                         tangent = Vector4f(direction, tangent.w * side);
                     });
}

void Combination::FillVertices()
{
    for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
    {
        if (!m_Vertices.HasChannel(channel))
            continue;
        ForEach(
            [&](const CombineInstance& instance, const VertexRange& range, uint32_t first)
            {
                const SharedMeshData& source = GetSource(instance, channel);
                uint32_t from = channel;
                const bool isTexCoord = channel > kChannelTexCoord0 && channel <= kChannelTexCoord7;
                // A missing set takes the next lower one that is there: for set 3 of a mesh with
                // sets 0 and 1, `from` goes 3, 2, 1. It stops at set 0 in any case, and if that is
                // missing too, CopyChannel writes zeros.
                while (isTexCoord && from > kChannelTexCoord0 && !source.vertices.HasChannel(from))
                    --from;
                const bool isThere = CopyChannel(source, from, channel, range, first);

                const Vector4f& place = channel == kChannelTexCoord0 + 1   ? instance.lightmapScaleOffset
                                        : channel == kChannelTexCoord0 + 2 ? instance.realtimeLightmapScaleOffset
                                                                           : kNoScaleOffset;
                // Comes before the test of usesTransforms because lightmap placement doesn't
                // depend on it. With (0.5, 0.5, 0.5, 0), the coordinate (1, 1) becomes (1 * 0.5 +
                // 0.5, 1 * 0.5 + 0) = (1, 0.5).
                if (place != kNoScaleOffset)
                    Change<Vector2f>(channel, first, range.count,
                                     [&](Vector2f& uv)
                                     { uv = Vector2f(uv.x * place.x + place.z, uv.y * place.y + place.w); });
                if (!m_Options.usesTransforms || !isThere)
                    return;
                if (channel == kChannelPosition)
                    Change<Vector3f>(channel, first, range.count,
                                     [&](Vector3f& position)
                                     { position = instance.transform.MultiplyPoint3(position); });
                else if (channel == kChannelNormal || channel == kChannelTangent)
                    PlaceNormals(channel, instance.transform, first, range.count);
            });
    }
}

void Combination::FillIndices()
{
    m_Out.indexFormat = m_Options.indexFormat;
    dynamic_array<uint32_t> all(kMemTempAlloc), triangles(kMemTempAlloc);
    // Ends a sub-mesh that runs from firstIndex to the last index so far. The start is stored in
    // bytes: index 6 is byte 12 with 16-bit indices.
    const auto finish = [&](size_t firstIndex)
    {
        SubMesh& subMesh = m_Out.subMeshes.emplace_back();
        subMesh.firstIndexByte = uint32_t(firstIndex * m_Out.GetIndexSize());
        subMesh.indexCount = uint32_t(all.size() - firstIndex);
    };
    ForEach(
        [&](const CombineInstance& instance, const VertexRange& range, uint32_t first)
        {
            // Mirroring reverses the order in which a triangle's corners go round, and with it the
            // side that counts as its front. Turning the triangles over restores it.
            const bool isMirrored = Matrix3x3f(instance.transform).GetDeterminant() < 0;
            const uint32_t begin = m_Options.takesWholeMeshes ? 0 : instance.subMesh;
            const uint32_t end =
                m_Options.takesWholeMeshes ? uint32_t(instance.mesh->subMeshes.size()) : instance.subMesh + 1;
            for (uint32_t subMesh = begin; subMesh < end; ++subMesh)
            {
                const size_t firstIndex = all.size();
                triangles.clear();
                ExtractSubMeshTriangles(triangles, subMesh, *instance.mesh, true);
                if (isMirrored)
                    TurnTrianglesOver(triangles);
                // One unsigned comparison covers both ends: with range.first 10, index 5 wraps to
                // 4294967291, far past the count.
                const auto isOutside = [&](uint32_t index) { return index - range.first >= range.count; };
                for (size_t i = 0; i + 2 < triangles.size(); i += 3)
                {
                    const uint32_t* const corners = &triangles[i];
                    // One corner outside drops the whole triangle. That vertex wasn't copied, so
                    // its index would lead into another instance's vertices or past the end.
                    if (std::any_of(corners, corners + 3, isOutside))
                        continue;
                    for (int corner = 0; corner < 3; ++corner)
                        all.push_back(corners[corner] - range.first + first);
                }
                // Also done when no triangle is left, so that the sub-meshes still match the input
                // one by one.
                if (!m_Options.mergesSubMeshes)
                    finish(firstIndex);
            }
        });
    if (m_Options.mergesSubMeshes)
        finish(0);

    m_Out.indices.resize_uninitialized(all.size() * m_Out.GetIndexSize());
    // Narrowing drops the upper bits without notice, so the caller has to make sure that 16 bits
    // are enough. CombineMeshes does so with CheckVertexCount.
    if (m_Options.indexFormat == kMeshIndices16)
        std::copy(all.begin(), all.end(), reinterpret_cast<uint16_t*>(m_Out.indices.data()));
    else
        std::copy(all.begin(), all.end(), reinterpret_cast<uint32_t*>(m_Out.indices.data()));
    for (uint32_t i = 0; i < m_Out.subMeshes.size(); ++i)
    {
        m_Out.RecalculateSubMeshVertexRange(i);
        m_Out.RecalculateSubMeshBounds(i);
    }
}

void Combination::FillBones(dynamic_array<BoneWeights4>& weights)
{
    const auto isSkinned = [](const CombineInstance& instance)
    { return instance.mesh->HasBoneWeights() && !instance.mesh->bindPoses.empty(); };
    // `weights` then stays empty, by which Mesh::TakeCombinedGeometry tells that there are no
    // bones.
    if (std::none_of(m_Instances.begin(), m_Instances.end(), isSkinned))
        return;
    weights.resize(m_Vertices.GetVertexCount(), BoneWeights4());
    ForEach(
        [&](const CombineInstance& instance, const VertexRange& range, uint32_t first)
        {
            // Each instance gets its own stretch of bind poses, even when two share a mesh, and
            // its bone indices move by the number before it: after 20 bind poses, bone 3 becomes
            // 23. Bind poses of instances without weights are added too.
            // Mesh::TakeCombinedGeometry lines up the name hashes by the same counts, so the two
            // must change together.
            const auto firstBone = int32_t(m_Out.bindPoses.size());
            const dynamic_array<Matrix4x4f>& bindPoses = instance.mesh->bindPoses;
            m_Out.bindPoses.insert(m_Out.bindPoses.end(), bindPoses.begin(), bindPoses.end());
            const BoneWeights4* const source =
                isSkinned(instance) ? instance.mesh->GetBoneWeights<BoneWeights4>() : nullptr;
            for (uint32_t i = 0; source && i < range.count; ++i)
            {
                BoneWeights4& vertex = weights[first + i] = source[range.first + i];
                for (int32_t& bone : vertex.boneIndex)
                    bone += firstBone;
            }
        });
}
} // namespace

CombinedGeometry CombineGeometry(std::span<const CombineInstance> instances, const CombineOptions& options,
                                 MemLabelId label)
{
    CombinedGeometry result;
    result.mesh = Adopt(NewWithLabel<SharedMeshData>(label, label));
    Combination combination(instances, options, *result.mesh);
    combination.ChooseLayout();
    combination.FillVertices();
    combination.FillIndices();
    combination.FillBones(result.boneWeights);
    return result;
}
