/*
 * Builds a single mesh from those layers of a detail patch that have the job's render mode and
 * aren't instanced. The job offers each layer to a builder, which places instances cell by cell
 * and appends their vertices and 16-bit indices to temporary arrays. When all layers are in, the
 * arrays are copied to the channels of the shared mesh, and a submesh with its bounds is added.
 * After that the job gives up its reference to the mesh and deletes its data.
 */
#include "Modules/Terrain/Details/DetailPlacement.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <iterator>

static ProfilerMarker s_GenerateMesh("DetailMesh.MeshGenerationJob", kProfilerRender);

namespace
{
constexpr size_t kMostVertices = 0x10000; // as far as indices reach

struct DetailVertex
{
    Vector3f position;
    Vector3f normal;
    Vector2f corner; // of a billboard, which the shader turns to the camera
    ColorRGBA32 color;
    Vector2f uv;
    Vector2f place;
};

/// The prototype's colours, as this instance has them.
class DetailTint
{
public:
    DetailTint(const DetailPrototype& prototype, float health)
    {
        const ColorRGBAf &healthy = prototype.healthyColor, &dry = prototype.dryColor;
        // Health 1 gives the healthy colour and 0 the dry one. The clamp keeps the factors below
        // within 1 to 256, whatever the colours are.
        const auto mix = [health](float a, float b) { return std::clamp(a * health + b * (1 - health), 0.0F, 1.0F); };
        const float channels[] = {mix(healthy.r, dry.r), mix(healthy.g, dry.g), mix(healthy.b, dry.b),
                                  mix(healthy.a, dry.a)};
        // The added 1 lets a shift by 8 stand in for a division by 255: a full channel has factor
        // 256 and leaves 200 as 200, while 0.5 has factor 129 and makes it 25800 >> 8 = 100.
        for (int i = 0; i < 4; ++i)
            m_Factors[i] = uint32_t(channels[i] * 255 + 0.5F) + 1;
    }

    ColorRGBA32 Apply(const ColorRGBA32& color) const
    {
        const auto tint = [](uint8_t channel, uint32_t factor) { return uint8_t(channel * factor >> 8); };
        return ColorRGBA32(tint(color.r, m_Factors[0]), tint(color.g, m_Factors[1]), tint(color.b, m_Factors[2]),
                           tint(color.a, m_Factors[3]));
    }

private:
    uint32_t m_Factors[4];
};

class DetailMeshBuilder
{
public:
    explicit DetailMeshBuilder(const DetailMeshJobData& data) : m_Data(data) {}

    void AddLayer(size_t slot);
    void Finish(SharedMeshData& mesh) const;

private:
    bool AddCell(DetailLayerPlacer& placer);
    void AddInstance(const DetailLayerPlacer& placer, const DetailPlace& detail, float turn);
    // Asked before an instance is added, so that its indices fit in 16 bits. With 65530 vertices
    // present, a prototype of 6 still fits, but one of 7 doesn't.
    bool HasRoom(const DetailPrototype& prototype) const
    {
        return m_Vertices.size() + prototype.vertices.size() <= kMostVertices;
    }

    const DetailMeshJobData& m_Data;
    uint32_t m_LayerCount = 0; // of those that are complete
    dynamic_array<DetailVertex> m_Vertices{kMemTempJobAlloc};
    dynamic_array<uint16_t> m_Indices{kMemTempJobAlloc};
    MinMaxAABB m_Bounds;
    float m_LargestWidth = 0;
    float m_LargestHeight = 0;
};

void DetailMeshBuilder::AddLayer(size_t slot)
{
    // The conversion makes a negative index huge, so the check of the upper end refuses it too.
    const size_t index = m_Data.source.patch->layerIndices[slot];
    if (index >= m_Data.source.prototypes->size()) // scripts have taken it away
        return;
    const DetailPrototype& prototype = (*m_Data.source.prototypes)[index];
    if (prototype.renderMode != m_Data.renderMode || prototype.useInstancing || prototype.vertices.empty())
        return;
    DetailLayerPlacer placer(m_Data.source, slot);
    // A layer that was cut short isn't counted, so the next one uses the same shift of the even
    // sequence.
    if (placer.ForEachCell([&] { return AddCell(placer); }))
        ++m_LayerCount;
}

/// Returns false when the layer ends here.
bool DetailMeshBuilder::AddCell(DetailLayerPlacer& placer)
{
    const DetailPrototype& prototype = placer.GetPrototype();
    if (!HasRoom(prototype))
        return false;
    const int32_t count = placer.CountInstances();
    for (int32_t i = 0; i < count; ++i)
    {
        // The rest of this cell is dropped. Away from holes the cell still counts as done, and the
        // layer ends at the next cell's first check; if this was the last cell, the layer is
        // complete. Near a hole the layer ends at once.
        if (!HasRoom(prototype))
            return !placer.IsNearHole(); // where some are dropped anyhow, nobody counts ahead
        Vector2f inCell;
        if (!placer.DrawPlace(inCell))
            continue;
        if (!m_Data.source.usesLegacyDistribution)
        {
            // Each complete layer shifts the sequence by 255. Seed 2345 with 2 complete layers and
            // i = 3 gives 345 + 510 + 2 + 3 = 860.
            const Vector2f even = GetEvenPlace(placer.GetSeed() % 1000 + 255 * m_LayerCount + 2 + uint32_t(i));
            // Jitter 0 keeps the even place and 1 takes the drawn one. Between 0.2 and 0.8, a
            // jitter of 0.5 gives 0.5.
            inCell = even + (inCell - even) * prototype.positionJitter;
        }
        // Billboards get no rotation here and so take no number from the sequence. Other modes
        // take it even when the place is refused below.
        const float turn = m_Data.renderMode != kDetailGrassBillboard ? placer.DrawNumber() : 0;
        DetailPlace detail;
        if (placer.GetDetailPlace(placer.GetCorner() + inCell * placer.GetCellSize(), detail))
            AddInstance(placer, detail, turn);
    }
    return true;
}

void DetailMeshBuilder::AddInstance(const DetailLayerPlacer& placer, const DetailPlace& detail, float turn)
{
    const DetailPrototype& prototype = placer.GetPrototype();
    const Vector3f ground = placer.GetGroundNormal(detail.place);
    const DetailTint tint(prototype, detail.health);
    // The caller has checked the room and AddLayer refuses prototypes without vertices, so the
    // size is at most 65535 here and the cast loses nothing.
    const auto firstIndex = uint16_t(m_Vertices.size());
    const size_t count = prototype.vertices.size();
    const bool isBillboard = m_Data.renderMode == kDetailGrassBillboard;
    Matrix3x3f rotation;
    if (!isBillboard)
        QuaternionToMatrix(placer.GetRotation(ground, turn), rotation);
    for (size_t i = 0; i < count; ++i)
    {
        DetailVertex& vertex = m_Vertices.emplace_back();
        // A vertex without a colour becomes plain white and isn't tinted by health.
        vertex.color = i < prototype.colors.size() ? tint.Apply(prototype.colors[i]) : ColorRGBA32(255, 255, 255, 255);
        vertex.uv = i < prototype.uvs.size() ? prototype.uvs[i] : Vector2f(0, 0);
        vertex.place = detail.place;
        // Grass is lit like the ground below it. Only the vertex-lit mode replaces this with the
        // prototype's own normal, turned with the instance, or with zero if it has none.
        vertex.normal = ground;
        if (isBillboard)
        {
            const float half = detail.width * 0.5F;
            const Vector2f corners[] = {{-half, 0}, {-half, detail.height}, {half, detail.height}, {half, 0}};
            // All vertices of a billboard share its foot point and differ only in their corner.
            // Width 2 and height 1 give (-1, 0), (-1, 1), (1, 1) and (1, 0), and a fifth vertex
            // would start over.
            vertex.position = detail.position;
            vertex.corner = corners[i % std::size(corners)];
        }
        else
        {
            // Scaled before it is turned, so that width and height follow the prototype's own
            // axes.
            const Vector3f scaled = Scale(prototype.vertices[i], {detail.width, detail.height, detail.width});
            vertex.position = detail.position + rotation.MultiplyVector3(scaled);
            if (m_Data.renderMode == kDetailVertexLit)
                vertex.normal =
                    i < prototype.normals.size() ? rotation.MultiplyVector3(prototype.normals[i]) : Vector3f::kZero;
        }
        // For billboards this covers just the foot points. Finish adds their size, which is why
        // the largest width and height are kept.
        m_Bounds.Encapsulate(vertex.position);
    }
    m_LargestWidth = std::max(m_LargestWidth, detail.width);
    m_LargestHeight = std::max(m_LargestHeight, detail.height);
    // The prototype counts from its own first vertex: index 3 of an instance that starts at vertex
    // 8 becomes 11.
    for (const uint16_t index : prototype.triangles)
        m_Indices.push_back(uint16_t(firstIndex + index));
}

void DetailMeshBuilder::Finish(SharedMeshData& mesh) const
{
    // Vertices that no triangle uses make no mesh. The mesh is still resized to nothing and its
    // indices cleared, so that nothing of its former content stays.
    const size_t count = m_Indices.empty() ? 0 : m_Vertices.size();
    const bool isBillboard = m_Data.renderMode == kDetailGrassBillboard;
    const uint32_t channels = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelColor |
                              1 << kChannelTexCoord0 | 1 << (kChannelTexCoord0 + 1) |
                              (isBillboard ? 1 << kChannelTangent : 0);
    constexpr uint32_t kAllChannels = (1 << kShaderChannelCount) - 1;
    mesh.vertices.Resize(uint32_t(count), count > 0 ? channels : 0, kAllChannels, mesh.vertices.GetChannelOrder(),
                         kDefaultVertexChannelFormats);
    mesh.indices.clear_dealloc();
    if (count == 0)
        return;

    const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
    const auto normals = mesh.vertices.GetChannelData<Vector3f>(kChannelNormal);
    const auto colors = mesh.vertices.GetChannelData<ColorRGBA32>(kChannelColor);
    const auto uvs = mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
    const auto places = mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0 + 1);
    const auto tangents = mesh.vertices.GetChannelData<Vector4f>(kChannelTangent);
    for (size_t i = 0; i < count; ++i)
    {
        positions[i] = m_Vertices[i].position;
        normals[i] = m_Vertices[i].normal;
        colors[i] = m_Vertices[i].color;
        uvs[i] = m_Vertices[i].uv;
        places[i] = m_Vertices[i].place;
        // The tangent channel is requested for billboards only, and it carries the corner to the
        // shader.
        if (tangents)
            tangents[i] = {m_Vertices[i].corner.x, m_Vertices[i].corner.y, 0, 0};
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(m_Indices.data());
    // The mesh keeps its indices as bytes, two for each.
    mesh.indices.assign(bytes, bytes + m_Indices.size() * sizeof(uint16_t));

    AABB bounds = m_Bounds.ToAABB();
    if (isBillboard)
    {
        // A billboard may face any way, so the box grows sideways by the larger measure. With
        // width 1 and height 2 it gains 2 on each side in x and z, while in y only its top rises,
        // by 2.
        const float reach = std::max(m_LargestWidth, m_LargestHeight);
        bounds.m_Center.y += m_LargestHeight * 0.5F;
        bounds.m_Extent += Vector3f(reach, m_LargestHeight * 0.5F, reach);
    }
    mesh.subMeshes.push_back(
        {.indexCount = uint32_t(m_Indices.size()), .vertexCount = uint32_t(count), .localAABB = bounds});
}
} // namespace

void DetailMesh::MeshGenerationJob(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_GenerateMesh);
    auto* data = static_cast<DetailMeshJobData*>(userData);
    DetailMeshBuilder builder(*data);
    for (size_t slot = 0; slot < data->source.patch->layerIndices.size(); ++slot)
        builder.AddLayer(slot);
    builder.Finish(*data->mesh);
    // Must follow Finish, as the job may not touch the mesh once its reference is gone.
    data->mesh->Release();
    DeleteWithLabel(data, kMemTempJobAlloc);
}
