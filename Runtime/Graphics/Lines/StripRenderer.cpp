#include "Runtime/Graphics/Lines/StripRenderer.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Camera/Batches/NodePasses.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/Lines/LineStripBuilder.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

// --- Life ---

StripRenderer::StripRenderer(MemLabelId label, ObjectCreationMode mode, RendererType type)
    : Renderer(label, mode, type), m_Parameters(NewWithLabel<LineParameters>(label, label))
{
    m_Data.flags.motionVectorMode = kMotionVectorsCamera;
    m_Data.flags.reflectionProbeUsage = kReflectionProbesOff;
    m_Data.flags.lightProbeUsage = kLightProbesOff;
}

StripRenderer::~StripRenderer()
{
    m_Parameters->Release();
}

LineParameters& StripRenderer::ChangeParameters()
{
    if (!m_Parameters->IsOnlyReference())
    {
        LineParameters* copy = NewWithLabel<LineParameters>(GetMemoryLabel(), *m_Parameters, GetMemoryLabel());
        m_Parameters->Release();
        m_Parameters = copy;
    }
    ReportChange();
    MarkDirty(); // the width is part of the bounds
    return *m_Parameters;
}

void StripRenderer::CheckConsistency()
{
    Super::CheckConsistency();
    ChangeParameters().CheckConsistency();
}

void StripRenderer::Reset()
{
    Super::Reset();
    m_ApplyActiveColorSpace = true;
    m_Parameters->Release();
    m_Parameters = NewWithLabel<LineParameters>(GetMemoryLabel(), GetMemoryLabel());
}

void StripRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    MarkDirty();
    if (mode == kAwakeDefault || mode & (kAwakeFromFile | kAwakeInstantiated))
        UpdateMaskProperty();
}

void StripRenderer::MainThreadCleanup()
{
    m_Buffers = {};
    Super::MainThreadCleanup();
}

void StripRenderer::SetMaskInteraction(SpriteMaskInteraction interaction)
{
    m_MaskInteraction = interaction;
    UpdateMaskProperty();
    ReportChange();
}

void StripRenderer::UpdateMaskProperty()
{
    static const FastPropertyName s_IsEnabled("_MaskInteractionEnabled");
    ShaderPropertySheet& sheet = GetWritableCustomProperties();
    sheet.SetFloat(s_IsEnabled, m_MaskInteraction != kSpriteIgnoresMasks);
    sheet.ComputeHashes();
}

// --- Place ---

void StripRenderer::UpdateBounds(const AABB& points, bool hasCorners, bool isLocal, const Matrix4x4f& localToWorld,
                                 uint8_t transformType, const RendererUpdateRecord& record)
{
    // In half widths. The edges meet far outside of sharp corners, and seen from its side, each bend looks like one.
    // Round ones turn around such a place, two half widths from it.
    constexpr float kCornerReach = 3, kRoundCornerReach = 3.61F;
    const float scales[] = {Magnitude(localToWorld.GetAxis(0)), Magnitude(localToWorld.GetAxis(1)),
                            Magnitude(localToWorld.GetAxis(2))};
    float reach = m_Parameters->GetLongestWayAcross() * 0.5F;
    if (hasCorners)
        reach *= m_Parameters->numCornerVertices > 0 ? kRoundCornerReach : kCornerReach;
    if (m_Parameters->alignment != kLineAlignView) // then it is as wide as the transform makes it
        reach *= std::max({scales[0], scales[1], scales[2]});
    AABB bounds = isLocal ? TransformAABB(points, localToWorld) : points;
    bounds.m_Extent += Vector3f::kOne * reach;
    if (isLocal)
    {
        m_Data.localBounds = points;
        for (int i = 0; i < 3; ++i)
            m_Data.localBounds.m_Extent[i] += scales[i] > 0 ? reach / scales[i] : 0;
    }
    else
    {
        Matrix4x4f worldToLocal;
        Matrix4x4f::Invert3DAffine(localToWorld, worldToLocal);
        m_Data.localBounds = TransformAABB(bounds, worldToLocal);
    }
    UpdateRendererPlace(*this, localToWorld, transformType, bounds, record);
}

bool StripRenderer::IsMirrored() const
{
    return m_Parameters->alignment != kLineAlignView && (m_Data.transformType & kTransformTypeNegativeScale) != 0;
}

// --- Geometry ---

/// From where, and how, a strip is seen.
struct StripRenderer::View
{
    explicit View(const CullingViewInfo& info)
        : toView(info.viewMatrix), isShadowPass(info.isShadowPass), isSeenInParallel(info.isSeenInParallel)
    {
        Matrix4x4f::Invert3DAffine(toView, fromView);
    }

    Matrix4x4f toView;
    Matrix4x4f fromView;
    bool isShadowPass;
    bool isSeenInParallel;
};

void StripRenderer::FillStrip(LineStrip& strip, const Points& points, const View& view, const Matrix4x4f& pointMatrix)
{
    strip.parameters = m_Parameters;
    strip.points = points.positions;
    strip.widths = points.widths.empty() ? nullptr : points.widths.data();
    strip.isLoop = points.isLoop;
    strip.isSeenInParallel = view.isSeenInParallel;
    strip.distanceOffset = points.distanceOffset;
    strip.convertsToLinear = m_ApplyActiveColorSpace && GetActiveColorSpace() == kLinearColorSpace;
    strip.shadowBias = view.isShadowPass ? -m_Parameters->shadowBias : 0; // away from the light
    strip.toRibbon = view.toView;
    strip.fromRibbon = view.fromView;
    if (m_Parameters->alignment != kLineAlignView)
    {
        const Vector3f right = pointMatrix.GetAxis(0), up = pointMatrix.GetAxis(1);
        Vector3f back = pointMatrix.GetAxis(2) * -1;
        const Vector3f normal = NormalizeSafe(Cross(up, right));
        if (back == Vector3f::kZero) // scripts that set a scale by two numbers leave no depth
            back = IsMirrored() ? -normal : normal;
        else if (normal != Vector3f::kZero) // parents may have skewed it, but light falls on the ribbon
            back = normal * Dot(normal, back);
        strip.fromRibbon.SetPositionAndBasis(pointMatrix.GetPosition(), right, up, back);
        strip.toRibbon = GetWorldToObject(strip.fromRibbon);
    }
    if (points.isLocal)
        strip.toRibbon = strip.toRibbon * pointMatrix;
}

struct StripRenderer::Job
{
    using bitwise_movable = Job;

    Job() = default;
    Job(const Job&) = delete;
    ~Job()
    {
        if (strip.parameters)
            strip.parameters->Release();
    }

    Points points;
    LineStrip strip = {};
};

/// The data that the jobs of one view share. They last until all are done.
struct StripRenderer::Jobs
{
    static void Run(void* userData, uint32_t index)
    {
        const Jobs& jobs = *static_cast<Jobs*>(userData);
        const GeometryJobShare& share = jobs.shares[index];
        if (!share.vertices || !share.indices)
            return;
        const LineStrip& strip = jobs.jobs[index].strip;
        if (share.indexStride == sizeof(uint16_t))
            BuildLineStrip(strip, share.vertices, static_cast<uint16_t*>(share.indices));
        else
            BuildLineStrip(strip, share.vertices, static_cast<uint32_t*>(share.indices));
    }
    static void Finish(void* userData) { DeleteWithLabel(static_cast<Jobs*>(userData), kMemTempJobAlloc); }

    dynamic_array<Job> jobs{kMemTempJobAlloc};
    dynamic_array<GeometryJobShare> shares{kMemTempJobAlloc};
};

void StripRenderer::ScheduleGeometryJobs(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& info)
{
    constexpr uint64_t kMostVertexBytes = 100 << 20;
    const View view(info);
    Jobs* jobs = NewWithLabel<Jobs>(kMemTempJobAlloc);
    GeometryBufferLayout vertices, indices;
    dynamic_array<StripRenderer*> scheduled(kMemTempAlloc);
    for (size_t i = 0; i < count; ++i)
    {
        auto& renderer = *static_cast<StripRenderer*>(renderers[i]);
        renderer.m_Buffers = {};
        Job& job = jobs->jobs.emplace_back();
        renderer.GetPoints(job.points, true);
        const size_t pointCount = job.points.positions.size() + (job.points.isLoop ? 1 : 0);
        const LineStripSize size(*renderer.m_Parameters, std::max<size_t>(pointCount, 2), job.points.isLoop);
        const uint64_t vertexBytes = size.vertexCount * size.vertexStride;
        if (job.points.positions.size() < 2 || vertexBytes > kMostVertexBytes)
        {
            if (vertexBytes > kMostVertexBytes)
                LogWarningObject(renderer.GetInstanceID(),
                                 "Attempting to render too many vertices in a LineRenderer. Reduce position count, or "
                                 "corner vertex count.");
            jobs->jobs.pop_back();
            continue;
        }
        if (info.isShadowPass && !HasPassForShadows(renderer, info.replacement))
        {
            jobs->jobs.pop_back();
            scheduled.push_back(&renderer); // shadow maps are fitted to all bounds, though it isn't drawn
            continue;
        }
        renderer.FillStrip(job.strip, job.points, view, renderer.m_Data.worldMatrix);
        renderer.m_Parameters->AddRef();

        const uint32_t indexSize = size.vertexCount < 65536 ? sizeof(uint16_t) : sizeof(uint32_t);
        jobs->shares.push_back(
            {nullptr, nullptr, uint32_t(size.vertexCount), uint32_t(size.indexCount), size.vertexStride, indexSize});
        renderer.m_VertexStride = size.vertexStride;
        renderer.m_IndexSize = indexSize;
        renderer.m_Range = {.firstIndexByte = uint32_t(indices.Add(size.indexCount, indexSize)),
                            .indexCount = uint32_t(size.indexCount),
                            .baseVertex =
                                uint32_t(vertices.Add(size.vertexCount, size.vertexStride) / size.vertexStride),
                            .vertexCount = uint32_t(size.vertexCount)};
        scheduled.push_back(&renderer);
    }
    if (scheduled.empty())
        return Jobs::Finish(jobs);

    const auto buffers =
        Adopt(NewWithLabel<ViewGeometryBuffers>(kMemRenderer, vertices.GetSize(), indices.GetSize(), kMemRenderer));
    if (jobs->jobs.empty())
        Jobs::Finish(jobs);
    else
        buffers->Schedule({CreateGeometryJobFence(), &Jobs::Run, &Jobs::Finish, jobs, jobs->shares.data(),
                           uint32_t(jobs->shares.size())});
    for (StripRenderer* renderer : scheduled)
        renderer->m_Buffers = buffers;
}

void StripRenderer::RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip)
{
    m_Buffers = {};
    Super::RendererWillRender(view, projection, skip);
}

// --- Drawing ---

namespace
{
/// The draw data of a node.
struct StripDraw
{
    ViewGeometryBuffers* buffers; // a reference
    DrawBuffersRange range;
    uint32_t vertexStride;
    uint32_t indexSize;
    SpriteMaskInteraction maskInteraction;
};

void DrawStripNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& draw = *static_cast<const StripDraw*>(node.drawData);
    if (draw.maskInteraction != kSpriteIgnoresMasks)
        SetMaskInteractionStencilState(device, draw.maskInteraction);
    ApplyRenderNodeProperties(device, node, item.subMesh);
    draw.buffers->Draw(device, *GetMeshVertexFormatManager().GetVertexFormat(GetLineStripChannels(draw.vertexStride)),
                       draw.vertexStride, channels, draw.indexSize, &draw.range, 1);
}
} // namespace

int32_t StripRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    void* block = m_Buffers ? args.memory.Allocate(sizeof(StripDraw)) : nullptr;
    if (!block)
        return kNoNode;
    args.memory.Hold(*m_Buffers);
    const int32_t index = Super::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    node.drawData = new (block) StripDraw{m_Buffers.Get(), m_Range, m_VertexStride, m_IndexSize, m_MaskInteraction};
    node.draw = &DrawStripNode;
    node.geometryFlags = uint32_t(m_MaskInteraction);
    // The vertices lie in the world.
    node.worldMatrix = node.previousWorldMatrix = Matrix4x4f::identity;
    node.transformType = IsMirrored() ? kTransformTypeNegativeScale : 0;
    return index;
}

void StripRenderer::BakeMesh(Mesh& mesh, Camera& camera, bool useTransform)
{
    mesh.Clear(false);
    UpdateNow();
    Points points;
    GetPoints(points, false);
    if (points.positions.size() < 2)
        return;
    points.distanceOffset = 0;
    const Matrix4x4f& pointMatrix = useTransform ? m_Data.worldMatrix : Matrix4x4f::identity;
    LineStrip strip;
    FillStrip(strip, points, View(CullingViewInfo::FromCamera(camera, camera.GetWorldToCameraMatrix())), pointMatrix);
    if (points.isLocal) // the camera sees it in its place, but the mesh is without
        strip.fromRibbon.SetPosition(strip.fromRibbon.GetPosition() - pointMatrix.GetPosition());
    const LineStripSize size(*m_Parameters, strip.GetPointCount(), strip.isLoop);
    dynamic_array<uint8_t> vertices(kMemTempAlloc);
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    vertices.resize_uninitialized(size.vertexCount * size.vertexStride);
    indices.resize_uninitialized(size.indexCount);
    BuildLineStrip(strip, vertices.data(), indices.data());
    if (useTransform && IsMirrored())
        TurnTrianglesOver(indices);

    const VertexChannelLayout layout = GetLineStripChannels(size.vertexStride);
    mesh.ResizeVertices(uint32_t(size.vertexCount), layout.GetChannelMask());
    mesh.SetIndexFormat(size.vertexCount > 65535 ? kMeshIndices32 : kMeshIndices16);
    mesh.SetVertexData(vertices.data(), size.vertexStride, size.vertexCount, 0, 0);
    mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
    mesh.RecalculateBounds();
    mesh.UploadMeshData(false);
}
