/*
 * Draws billboards as small triangle lists whose vertices carry a world position, a point of the
 * outline and the pose, from which the shader builds the final shape. AttachBillboardDraw() stores
 * the data and the pose in a render node and sets two callbacks: one writes a single billboard
 * into the dynamic vertex buffer, the other groups many by their data and lets jobs write them.
 * WriteBillboard() makes the geometry for both. Since positions are already in world space, both
 * draw with an identity matrix.
 */
#include "Runtime/Graphics/Billboards/BillboardDraws.h"

#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/GeometryBatch.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <new>

static ProfilerMarker s_BatchJob("Billboard.BatchJob", kProfilerRender);

namespace
{
/// The shader puts the outline where the billboard stands, and turns it to the camera.
struct Vertex
{
    Vector3f position;
    Vector2f outline;
    BillboardPose pose;
};
// Three floats, two floats and the four of the pose make 9 * 4 = 36 bytes. The layout below
// describes one stream without gaps, so padding or a new field must not slip in unnoticed.
static_assert(sizeof(Vertex) == 36);

VertexChannelLayout BuildLayout()
{
    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    // The second texture coordinate carries the whole pose: width scale, height scale, yaw and
    // wind time.
    formats.channels[(kChannelTexCoord0 + 1)].dimension = 4;
    VertexChannelLayout layout;
    BuildSingleStreamChannels(layout, formats,
                              1 << kChannelPosition | 1 << kChannelTexCoord0 | 1 << (kChannelTexCoord0 + 1));
    return layout;
}
StaticVertexFormat s_Format(BuildLayout());

/// The draw data of a node.
struct BillboardDraw
{
    const BillboardData* data; // a reference
    BillboardPose pose;

    bool IsVisible() const
    {
        constexpr size_t kMostVertices = 65535;
        // The limits matter beyond visibility. WriteBillboard() subtracts one from the vertex
        // count, which must not be zero, and DrawBillboardNodes() divides 65535 by it and needs at
        // least 1 to get on with its loop.
        return pose.widthScale != 0 && pose.heightScale != 0 && !data->vertices.empty() &&
               data->vertices.size() <= kMostVertices;
    }
};

struct Billboard
{
    const BillboardData* data;
    Vector3f position;
    BillboardPose pose;
};

Billboard GetBillboard(const RenderNode& node)
{
    const auto& draw = *static_cast<const BillboardDraw*>(node.drawData);
    return {draw.data, node.worldMatrix.GetPosition(), draw.pose};
}

void WriteBillboard(const Billboard& billboard, uint32_t firstVertex, Vertex* vertices, uint16_t* indices)
{
    const BillboardData& data = *billboard.data;
    const auto last = uint16_t(data.vertices.size() - 1);
    const size_t count = data.indices.size();
    const bool isMirrored = billboard.pose.widthScale * billboard.pose.heightScale < 0; // one would see its back
    // Writing the list backwards turns 0, 1, 2 into 2, 1, 0 and so flips the winding that the
    // mirroring has flipped. Indices past the end are held at the last vertex: with four vertices,
    // 99 becomes 3. When both scales are negative the winding is right as it is.
    for (size_t i = 0; i < count; ++i)
        indices[isMirrored ? count - 1 - i : i] = uint16_t(firstVertex + std::min(data.indices[i], last));
    for (const Vector2f& outline : data.vertices)
        *vertices++ = {billboard.position, outline, billboard.pose};
}

void SetProperties(GfxDevice& device, const BillboardData& data)
{
    // The sheet lives only until this function returns, hence the call that copies it.
    ShaderPropertySheet properties(kMemTempAlloc);
    data.SetShaderProperties(properties);
    device.SetShaderPropertiesCopied(properties);
}

void DrawBillboardNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const Billboard billboard = GetBillboard(node);
    const auto vertexCount = uint32_t(billboard.data->vertices.size());
    const auto indexCount = uint32_t(billboard.data->indices.size());
    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    // Visibility is tested first, so no chunk is taken for a billboard that won't be drawn.
    if (!static_cast<const BillboardDraw*>(node.drawData)->IsVisible() ||
        !vbo.GetChunk(sizeof(Vertex), vertexCount, sizeof(uint16_t), indexCount, kPrimitiveTriangles, chunk))
        return;
    WriteBillboard(billboard, 0, static_cast<Vertex*>(chunk.vertices), static_cast<uint16_t*>(chunk.indices));
    vbo.ReleaseChunk(vertexCount, indexCount);

    ApplyRenderNodeProperties(device, node, item.subMesh);
    SetProperties(device, *billboard.data);
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    bool usesDefaultStream;
    VertexDeclaration* declaration = s_Format->GetVertexDeclaration(device, channels, usesDefaultStream);
    vbo.DrawChunk(declaration, usesDefaultStream);
}

/// Writes billboards, which all have the same data.
void WriteBillboards(const SharedObjectRef<const BillboardData>& common, const Billboard* billboards,
                     const GeometryBatchPart& part)
{
    const ProfilerMarker::AutoSample sample(s_BatchJob);
    const BillboardData& data = *common.Get();
    auto* vertices = static_cast<Vertex*>(part.vertices);
    uint16_t* indices = part.indices;
    for (uint32_t i = part.firstItem; i < part.endItem; ++i)
    {
        // The first vertex counts from the start of the batch and not of this part, while the
        // pointers begin at the part. With four vertices each, item 10 starts at vertex 40
        // whichever job writes it. This works because all items have equally many vertices.
        WriteBillboard(billboards[i], uint32_t(i * data.vertices.size()), vertices, indices);
        vertices += data.vertices.size();
        indices += data.indices.size();
    }
}

void DrawBatch(GfxDevice& device, const Billboard* billboards, size_t count, uint32_t channels)
{
    constexpr uint32_t kPerJob = 512;
    const BillboardData& data = *billboards->data;
    // The batch gets a reference of its own, which keeps the data alive for the jobs that read it.
    GeometryBatch<Billboard, SharedObjectRef<const BillboardData>> batch(
        kPrimitiveTriangles, sizeof(Vertex), uint32_t(count), SharedObjectRef<const BillboardData>(&data), kPerJob);
    for (size_t i = 0; i < count; ++i)
        batch.Add(billboards[i], uint32_t(data.vertices.size()), uint32_t(data.indices.size()));
    batch.Schedule(device, &WriteBillboards);
    SetProperties(device, data);
    bool usesDefaultStream;
    VertexDeclaration* declaration = s_Format->GetVertexDeclaration(device, channels, usesDefaultStream);
    batch.Draw(device, declaration, usesDefaultStream);
}

void DrawBillboardNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    constexpr size_t kMostVertices = 65535;
    if (batch.count == 1)
        return DrawBillboardNode(queue, batch.items[0], channels);
    GfxDevice& device = *GetGfxDevice();
    // The properties of the first node serve the whole batch.
    ApplyRenderNodeProperties(device, queue.GetNode(batch.items[0].node), batch.items[0].subMesh);
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);

    dynamic_array<Billboard> billboards(kMemTempAlloc);
    for (uint32_t i = 0; i < batch.count; ++i)
    {
        const RenderNode& node = queue.GetNode(batch.items[i].node);
        if (const auto& draw = *static_cast<const BillboardDraw*>(node.drawData);
            draw.IsVisible() && !draw.data->indices.empty())
            billboards.push_back(GetBillboard(node));
    }
    for (Billboard* first = billboards.begin(); first != billboards.end();)
    {
        // Brings all billboards with the data of the first one to the front and keeps their order:
        // A B A C becomes A A B C, and the next round starts at B. The lambda holds a copy of the
        // pointer, because the elements move while it is in use.
        Billboard* const end = std::stable_partition(
            first, billboards.end(), [data = first->data](const Billboard& other) { return other.data == data; });
        // Keeps each draw within 16-bit indices. Four vertices allow 65535 / 4 = 16383 billboards,
        // whose highest index is 65531.
        const size_t most = kMostVertices / first->data->vertices.size();
        while (first != end)
        {
            const size_t count = std::min(most, size_t(end - first));
            DrawBatch(device, first, count, channels);
            first += count;
        }
    }
}
} // namespace

bool AttachBillboardDraw(RenderNode& node, const BillboardData& data, const BillboardPose& pose,
                         RenderNodeMemory& memory)
{
    void* const block = memory.Allocate(sizeof(BillboardDraw));
    if (!block)
        return false;
    // The draw data has a plain pointer that counts no reference, so the memory of the nodes must
    // hold one for as long as the node may be drawn.
    memory.Hold(data);
    node.drawData = new (block) BillboardDraw{&data, pose};
    node.draw = &DrawBillboardNode;
    node.drawBatch = &DrawBillboardNodes;
    node.capabilities = RenderNode::kCanBeBatched;
    return true;
}
