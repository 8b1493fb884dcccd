// How particles are drawn: the shader makes their vertices of their numbers, or places a mesh for each.

#include "Modules/VFX/Batches/VFXSystemMarkers.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Gpu/VFXDeviceSample.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Particles/VFXOutputMesh.h"
#include "Modules/VFX/Particles/VFXParticleSystem.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Modules/VFX/Renderer/VFXInstancingConstants.h"
#include "Modules/VFX/Renderer/VFXTaskProperties.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/ProceduralDraws.h"
#include "Runtime/Logging/LogEntry.h"

#include <bit>
#include <utility>

// --- Meshes ---

static const FastPropertyName s_Mesh("mesh");
static const FastPropertyName s_SubMeshMask("subMeshMask");

// Afterwards the mesh is set exactly when at least one of its parts is to be drawn, so callers
// need to test only the pointer.
VFXOutputMesh::VFXOutputMesh(Mesh* inMesh, uint32_t mask)
{
    const uint32_t count = inMesh ? inMesh->GetSubMeshCount() : 0;
    // Removes bits for parts that the mesh doesn't have: with 3 parts, a full mask becomes 0b111.
    // Without a mesh the count is 0 and the mask becomes 0. From 32 parts on, the mask is kept
    // whole, because shifting a 32-bit value by 32 is undefined.
    subMeshMask = count < 32 ? mask & ((1U << count) - 1) : mask;
    mesh = subMeshMask ? inMesh : nullptr;
}

// Reads the mesh and the mask from the effect's current values. The result is empty if the task
// has no mesh value or the object found isn't a Mesh.
VFXOutputMesh FindOutputMesh(VisualEffect& effect, const VFXTaskDesc& task)
{
    const auto find = [&](FastPropertyName name, VFXValueType type)
    { return FindTypedValue(*effect.GetAssetData(), FindMappedIndex(task.params, name), type); };
    const uint32_t mesh = find(s_Mesh, kVFXValueMesh);
    if (mesh == kVFXNoIndex)
        return {};
    // If no mask is found, or it is mapped to index 0, every bit is set and the constructor cuts
    // the mask to the parts that exist.
    const uint32_t mask =
        FindMappedIndex(task.params, s_SubMeshMask) != 0 ? find(s_SubMeshMask, kVFXValueUint32) : kVFXNoIndex;
    constexpr uint32_t kAll = 0xFFFFFFFF;
    return {dynamic_object_cast<Mesh>(effect.GetValueStore().GetObjectEntry(mesh).object),
            mask != kVFXNoIndex ? effect.GetValueStore().Get<uint32_t>(mask) : kAll};
}

namespace
{
const FastPropertyName s_InstanceIndex("_InstanceIndex");
const FastPropertyName s_InstanceActiveIndex("_InstanceActiveIndex");

struct VFXParticleDrawData : VFXDrawData
{
    uint32_t activeCount = 0;               ///< effects that took part in the last step
    uint32_t count = 0;                     ///< particles, if that is known
    GfxBufferID arguments = kNoGfxBufferID; ///< otherwise
    // In bytes from the start of the arguments buffer.
    uint32_t argumentsOffset = 0;
};

// Holds a reference to the mesh's shared data for as long as it lives, so the data outlasts a
// change to the mesh between preparing and drawing. canBeDrawn records whether there is a
// reference, and it must not change afterwards, or taking and releasing would no longer match.
struct VFXMeshDrawData final : VFXParticleDrawData
{
    // The output must have a mesh, which PrepareDraw checks before it comes here.
    explicit VFXMeshDrawData(const VFXOutputMesh& output) : subMeshMask(output.subMeshMask)
    {
        // Mixes the mesh with the chosen parts, so that the same mesh with other parts gets
        // another key: ID 10 gives 311 with mask 1 and 313 with mask 3.
        meshKey = uint32_t(output.mesh->GetInstanceID()) * 31 + output.subMeshMask;
        canBeDrawn = output.mesh->GetDrawData(mesh);
        if (canBeDrawn)
            mesh.AddRef();
    }
    // DrawTogether copies the data of the first effect. The copy needs a reference of its own, as
    // its destructor releases one.
    VFXMeshDrawData(const VFXMeshDrawData& other)
        : VFXParticleDrawData(other), mesh(other.mesh), subMeshMask(other.subMeshMask), canBeDrawn(other.canBeDrawn)
    {
        if (canBeDrawn)
            mesh.AddRef();
    }
    ~VFXMeshDrawData() override
    {
        if (canBeDrawn)
            mesh.ReleaseSharedMeshData();
    }

    DrawMeshData mesh;
    uint32_t subMeshMask;
    bool canBeDrawn;
};

// --- Draws ---

/// The shape that is drawn for a particle.
struct Shape
{
    GfxPrimitiveType topology;
    uint32_t vertexCount; ///< or indices
    VFXShape indices = kVFXShapeCount;
    uint32_t mostAtOnce = 0;  ///< particles that there are indices for. More are drawn as instances
    uint32_t perInstance = 0; ///< particles in each instance
};

// Known at compile time, so that Draw can leave out the branches a shape doesn't need. The last
// three shapes take indices: 6 for the two triangles of a quad, 18 for the six of an octagon and
// 36 for the twelve of a hexahedron. Meshes never get here, because Draw handles them first.
constexpr Shape GetShape(uint32_t task)
{
    switch (task)
    {
    case kVFXTaskPointOutput:
        return {kPrimitivePoints, 1};
    case kVFXTaskLineOutput:
        return {kPrimitiveLines, 2};
    case kVFXTaskTriangleOutput:
        return {kPrimitiveTriangles, 3};
    case kVFXTaskQuadOutput:
        return {kPrimitiveTriangles, 6, kVFXQuads, 16384, 2048};
    case kVFXTaskOctagonOutput:
        return {kPrimitiveTriangles, 18, kVFXOctagons, 8192, 1024};
    default:
        return {kPrimitiveTriangles, 36, kVFXHexahedra, 8192, 1024};
    }
}

/// The arguments for drawing one view come first, then those for drawing two views at once.
uint32_t GetArgumentsOffset(const GfxDevice& device, const VFXParticleDrawData& data)
{
    uint32_t viewCount = device.GetInstanceMultiplier();
    // Without a multiplier, instanced stereo still draws both views at once and needs the second
    // set.
    if (viewCount == 0 && device.GetSinglePassStereo() == kSinglePassStereoInstancing)
        viewCount = 2;
    // With two views, the second set starts halfway through the entry. For 0 or 1 the offset stays
    // as it is, which also avoids dividing by 0.
    return data.argumentsOffset + (viewCount >= 2 ? VFXIndirectArgsBuilder::kArgsStride / viewCount : 0);
}

void DrawMeshes(GfxDevice& device, const VFXMeshDrawData& data, uint32_t channels, bool isIndirect)
{
    if (!IsGPUInstancingEnabled())
    {
        LogError("VFXMesh rendering requires instancing");
        return;
    }
    if (!data.canBeDrawn)
        return;
    const DrawVertexBuffers buffers(device, data.mesh, channels);
    uint32_t offset = GetArgumentsOffset(device, data);
    // Takes the lowest set bit and then clears it, so 0b101 draws parts 0 and 2. The offset
    // advances once per drawn part, not per part of the mesh. With 4 active effects, an effect
    // whose first entry is 1 uses entry 5 for part 2.
    for (uint32_t mask = data.subMeshMask; mask != 0; mask &= mask - 1)
    {
        DrawBuffersRange range = PrepareSubMeshDraw(device, data.mesh, uint32_t(std::countr_zero(mask)));
        if (isIndirect)
            buffers.DrawIndirect(range.topology, data.arguments, offset);
        else
        {
            // Each particle is one instance of the mesh.
            range.instanceCount = data.count;
            buffers.Draw(&range, 1);
        }
        // The arguments for the next part follow those that all active effects have for this one.
        offset += VFXIndirectArgsBuilder::kArgsStride * data.activeCount;
    }
}

// There is one version for each output task, with and without indirect arguments. drawData must be
// of the type that PrepareDraw created for the same task, since the casts aren't checked.
template <uint32_t kTask, bool kIsIndirect>
void Draw(const VFXDrawData& drawData, uint32_t channels)
{
    const auto& data = static_cast<const VFXParticleDrawData&>(drawData);
    const VFXDeviceSample sample(GetVFXDrawMarker(kTask, kIsIndirect));
    GfxDevice& device = *GetGfxDevice();
    // PrepareDraw leaves the arguments unset when there is no room for them, and the draw is then
    // skipped.
    if (kIsIndirect ? data.arguments == kNoGfxBufferID : data.count == 0)
        return;
    if constexpr (kTask == kVFXTaskMeshOutput)
        DrawMeshes(device, static_cast<const VFXMeshDrawData&>(data), channels, kIsIndirect);
    else
    {
        constexpr Shape kShape = GetShape(kTask);
        GfxBufferID indices = kNoGfxBufferID;
        if constexpr (kShape.indices != kVFXShapeCount)
            indices = GetVFXManager()->GetIndexBuffer(kShape.indices)->GetDesc().id;
        if constexpr (kIsIndirect)
            DrawProceduralIndirect(device,
                                   {.topology = kShape.topology,
                                    .indexBuffer = indices,
                                    .arguments = data.arguments,
                                    .argumentsOffset = GetArgumentsOffset(device, data)},
                                   channels);
        else
        {
            ProceduralDraw draw = {.topology = kShape.topology, .indexBuffer = indices};
            const bool isTooMuch = kShape.mostAtOnce != 0 && data.count > kShape.mostAtOnce;
            // Up to mostAtOnce, the particles are drawn as one instance: 5000 quads take 30000
            // indices. 20000 quads are more than 16384, so 2048 × 6 = 12288 indices are drawn in
            // 10 instances. That makes 20480 particles, and the shader has to cope with the 480
            // numbers past the count.
            draw.count = (isTooMuch ? kShape.perInstance : data.count) * kShape.vertexCount;
            if constexpr (kShape.perInstance != 0)
                draw.instanceCount = isTooMuch ? (data.count + kShape.perInstance - 1) / kShape.perInstance : 1;
            DrawProcedural(device, draw, channels);
        }
    }
}

/// Draws the same output of several effects. The particles are numbered from one effect to the next.
template <uint32_t kTask>
void DrawTogether(const VFXDrawData& first, const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    using Data = std::conditional_t<kTask == kVFXTaskMeshOutput, VFXMeshDrawData, VFXParticleDrawData>;
    // A copy, because the sum of the counts must not end up in the first effect's own record. It
    // already contains that effect's count, so the loop starts at 1.
    Data data = static_cast<const Data&>(first);
    for (uint32_t i = 1; i < batch.count; ++i)
    {
        const RenderItem& item = batch.items[i];
        const VFXDrawRecord& record =
            static_cast<const VFXDrawRecord*>(queue.GetNode(item.node).drawData)[item.subMesh];
        // PrepareDraw leaves no data for an effect that has nothing to draw.
        if (record.data)
            data.count += static_cast<const VFXParticleDrawData*>(record.data)->count;
    }
    // Tells the shader how many effects are drawn together. As their bounds are equal, a
    // particle's number also gives its effect: with a bound of 100, number 250 is particle 50 of
    // effect 2.
    VFXInstancingConstants{batch.count, data.activeCount, data.batchCapacity, 0}.Apply(*GetGfxDevice());
    Draw<kTask, false>(data, channels);
}

struct DrawFunctions
{
    decltype(VFXDrawRecord::draw) draw, drawIndirect;
    decltype(VFXDrawRecord::drawInstanced) drawTogether;
};
// The table is indexed by task type minus kVFXTaskPointOutput. This relies on the output types
// being consecutive, with points first and octagons last; a type outside that range would have no
// entry.
template <uint32_t... kOutput>
constexpr auto MakeDrawFunctions(std::integer_sequence<uint32_t, kOutput...>)
{
    constexpr uint32_t kFirst = kVFXTaskPointOutput;
    return std::array<DrawFunctions, sizeof...(kOutput)>{DrawFunctions{
        &Draw<kFirst + kOutput, false>, &Draw<kFirst + kOutput, true>, &DrawTogether<kFirst + kOutput>}...};
}
/// The functions that draw, by output task.
constexpr auto kDrawFunctions =
    MakeDrawFunctions(std::make_integer_sequence<uint32_t, kVFXTaskOctagonOutput - kVFXTaskPointOutput + 1>());
} // namespace

// --- The system's part ---

void VFXParticleSystem::CollectOutputs(dynamic_array<VFXOutputEntry>& outputs)
{
    for (uint32_t i = 0; i < GetInfo().outputs.size(); ++i)
        outputs.emplace_back(*this, GetInfo().GetFirstOutput() + i, GetBatchData().GetOutputMaterial(i));
}

// Must choose by the same condition as PrepareDraw, which constructs the data in memory of this
// size.
size_t VFXParticleSystem::GetDrawDataSize(uint32_t taskIndex) const
{
    return GetDesc().tasks[taskIndex].type == int32_t(kVFXTaskMeshOutput) ? sizeof(VFXMeshDrawData)
                                                                          : sizeof(VFXParticleDrawData);
}

void VFXParticleSystem::PrepareDraw(VFXDrawRecord& record, uint32_t taskIndex, ShaderPropertySheet& properties)
{
    const VFXParticleBatchSystemInfo& info = GetInfo();
    const VFXParticleSystemBatchData& batch = GetBatchData();
    const VFXTaskDesc& task = GetDesc().tasks[taskIndex];
    const uint32_t slot = GetInstanceSlot(), activeIndex = GetInstance().activeIndex;
    // Takes the memory out of the record and empties the record in one go. An early return
    // therefore leaves no data and no draw function from a former frame.
    void* const place = std::exchange(record, {}).data;
    if (activeIndex == kVFXNoIndex)
        return;

    VFXParticleDrawData* data;
    if (task.type == int32_t(kVFXTaskMeshOutput))
    {
        // Looked up again for each preparation, as the effect's mesh or mask may have changed.
        const VFXOutputMesh mesh = FindOutputMesh(m_Owner, task);
        if (!mesh.mesh)
            return;
        data = new (place) VFXMeshDrawData(mesh);
    }
    else
        data = new (place) VFXParticleDrawData;
    record.data = data;
    data->batchCapacity = batch.GetBatchCapacity();
    data->activeCount = batch.GetActiveCount();

    // The bits of the integer are passed on unconverted: slot 3 arrives as the bit pattern 3 and
    // not as 3.0, so the shader must read it back as an integer.
    properties.SetFloat(s_InstanceIndex, std::bit_cast<float>(slot));
    properties.SetFloat(s_InstanceActiveIndex, std::bit_cast<float>(activeIndex));
    // These values can differ between effects that share a material, so they go into the effect's
    // own properties.
    for (const VFXMapping& value : info.splitValues[taskIndex])
        SetTaskValue(m_Owner, properties, value);

    const uint32_t output = taskIndex - info.GetFirstOutput();
    const VFXOutputSettings& settings = info.outputs[output];
    const DrawFunctions& functions = kDrawFunctions[uint32_t(task.type) - kVFXTaskPointOutput];
    if (settings.indirectBuffer != kVFXNoIndex)
    {
        const VFXIndirectArgsBuilder& arguments = GetVFXManager()->GetIndirectArgs();
        const VFXIndirectArgsHandle first = batch.GetOutputArguments(output);
        // The entries of the active effects follow one another in the order of activeIndex, which
        // is how CopyDrawCount fills them.
        const uint32_t place = arguments.ResolveHandle(first) + activeIndex;
        // After the device has lost its memory, there is no room for the arguments before the next update.
        if (arguments.GetArguments() && first != kInvalidVFXIndirectArgs && place < arguments.GetCapacity())
            data->arguments = arguments.GetArguments()->GetBufferID();
        data->argumentsOffset = place * VFXIndirectArgsBuilder::kArgsStride;
        record.draw = functions.drawIndirect;
        return;
    }
    if (settings.drawsStrips)
        data->count = info.HasStrips() ? (info.particlesPerStrip - 1) * info.stripCount : 0;
    else
        data->count = GetParticleBound();
    record.draw = functions.draw;
    if (info.IsCountedByDevice()) // then all effects have the same bound
        record.drawInstanced = functions.drawTogether;
}
