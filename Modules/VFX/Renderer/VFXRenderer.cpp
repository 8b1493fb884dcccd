/*
 * Draws the outputs of an effect's systems as one render node. SetRenderEntries collects and sorts
 * the outputs and works out where the draw data of each will lie. In a frame for which the effect
 * was simulated, AddAsRenderNode allocates a block, lets PrepareDraws fill it for the systems that
 * are awake, and attaches it to a node, whose draw callbacks read it later. m_Entries and
 * m_DataEnds share their indices, while m_DrawnEntries maps the place of a drawn material to its
 * entry.
 */
#include "Modules/VFX/Renderer/VFXRenderer.h"

#include "Modules/VFX/Batches/VFXBatch.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Renderer/VFXInstancingConstants.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/RenderNodes/RenderNodeCleanup.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/Instancing/InstanceWriters.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Graphics/Renderers/UpdateRendererTransforms.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>
#include <cstring>

REGISTER_NATIVE_CLASS(VFXRenderer, "VFX", {.initialize = &VFXRenderer::InitializeClass}, "QuarnEngine.VFX")

void VFXRenderer::InitializeClass()
{
    RegisterRendererType(kRendererVFX, {.update = &UpdateRendererTransforms<VFXRenderer>,
                                        .willRender = &VFXManager::NoteVisibleRenderers});
}

VFXRenderer::VFXRenderer(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode, kRendererVFX), m_Entries(label), m_DataEnds(label), m_DrawnEntries(label)
{
    m_Data.flags.shadowCastingMode = kShadowCastingOff;
    m_Data.flags.receivesShadows = false;
    m_Data.flags.lightProbeUsage = kLightProbesOff;
    m_Data.flags.reflectionProbeUsage = kReflectionProbesOff;
}

template <class TransferFunction>
void VFXRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(VFXRenderer)

void VFXRenderer::WillDestroyComponent()
{
    // The effect is found through the game object and told to forget this renderer, so this comes
    // before the base class takes the component down.
    if (auto* effect = GetGameObjectPtr() ? GetGameObject().GetComponent<VisualEffect>() : nullptr)
    {
        SetRenderable(false);
        SetEnabled(false);
        effect->SetRenderer(nullptr);
    }
    Super::WillDestroyComponent();
}

// --- What there is to draw ---

void VFXRenderer::SetRenderEntries(const dynamic_array<VFXSystem*>& systems)
{
    m_Entries.clear();
    for (VFXSystem* system : systems)
        system->CollectOutputs(m_Entries);
    // The sort must be stable: outputs of equal priority keep the order in which the systems
    // handed them over.
    std::stable_sort(m_Entries.begin(), m_Entries.end(),
                     [](const VFXOutputEntry& a, const VFXOutputEntry& b) { return a.sortPriority < b.sortPriority; });

    SetMaterialCount(m_Entries.size());
    m_DataEnds.clear();
    m_DrawnEntries.clear();
    uint32_t end = 0;
    for (const VFXOutputEntry& entry : m_Entries)
    {
        constexpr size_t kAlignment = 16;
        const size_t size = entry.system->GetDrawDataSize(entry.taskIndex);
        // The ends are running totals: sizes of 24, 0 and 40 bytes round up to 32, 0 and 48, and
        // give the ends 32, 32 and 80. An entry without data thus ends where the one before it
        // does.
        end += uint32_t(AlignUp(size, kAlignment));
        m_DataEnds.push_back(end);
        const auto index = uint32_t(m_DrawnEntries.size());
        SetMaterial(Object::PointerToID(entry.material), int32_t(index));
        // Until PrepareDraws first runs, all entries count as drawn, in their sorted order.
        m_DrawnEntries.push_back(index);
    }
}

void VFXRenderer::ClearRenderEntries()
{
    for (uint32_t i = 0; i < GetMaterialArray().size(); ++i)
        SetPropertyBlockForMaterial(i, nullptr);
    m_Entries.clear_dealloc();
    m_DataEnds.clear_dealloc();
    batch = nullptr;
    batchInstanceIndex = 0;
}

void VFXRenderer::SetEffectBounds(const AABB& bounds)
{
    m_Data.localBounds = bounds;
    MarkDirty();
}

// The index counts the materials that are drawn, not the entries: with entry 0 asleep, index 0
// gives the material of entry 1.
int32_t VFXRenderer::GetMaterial(int32_t index) const
{
    // Scripts may have removed materials.
    const uint32_t entry = m_DrawnEntries[index];
    return entry < GetMaterialArray().size() ? GetMaterialArray()[entry].GetInstanceID() : 0;
}

// --- Nodes: their draw data are a record for each material, and then what the systems put behind them ---

namespace
{
const VFXDrawRecord& GetRecord(const RenderNodeQueue& queue, const RenderItem& item)
{
    return static_cast<const VFXDrawRecord*>(queue.GetNode(item.node).drawData)[item.subMesh];
}

void DrawNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    const VFXDrawRecord& record = GetRecord(queue, item);
    if (!record.draw || !record.data)
        return;
    ApplyRenderNodeProperties(device, queue.GetNode(item.node), item.subMesh);
    VFXInstancingConstants{.batchCapacity = record.data->batchCapacity}.Apply(device);
    record.draw(*record.data, channels);
}

/// Draws instances with one call if their system can do that. Otherwise it draws them one by one, and they still share
/// their constants.
void DrawInstances(GfxDevice& device, const RenderNodeQueue& queue, const RenderBatch& instances, uint32_t channels)
{
    const VFXDrawRecord& first = GetRecord(queue, instances.items[0]);
    // The first record decides for the whole run whether one call draws it.
    if (first.drawInstanced)
    {
        if (first.data)
            first.drawInstanced(*first.data, queue, instances, channels);
        return;
    }
    for (uint32_t i = 0; i < instances.count; ++i)
    {
        const VFXDrawRecord& record = GetRecord(queue, instances.items[i]);
        // A skipped record still uses up its number, so firstInstance remains the place in the run
        // for which the properties were filled.
        if (!record.draw || !record.data)
            continue;
        VFXInstancingConstants{.batchCapacity = record.data->batchCapacity, .firstInstance = i}.Apply(device);
        record.draw(*record.data, channels);
    }
}

/// Effects of one batch.
void DrawNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    if (!batch.instancing)
    {
        for (uint32_t i = 0; i < batch.count; ++i)
        {
            const RenderNode& node = queue.GetNode(batch.items[i].node);
            device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
            DrawNode(queue, batch.items[i], channels);
        }
        return;
    }
    const InstancingLayout& layout = *batch.instancing;
    ApplyPlaceOfInstances(device, layout, queue.GetNode(batch.items[0].node));
    InstanceList instances = {&queue, batch.items, batch.instanceVectors, layout.GetVectorsPerInstance()};
    instances.previousMatrixFrame = batch.previousMatrixFrame;
    instances.materials = batch.materials;
    const auto fill = [&](uint32_t first, uint32_t count, uint8_t* const* blocks)
    {
        FillInstanceProperties(layout.GetAttributes(), blocks, first, count, *layout.GetMaterial()->properties,
                               instances);
        return JobFence();
    };
    const auto draw = [&](uint32_t first, uint32_t count)
    {
        // The chunk begins at its own first item, so DrawInstances counts from 0 in it. If six
        // instances were split after four, the second chunk would draw items 4 and 5 with
        // firstInstance 0 and 1.
        RenderBatch chunk = batch;
        chunk.items += first;
        chunk.count = count;
        DrawInstances(device, queue, chunk, channels);
    };
    DrawInstancedChunks(device, layout, batch.count, fill, draw);
}
} // namespace

int32_t VFXRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    const VFXManager* const manager = GetVFXManager();
    if (!manager)
        return kNoNode;
    // Noted before the checks below, so that the effect counts as seen even when there is nothing
    // to draw yet.
    lastVisibleFrame = manager->GetFrameIndex();
    if (lastSimulatedFrame != lastVisibleFrame || m_Entries.empty())
        return kNoNode;

    // Scripts may have destroyed meshes and textures since the update.
    m_Entries[0].system->GetOwner().GetValueStore().ResolveObjects();
    // The records come first, rounded up to 16 bytes, so that the data behind them keep the
    // alignment of the offsets in m_DataEnds.
    const size_t recordsSize = RoundUp(m_Entries.size() * sizeof(VFXDrawRecord), 16);
    const size_t size = recordsSize + m_DataEnds.back();
    auto* const block = static_cast<uint8_t*>(args.memory.Allocate(uint32_t(size)));
    if (!block)
        return kNoNode;
    // Zeroes stand for no data and no draw function. Records that PrepareDraws doesn't reach stay
    // so, and the loop below and the draw callbacks pass over them.
    std::memset(block, 0, size);
    auto* const records = reinterpret_cast<VFXDrawRecord*>(block);
    // Has to run before the base class adds the node, since it decides through m_DrawnEntries
    // which materials GetMaterial returns.
    PrepareDraws(records, block + recordsSize);
    for (size_t i = 0; i < m_Entries.size(); ++i)
        if (records[i].data)
            CallWhenCleared(
                args.memory, [](void* data) { static_cast<VFXDrawData*>(data)->~VFXDrawData(); }, records[i].data);

    const int32_t index = Super::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    node.drawData = records;
    node.draw = &DrawNode;
    if (batch && batch->GetCapacity() > 1)
    {
        node.drawBatch = &DrawNodes;
        node.capabilities = RenderNode::kCanBeInstanced;
        // Drawn together only with effects of the same batch that show the same meshes
        node.geometryFlags = uint32_t(reinterpret_cast<uintptr_t>(batch));
        // The odd factors make the sum depend on which entry shows which mesh: keys 7 and 9 in
        // entries 0 and 1 add 7 + 27 = 34, but swapped 9 + 21 = 30.
        for (size_t i = 0; i < m_DrawnEntries.size(); ++i) // entries that aren't drawn don't matter
            node.geometryFlags += (records[i].data ? records[i].data->meshKey : 1) * (2 * m_DrawnEntries[i] + 1);
    }
    return index;
}

void VFXRenderer::PrepareDraws(VFXDrawRecord* records, uint8_t* data)
{
    m_DrawnEntries.clear();
    const size_t count = std::min(m_Entries.size(), GetMaterialArray().size());
    for (uint32_t i = 0; i < count; ++i)
    {
        const VFXOutputEntry& entry = m_Entries[i];
        if (entry.system->IsSleeping())
            continue;
        const auto material = uint32_t(m_DrawnEntries.size());
        m_DrawnEntries.push_back(i);
        // Records are packed, while data keep the place of their entry: with entry 0 asleep, entry
        // 1 gets record 0, and its data begin at m_DataEnds[0].
        const uint32_t begin = i == 0 ? 0 : m_DataEnds[i - 1];
        VFXDrawRecord& record = records[material];
        // This is raw memory. PrepareDraw has to construct its object there or set the pointer to
        // null, because a destructor is called later on whatever it points to.
        if (begin != m_DataEnds[i])
            record.data = reinterpret_cast<VFXDrawData*>(data + begin);
        ShaderPropertySheet& properties = GetWritablePropertiesForMaterial(material);
        properties.Clear(); // another output may have had the place
        entry.system->PrepareDraw(record, entry.taskIndex, properties);
        // Comes last, so that the hashes cover what PrepareDraw has set.
        properties.ComputeHashes();
    }
}
