/*
 * Packs a mesh's indices, vertex channels and bones into bit vectors, and unpacks them again.
 * Compress reads channels straight from the vertex memory, so a mesh has to pass CanCompress
 * first. Decompress tests the counts with IsSound before it touches the mesh, then writes the
 * indices, learns from GetChannels what to make room for, resizes the vertices and fills them,
 * bones last. Both directions have to walk texture coordinates, signs and weights in the same
 * order, because the packed values carry no marks between vertices.
 */
#include "Runtime/Graphics/Mesh/CompressedMesh.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

#include <cmath>

namespace
{
/// How many bits one value takes.
struct BitSizes
{
    // Tangents have no size of their own and take that of normals.
    int positions, normals, texCoords, colors;
};
// Indexed by level; row 0 makes levels 1 to 3 usable as indices without a subtraction. A position
// takes 3 * 20 = 60 bits at level 1 and 30 at level 3.
constexpr BitSizes kMeshCompressionBitSizes[] = {{0, 0, 0, 0}, {20, 10, 16, 8}, {16, 8, 10, 6}, {10, 6, 8, 4}};

// Weights go in steps of 1/31, which fills five bits.
constexpr uint32_t kWholeWeight = 31;

/// The third component of a direction from the other two.
Vector3f UnpackDirection(Vector2f xy, bool isPositive)
{
    // Takes the direction to have length 1, so z is the root of what x and y leave: (0.6, 0) gives
    // 0.8. Another length is lost: (0.3, 0, 0.4) comes back as about (0.3, 0, 0.95).
    const float square = 1 - xy.x * xy.x - xy.y * xy.y;
    float z = 0;
    // Rounding to few bits can push x and y outside the unit circle, where the root would be NaN.
    // Then z stays 0 and x and y are scaled back onto the circle: (0.9, 0.5) becomes about (0.87,
    // 0.49).
    if (square >= 0)
        z = std::sqrt(square);
    else
        xy /= std::sqrt(xy.x * xy.x + xy.y * xy.y);
    return Vector3f(xy.x, xy.y, isPositive ? z : -z);
}
} // namespace

// Compress reads positions, normals and tangents through typed pointers, so their format and
// dimension have to match exactly. Texture coordinates may have any dimension, as m_UVInfo records
// it.
bool CompressedMesh::CanCompress(const Mesh& mesh)
{
    const VertexData& vertices = mesh.GetSharedMeshData().vertices;
    // A channel that isn't there passes, since Compress skips it.
    const auto hasDimension = [&](uint32_t channel, uint32_t dimension)
    { return !vertices.HasChannel(channel) || vertices.GetChannel(channel).dimension == dimension; };
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const VertexAttributeFormat format = vertices.GetChannel(i).format;
        const bool isAllowed = format == kVertexFloat || (i == kChannelColor && format == kVertexUNorm8) ||
                               (i == kChannelBlendIndices && format != kVertexUNorm8);
        if (vertices.HasChannel(i) && !isAllowed)
            return false;
    }
    return hasDimension(kChannelPosition, 3) && hasDimension(kChannelNormal, 3) && hasDimension(kChannelTangent, 4) &&
           hasDimension(kChannelColor, 4);
}

// m_UVInfo only gains bits here, and a channel that the mesh lacks leaves its vector alone, so
// call this on a fresh object.
void CompressedMesh::Compress(const Mesh& mesh, uint32_t level)
{
    const BitSizes& bits = kMeshCompressionBitSizes[level];
    const SharedMeshData& data = mesh.GetSharedMeshData();
    const VertexData& vertices = data.vertices;
    const uint32_t count = vertices.GetData() ? vertices.GetVertexCount() : 0;
    // Comes before the test for vertices, so that a mesh without vertex data still keeps its
    // indices.
    data.GetIndices().Visit([&](auto* first, size_t indexCount) { m_Triangles.PackInts(first, uint32_t(indexCount)); });
    if (count == 0)
        return;

    if (const auto positions = vertices.GetChannelData<Vector3f>(kChannelPosition))
        m_Vertices.PackFloats(&positions->x, 3, positions.GetStride(), count, bits.positions);

    // All sets end up in one array, set after set in ascending order, and are packed by a single
    // call. Decompress finds each set by counting the floats before it.
    dynamic_array<float> texCoords(kMemTempAlloc);
    for (uint32_t set = 0; set < 8; ++set)
    {
        if (!vertices.HasChannel(kChannelTexCoord0 + set))
            continue;
        const uint32_t dimension = vertices.GetChannel(kChannelTexCoord0 + set).dimension;
        // Two components in set 0 and three in set 1 give 5 and 6 << 4, together 0x65.
        m_UVInfo |= (4 | (dimension - 1)) << set * 4;
        const size_t begin = texCoords.size();
        texCoords.resize_uninitialized(begin + size_t(count) * dimension);
        mesh.ExtractUvArray(set, &texCoords[begin], dimension);
    }
    if (!texCoords.empty())
        m_UV.PackFloats(texCoords.data(), uint32_t(texCoords.size()), 0, 1, bits.texCoords, true);

    if (const auto normals = vertices.GetChannelData<Vector3f>(kChannelNormal))
    {
        // The stride still spans the whole normal, so z is stepped over; only its sign is kept,
        // below.
        m_Normals.PackFloats(&normals->x, 2, normals.GetStride(), count, bits.normals);
        dynamic_array<uint32_t> signs(count, kMemTempAlloc);
        for (uint32_t i = 0; i < count; ++i)
            signs[i] = normals[i].z > 0;
        m_NormalSigns.PackInts(signs.data(), count);
    }
    if (const auto tangents = vertices.GetChannelData<Vector4f>(kChannelTangent))
    {
        m_Tangents.PackFloats(&tangents->x, 2, tangents.GetStride(), count, bits.normals);
        // Two signs for each vertex, z at the even places and w at the odd ones, as
        // DecompressDirections reads them. A w of 0 counts as negative and comes back as -1.
        dynamic_array<uint32_t> signs(count * 2, kMemTempAlloc);
        for (uint32_t i = 0; i < count; ++i)
        {
            signs[i * 2] = tangents[i].z > 0;
            signs[i * 2 + 1] = tangents[i].w > 0;
        }
        m_TangentSigns.PackInts(signs.data(), count * 2);
    }
    if (vertices.HasChannel(kChannelColor))
    {
        // Converted to floats first, so that colours in bytes and in floats are packed the same
        // way.
        dynamic_array<ColorRGBAf> colors(kMemTempAlloc);
        colors.resize_uninitialized(count);
        mesh.ExtractColorArrayConverting(colors.data());
        m_FloatColors.PackFloats(&colors[0].r, 4, sizeof(ColorRGBAf), count, bits.colors);
    }
    CompressBones(mesh);
}

// Writes one to three weights for each vertex, and an index for each of its bones. Weights of 0.4,
// 0.3, 0.2 and 0.1 become 12, 9 and 6 with four indices; the reader gives the fourth bone the
// missing 4/31.
void CompressedMesh::CompressBones(const Mesh& mesh)
{
    const auto* bones = mesh.GetSharedMeshData().GetBoneWeights<BoneWeights4>();
    if (!bones)
        return;
    dynamic_array<uint32_t> weights(kMemTempAlloc), indices(kMemTempAlloc);
    for (const BoneWeights4* vertex = bones; vertex < bones + mesh.GetVertexCount(); ++vertex)
    {
        // Zero weights at the end are dropped, but the first entry stays even when it is 0,
        // because the reader expects at least one weight per vertex.
        int last = 3;
        while (last > 0 && vertex->weight[last] == 0)
            --last;
        uint32_t sum = 0;
        // The reader stops at a sum of 31, so nothing may be written for this vertex after that.
        for (int i = 0; i <= last && (i == 0 || sum < kWholeWeight); ++i)
        {
            indices.push_back(uint32_t(vertex->boneIndex[i]));
            if (i == 3)
                break; // its weight is what the others leave
            const float scaled = vertex->weight[i] * float(kWholeWeight);
            // Limited before the cast, as converting a float that doesn't fit the integer is
            // undefined. Negative weights and NaN fail the comparison and become 0.
            weights.push_back(scaled > 0 ? std::min(uint32_t(std::min(scaled, 31.0F)), kWholeWeight) : 0);
            sum += weights.back();
        }
        // Rounding down leaves a gap, which would make the reader take the next vertex's weight
        // for this one. The last weight fills it: 0.5 and 0.5 give 15 and 15, then 15 and 16. A
        // vertex whose weights are all 0 ends up wholly on its first bone.
        if (last < 3 && sum < kWholeWeight)
            weights.back() += kWholeWeight - sum;
    }
    m_Weights.PackInts(weights.data(), uint32_t(weights.size()));
    m_BoneIndices.PackInts(indices.data(), uint32_t(indices.size()));
}

bool CompressedMesh::IsSound() const
{
    // The unpacking calls for directions and colours take no count, so their vectors have to match
    // the vertex count exactly, or be empty. Bone vectors vary in length per vertex;
    // DecompressBones watches their ends itself.
    const uint32_t count = m_Vertices.GetCount() / 3;
    const auto fits = [&](const PackedBitVector& values, const PackedBitVector* signs, uint32_t signsPerVertex) {
        return values.GetCount() == 0 ||
               (values.GetCount() == 2 * count && signs->GetCount() == signsPerVertex * count);
    };
    // Eight sets of four texture coordinates are the most that one vertex has in any of the
    // vectors tested with this.
    constexpr uint64_t kMostEqual = 1 << 24, kMostPerVertex = 8 * 4;
    const auto isComplete = [&](const PackedBitVector* values) { return values->IsComplete(kMostPerVertex * count); };
    return m_Vertices.GetCount() % 3 == 0 && fits(m_Normals, &m_NormalSigns, 1) &&
           fits(m_Tangents, &m_TangentSigns, 2) &&
           (m_FloatColors.GetCount() == 0 || m_FloatColors.GetCount() == 4 * count) &&
           m_Vertices.IsComplete(kMostEqual) && m_Triangles.IsComplete(kMostEqual) &&
           std::ranges::all_of(
               std::to_array<const PackedBitVector*>({&m_UV, &m_Normals, &m_NormalSigns, &m_Tangents, &m_TangentSigns,
                                                      &m_FloatColors, &m_Weights, &m_BoneIndices}),
               isComplete);
}

void CompressedMesh::Decompress(Mesh& mesh) const
{
    // Has to come before UnshareMeshData, so that the mesh is still untouched when this fails.
    if (!IsSound())
        return LogError("Corrupt compressed mesh\nIt is '%s'", mesh.GetName());
    SharedMeshData& data = mesh.UnshareMeshData();
    DecompressIndices(data);

    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    const uint32_t channels = GetChannels(formats);
    const uint32_t count = m_Vertices.GetCount() / 3;
    mesh.ResizeVertices(count, channels, channels, formats);
    if (count == 0)
        return;

    VertexData& vertices = data.vertices;
    if (const auto positions = vertices.GetChannelData<Vector3f>(kChannelPosition))
        m_Vertices.UnpackFloats(&positions->x, 3, positions.GetStride());
    // Where the current set begins in m_UV, in floats. With 100 vertices and two components in set
    // 0, the next set begins at 200.
    uint32_t first = 0;
    for (uint32_t channel = kChannelTexCoord0; channel <= kChannelTexCoord7; ++channel)
        if (const auto places = vertices.GetChannelData<float>(channel))
        {
            const uint32_t dimension = vertices.GetChannel(channel).dimension;
            m_UV.UnpackFloats(&*places, dimension, places.GetStride(), first, count);
            first += dimension * count;
        }
    DecompressDirections(vertices);
    if (vertices.HasChannel(kChannelColor))
        DecompressColors(vertices);
    if (m_Weights.GetCount() != 0)
        DecompressBones(mesh);
}

void CompressedMesh::DecompressIndices(SharedMeshData& data) const
{
    if (data.indexFormat != kMeshIndices16 && data.indexFormat != kMeshIndices32)
        return LogError("Unknown mesh index format %i\n", data.indexFormat);
    // The mesh, not the packed data, decides how wide indices are, so they are unpacked to 32 bits
    // and then copied at the mesh's width.
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    indices.resize_uninitialized(m_Triangles.GetCount());
    m_Triangles.UnpackInts(indices.data());
    data.indices.resize_uninitialized(indices.size() * data.GetIndexSize());
    if (data.indexFormat == kMeshIndices16)
        std::copy(indices.begin(), indices.end(), reinterpret_cast<uint16_t*>(data.indices.data()));
    else
        std::copy(indices.begin(), indices.end(), reinterpret_cast<uint32_t*>(data.indices.data()));
}

// Also changes `formats` to fit the data, so it has to run before the vertices are resized.
uint32_t CompressedMesh::GetChannels(VertexAttributeFormats& formats) const
{
    uint32_t channels = 0;
    const auto add = [&](uint32_t channel, bool isThere) { channels |= uint32_t(isThere) << channel; };
    add(kChannelPosition, m_Vertices.GetCount() != 0);
    add(kChannelNormal, m_Normals.GetCount() != 0);
    add(kChannelTangent, m_Tangents.GetCount() != 0);
    add(kChannelColor, m_FloatColors.GetCount() != 0);
    add(kChannelBlendWeight, m_Weights.GetCount() != 0);
    add(kChannelBlendIndices, m_Weights.GetCount() != 0);
    // Bytes can only hold 0 to 1. Colours that start at 0 with a range of 4 therefore need floats.
    if (m_FloatColors.GetStart() < 0 || m_FloatColors.GetStart() + m_FloatColors.GetRange() > 1)
        formats.channels[kChannelColor].format = kVertexFloat;
    for (uint32_t set = 0; set < 8; ++set)
        if (const uint32_t info = m_UVInfo >> set * 4; info & 4)
        {
            add(kChannelTexCoord0 + set, true);
            formats.channels[kChannelTexCoord0 + set].dimension = uint8_t((info & 3) + 1);
        }
    // Without the bits the number of floats has to tell: for 100 vertices, 400 of them mean two
    // sets, any other number but 0 means one.
    if (m_UVInfo == 0) // older files
    {
        add(kChannelTexCoord0, m_UV.GetCount() != 0);
        add(kChannelTexCoord0 + 1, m_UV.GetCount() != 0 && m_UV.GetCount() == m_Vertices.GetCount() / 3 * 4);
    }
    return channels;
}

void CompressedMesh::DecompressDirections(VertexData& vertices) const
{
    const uint32_t count = vertices.GetVertexCount();
    dynamic_array<Vector2f> flat(kMemTempAlloc);
    flat.resize_uninitialized(count);
    // Both buffers serve normals and then tangents; the size is that of tangents, which have two
    // signs each.
    dynamic_array<uint32_t> signs(count * 2, kMemTempAlloc);
    if (const auto normals = vertices.GetChannelData<Vector3f>(kChannelNormal))
    {
        m_Normals.UnpackFloats(&flat[0].x, 2, sizeof(Vector2f));
        m_NormalSigns.UnpackInts(signs.data());
        for (uint32_t i = 0; i < count; ++i)
            normals[i] = UnpackDirection(flat[i], signs[i]);
    }
    if (const auto tangents = vertices.GetChannelData<Vector4f>(kChannelTangent))
    {
        m_Tangents.UnpackFloats(&flat[0].x, 2, sizeof(Vector2f));
        m_TangentSigns.UnpackInts(signs.data());
        for (uint32_t i = 0; i < count; ++i)
        {
            const Vector3f tangent = UnpackDirection(flat[i], signs[i * 2]);
            tangents[i] = Vector4f(tangent.x, tangent.y, tangent.z, signs[i * 2 + 1] ? 1.0F : -1.0F);
        }
    }
}

void CompressedMesh::DecompressColors(VertexData& vertices) const
{
    dynamic_array<ColorRGBAf> colors(kMemTempAlloc);
    colors.resize_uninitialized(vertices.GetVertexCount());
    m_FloatColors.UnpackFloats(&colors[0].r, 4, sizeof(ColorRGBAf));
    const bool isFloat = vertices.GetChannel(kChannelColor).format == kVertexFloat;
    // Only the one that fits the channel's format may be used; the other would step through it
    // with the wrong type.
    const auto floats = vertices.GetChannelData<ColorRGBAf>(kChannelColor);
    const auto bytes = vertices.GetChannelData<ColorRGBA32>(kChannelColor);
    for (uint32_t i = 0; i < colors.size(); ++i)
        if (isFloat)
            floats[i] = colors[i];
        else
            bytes[i] = ColorRGBA32(colors[i]);
}

// Mirrors CompressBones. The weights 31, 15, 16, 12, 9, 6 belong to three vertices: one bone, two
// bones, and four with 4/31 left for the last.
void CompressedMesh::DecompressBones(Mesh& mesh) const
{
    dynamic_array<uint32_t> weights(kMemTempAlloc), indices(kMemTempAlloc);
    weights.resize_uninitialized(m_Weights.GetCount());
    indices.resize_uninitialized(m_BoneIndices.GetCount());
    m_Weights.UnpackInts(weights.data());
    m_BoneIndices.UnpackInts(indices.data());

    dynamic_array<BoneWeights4> bones(mesh.GetVertexCount(), kMemTempAlloc);
    const uint32_t* weight = weights.begin();
    const uint32_t* index = indices.begin();
    // Indices may run out before the weights do; bone 0 then stands in instead of a read past the
    // end.
    const auto takeIndex = [&] { return index < indices.end() ? int32_t(*index++) : 0; };
    for (BoneWeights4& vertex : bones)
    {
        uint32_t sum = 0;
        for (int i = 0; i < 3 && sum < kWholeWeight && weight < weights.end(); ++i)
        {
            sum += *weight;
            vertex.weight[i] = float(*weight++ / double(kWholeWeight));
            vertex.boneIndex[i] = takeIndex();
            // Three weights that stay below 31 mean a fourth bone, which has an index but no
            // weight in the data.
            if (i == 2 && sum < kWholeWeight)
            {
                vertex.weight[3] = float((kWholeWeight - sum) / double(kWholeWeight));
                vertex.boneIndex[3] = takeIndex();
            }
        }
    }
    mesh.WriteBoneWeights4(bones.data());
}
