/*
 * Gathers the draws of one renderer list on a job and puts them in order. The constructor copies
 * what it needs from the description and starts the job, which walks the scene's renderer nodes,
 * filters them, and makes one item for each shader pass to be drawn. Ordinary nodes go through
 * their material slots, batch renderer groups through their draw commands, and both end in the
 * same item array with a sort key. The job writes the items and group commands without a lock, so
 * other code has to wait for the fence before it reads them.
 */
#include "Runtime/ScriptableRendering/PreparedRendererList.h"

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/MotionVectors.h"
#include "Runtime/Camera/RenderLoops/TransparentOrder.h"
#include "Runtime/Camera/SortDistance.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/ScriptableRendering/Batches/GroupCommands.h"
#include "Runtime/ScriptableRendering/ScriptableCulling.h"
#include "Runtime/Shaders/Batching/BatcherActivity.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_Collect("RenderLoop.CollectItems", kProfilerRender);

// Members are initialized in the order the class declares them, so m_Drawing is ready when the two
// materials are looked up from it. Keep it declared ahead of them.
PreparedRendererList::PreparedRendererList(const RendererListDescription& description)
    : SharedObject(kMemTempJobAlloc)
    , m_Scene(&description.cullResults->GetScene())
    , m_Drawing(description.drawing)
    , m_Filter(description.filter)
    , m_WorldToClip(description.cullResults->GetCullResults().parameters.cullingMatrix)
    , m_Frame(GetRendererUpdateManager().GetFrameCount())
    , m_StateTag(description.stateTag)
    , m_IsPassTag(description.isPassTag)
    , m_OverrideMaterial(FindMaterial(m_Drawing.overrideMaterial, m_Drawing.overrideMaterialPass))
    , m_FallbackMaterial(FindMaterial(m_Drawing.fallbackMaterial, 0))
    , m_UsesBatcher(IsSRPBatcherActive() && (m_Drawing.perObjectData & kPerObjectReflectionProbeData) == 0)
{
    const std::span<const int32_t> tagValues = description.stateTagValues;
    m_StateTagValues.assign(tagValues.begin(), tagValues.end());
    // One block belongs to each tag value, at the same index, so the number of values is also the
    // length of the block array.
    m_StateBlocks.assign(description.stateBlocks, description.stateBlocks + tagValues.size());

    m_OverrideShader = PPtr<Shader>(m_Drawing.overrideShader);
    // If both overrides are given, the material wins and the shader is dropped. Later code relies
    // on this and doesn't expect both.
    if (m_OverrideShader && m_OverrideMaterial.material)
    {
        LogWarning("overrideMaterial and overrideShader can't both be used in the same DrawRenderers call.");
        m_OverrideShader = nullptr;
    }
    // CollectMaterial asks the override shader's runtime shader for its queue without a check, so
    // a shader that has none is dropped here.
    if (m_OverrideShader && !m_OverrideShader->GetRuntimeShader())
        m_OverrideShader = nullptr;
    // A list draws motion vectors only if it names their pass and also asks for the per-object
    // data. With just one of the two it is an ordinary list.
    const bool hasMotionPass = contains(m_Drawing.passNames, int32_t(kShaderTagMotionVectors));
    m_DrawsMotion = hasMotionPass && (m_Drawing.perObjectData & kPerObjectMotionVectors);
    // This has to come last: the job may start at once and reads the members set above. It holds a
    // bare pointer to this list, which is why the destructor waits.
    ScheduleJob(
        m_Prepared, [](void* list) { static_cast<PreparedRendererList*>(list)->CollectItems(); }, this);
}

PreparedRendererList::~PreparedRendererList()
{
    SyncFence(m_Prepared);
}

bool PreparedRendererList::HasItems() const
{
    // m_Items is still growing while the job runs, so an early look could wrongly find it empty.
    SyncFence(m_Prepared);
    return !m_Items.empty();
}

// Runs in the constructor, before the job starts. The job then reads only the shared data, which
// the result keeps referenced. An ID that finds no material, or a material without a shader, gives
// an empty override, and a negative pass becomes 0.
auto PreparedRendererList::FindMaterial(int32_t materialID, int32_t pass) const -> MaterialOverride
{
    MaterialOverride found;
    if (Material* material = PPtr<Material>(materialID); material && material->GetShader())
    {
        found.material = Adopt<const SharedMaterialData>(material->AcquireSharedMaterialData());
        found.pass = std::max(pass, 0);
    }
    return found;
}

// --- Finding what is drawn ---

void PreparedRendererList::CollectItems()
{
    const ProfilerMarker::AutoSample sample(s_Collect);
    const uint32_t count = m_Scene->renderNodes.GetRendererNodeCount();
    // Two items per node is only a first guess to save on growth; nodes with more slots or passes
    // make the array larger.
    m_Items.reserve(size_t(count) * 2);
    for (uint32_t i = 0; i < count; ++i)
        CollectNode(i);
    // Without criteria the items stay in the order in which the nodes, slots and passes were
    // visited.
    if (m_Drawing.sorting.criteria != 0)
        SortItems();
}

// Sorts the small keys rather than the items, and then moves each item once. The result lists old
// indices by new position: {2, 0, 1} puts the third item first. The copy is needed because writing
// in place would overwrite items that are still to be read.
void PreparedRendererList::SortItems()
{
    dynamic_array<DrawOrderKey> keys(kMemTempAlloc);
    dynamic_array<uint32_t> nodes(kMemTempAlloc);
    keys.reserve(m_Items.size());
    nodes.reserve(m_Items.size());
    for (const Item& item : m_Items)
    {
        keys.push_back(item.order);
        nodes.push_back(item.node);
    }
    const dynamic_array<Item> unsorted(m_Items, kMemTempAlloc);
    // Back to front, the keys alone don't settle the order: the nodes and the world-to-clip matrix
    // go in too.
    const dynamic_array<uint32_t> order = m_Drawing.sorting.criteria & kSortBackToFront
                                              ? SortTransparentDraws(keys, nodes, m_Scene->renderNodes, m_WorldToClip)
                                              : DrawOrderKey::Sort(keys);
    for (size_t i = 0; i < order.size(); ++i)
        m_Items[i] = unsorted[order[i]];
}

void PreparedRendererList::CollectNode(uint32_t nodeIndex)
{
    constexpr uint32_t kBias = 0x8000; // of sorting layers
    const RenderNode& node = m_Scene->renderNodes.GetNode(nodeIndex);
    // A group's commands carry their own layers, shadow mode and motion flags, so the tests below
    // don't apply to its node.
    if (node.flags.type == kRendererBatchRendererGroup)
        return CollectGroup(nodeIndex);
    if (node.flags.shadowCastingMode == kShadowCastingShadowsOnly || (m_Filter.layerMask >> node.layer & 1) == 0 ||
        (m_Filter.renderingLayerMask & node.renderingLayerMask) == 0 ||
        (m_DrawsMotion && node.flags.motionVectorMode == kMotionVectorsCamera))
        return;
    const Place place = GetPlace(node);
    // The upper half of the key is the layer plus the bias, which lets negative layers sort first
    // as unsigned numbers: 0x80010000 gives layer 1 and 0x7FFF0000 gives -1.
    const auto layer = int32_t(place.sortingKey >> 16) - int32_t(kBias);
    if (layer < m_Filter.firstSortingLayer || layer > m_Filter.lastSortingLayer)
        return;
    // Apart from the camera's
    const bool hasOwnMotion = node.flags.motionVectorMode == kMotionVectorsForceNone || HasMoved(node, m_Frame);
    // Place and motion are the same for all slots of a node, so they are found once. A node in
    // force-none mode counts as moving, so FindPasses takes its motion pass even where the
    // material has that turned off.
    for (uint32_t slot = 0; slot < node.materialCount; ++slot)
        CollectMaterial(nodeIndex, slot, place, hasOwnMotion);
}

// Members of a sorting group take the group's centre and key, without their own bias, so that back
// to front they stay together among other objects. The group's index is in the bits above the
// lowest 12: 0x3005 means group 3. An index past the end of the groups means that the node stands
// alone.
auto PreparedRendererList::GetPlace(const RenderNode& node) const -> Place
{
    const uint32_t group = node.sortingGroup >> 12;
    const bool isInGroup = (m_Drawing.sorting.criteria & kSortBackToFront) && group < m_Scene->sortingGroups.size();
    const SortingGroupRecord* const record = isInGroup ? &m_Scene->sortingGroups[group] : nullptr;
    if (record)
        return {GetDistance(record->bounds.m_Center, 0), record->sortingKey, record->GetPlace(node.sortingGroup)};
    return {GetDistance(node.worldBounds.m_Center, node.sortBias), node.sortingKey, node.sortingGroup};
}

/// The smaller the result, the farther away is the place.
float PreparedRendererList::GetDistance(const Vector3f& place, float bias) const
{
    const RendererSortSettings& sorting = m_Drawing.sorting;
    // Metric 0 is kSortPerspective, and the following metrics are the modes that follow it.
    // InitializeSortSettings subtracts the same step.
    const auto mode = TransparencySortMode(int32_t(sorting.distanceMetric) + kSortPerspective);
    return GetSortDistance(mode, place, bias, sorting.worldToCamera, sorting.cameraPosition, sorting.axis);
}

// The shader must have its runtime shader; this follows the pointer without asking.
static const SubShader& GetActiveSubShader(const Shader& shader)
{
    return shader.GetRuntimeShader()->GetActiveSubShader();
}

// Appends to the passes, in the order of the list's names, and doesn't clear them first. The
// indices belong to the active subshader of this material's own shader, so they mean nothing for
// an override's shader.
void PreparedRendererList::FindPasses(const SharedMaterialData& material, bool hasOwnMotion,
                                      dynamic_array<int32_t>& passes) const
{
    for (const int32_t name : m_Drawing.passNames)
    {
        // An object that moves by itself gets its motion pass even if the material has disabled
        // it; other passes need to be enabled.
        const bool isForced = hasOwnMotion && name == kShaderTagMotionVectors;
        if (name < 0 || (!isForced && !material.IsPassEnabled(name)))
            continue;
        const int32_t pass = GetActiveSubShader(*material.shader).FindPass(name);
        if (pass >= 0)
            passes.push_back(pass);
    }
}

// The overrides come in only after the material's own passes are known, so an object that has none
// of the requested passes isn't drawn with an override either. The queue, too, is never taken from
// an override material.
void PreparedRendererList::CollectMaterial(uint32_t nodeIndex, uint32_t slot, const Place& place, bool hasOwnMotion)
{
    const RenderNode& node = m_Scene->renderNodes.GetNode(nodeIndex);
    const SharedMaterialData* material = node.materials[slot].data;
    if (!material || !material->shader || !material->shader->GetRuntimeShader())
        return;
    const Shader& queueShader = m_OverrideShader ? *m_OverrideShader : *material->shader;
    const int32_t ownQueue = node.materials[slot].renderQueue;
    // A negative queue on the slot means that the shader's queue counts: -1 with a shader at 2000
    // gives 2000.
    const int32_t queue = ownQueue >= 0 ? ownQueue : queueShader.GetRuntimeShader()->GetRenderQueue();
    if (queue < m_Filter.firstQueue || queue > m_Filter.lastQueue)
        return;

    dynamic_array<int32_t> passes(kMemTempAlloc);
    FindPasses(*material, hasOwnMotion, passes);
    // The fallback stands in only for moving objects whose own material offers no pass. The array
    // is empty here, so the second search starts afresh.
    if (passes.empty() && hasOwnMotion && m_FallbackMaterial.material &&
        m_FallbackMaterial.material->shader->GetRuntimeShader())
    {
        material = m_FallbackMaterial.material.Get();
        FindPasses(*material, hasOwnMotion, passes);
    }
    if (passes.empty())
        return;

    const bool hasMotionPass = GetActiveSubShader(*material->shader).FindPass(kShaderTagMotionVectors) >= 0;
    if (m_DrawsMotion && !hasOwnMotion && !hasMotionPass)
        return;
    // Leaves out what a motion vector list would draw: nodes whose shader has the pass, if they
    // move or their material has it enabled.
    if (m_Filter.excludesMovingObjects && node.flags.motionVectorMode != kMotionVectorsCamera && hasMotionPass &&
        (hasOwnMotion || material->IsPassEnabled(kShaderTagMotionVectors)))
        return;

    // -1 keeps the passes found by name. An override replaces them with a single index.
    int32_t onlyPass = -1;
    if (m_OverrideMaterial.material)
    {
        material = m_OverrideMaterial.material.Get();
        onlyPass = m_OverrideMaterial.pass;
    }
    Shader* const shader = m_OverrideShader ? m_OverrideShader : material->shader;
    if (m_OverrideShader)
        onlyPass = std::max(m_Drawing.overrideShaderPass, 0);
    // FindMaterial made sure only that the override material has a shader, not that this has a
    // runtime shader.
    if (!shader->GetRuntimeShader())
        return;
    const SubShader& subShader = GetActiveSubShader(*shader);
    // An index past the last pass leaves the array empty: pass 3 of a subshader with two passes
    // adds no item.
    if (onlyPass >= 0)
        passes.assign(onlyPass < int32_t(subShader.GetPassCount()) ? 1 : 0, onlyPass);

    Item item = {.node = nodeIndex,
                 .subMesh = node.GetSubMesh(slot),
                 .slot = slot,
                 .material = material,
                 .shader = shader,
                 .subShader = shader->GetRuntimeShader()->GetActiveSubShaderIndex()};
    item.isBatched = m_UsesBatcher &&
                     SRPBatcher::IsNodePassBatcherCompatible(node, item.subMesh, *material, *shader, item.subShader);
    for (uint32_t position = 0; position < passes.size(); ++position)
    {
        item.passIndex = passes[position];
        item.pass = &subShader.GetPass(uint32_t(item.passIndex));
        // The key is made last, since GetOrder reads the item's other fields.
        item.order = GetOrder(item, position, place, queue);
        m_Items.push_back(item);
    }
}

// --- Batch renderer groups ---

void PreparedRendererList::CollectGroup(uint32_t nodeIndex)
{
    if (!m_UsesBatcher)
    {
        LogStringOnce("Trying to render a BatchRendererGroup with SRP Batcher OFF. This is not supported.\nPlease turn "
                      "SRP Batcher ON to use the BatchRendererGroup API.",
                      kError);
        return;
    }
    // Only a warning: the commands are still collected, with their own shaders or that of the
    // override material.
    if (m_OverrideShader)
        LogWarning("BatchRendererGroups currently don't support override Shaders.");
    const auto& group = *static_cast<const BatchRendererGroupNode*>(m_Scene->renderNodes.GetNode(nodeIndex).drawData);
    // The groups share one array, so this remembers where the new commands begin: if 5 were there
    // and 3 are added, 5 to 7 are collected. Items refer to them by index, which stays right when
    // the array grows.
    size_t next = m_GroupCommands.size();
    CollectGroupCommands(group, m_GroupCommands);
    for (; next < m_GroupCommands.size(); ++next)
        CollectCommand(nodeIndex, int32_t(next));
}

auto PreparedRendererList::GetPlace(const BatchDrawCommand& command, const BatchCullingOutput& output) const -> Place
{
    // The upper half is sorting layer 0 with the bias that CollectNode takes off, so commands sort
    // among the objects of that layer.
    constexpr uint32_t kDefaultKey = 0x80008000;
    float distance = command.sortKey;
    if (command.flags & BatchDrawCommand::kHasSortingPosition)
    {
        // Counts single floats, not positions. With 6 floats, 3 is the last valid start. In 64
        // bits, adding 3 can't wrap round to a small number and pass the test.
        const uint64_t first = uint32_t(command.sortingPosition);
        const bool isThere = output.sortingPositions && first + 3 <= output.sortingFloatCount;
        const float* const position = output.sortingPositions + first;
        distance = isThere ? GetDistance({position[0], position[1], position[2]}, 0) : 0;
    }
    // NaN compares with nothing, so it is replaced by a value that has a fixed place in the order.
    return {std::isnan(distance) ? INFINITY : distance, kDefaultKey, RenderObjectData::kNoSortingGroup};
}

// The counterpart of CollectMaterial for one command, with the same order of steps. Whether it
// moves is told by the command's flag instead of by the node.
void PreparedRendererList::CollectCommand(uint32_t nodeIndex, int32_t commandIndex)
{
    const GroupCommand& command = m_GroupCommands[commandIndex];
    const BatchDrawRange& range = *command.range;
    const bool hasMotion = (command.command->flags & BatchDrawCommand::kHasMotion) != 0;
    if (range.shadowCastingMode == kShadowCastingShadowsOnly || (m_Filter.layerMask >> (range.layer & 31) & 1) == 0 ||
        (m_Filter.renderingLayerMask & range.renderingLayerMask) == 0 ||
        (m_DrawsMotion && (range.motionMode == kMotionVectorsCamera || !hasMotion)))
        return;
    const SharedMaterialData* material = command.material->data;
    const int32_t ownQueue = command.material->renderQueue;
    const int32_t queue = ownQueue >= 0 ? ownQueue : material->shader->GetRuntimeShader()->GetRenderQueue();
    if (queue < m_Filter.firstQueue || queue > m_Filter.lastQueue)
        return;
    const bool hasMotionPass = GetActiveSubShader(*material->shader).FindPass(kShaderTagMotionVectors) >= 0;
    if (m_Filter.excludesMovingObjects && hasMotionPass &&
        (hasMotion || material->IsPassEnabled(kShaderTagMotionVectors)))
        return;

    dynamic_array<int32_t> passes(kMemTempAlloc);
    // In a motion list, commands without motion were turned away above, so m_DrawsMotion can stand
    // for the command's own motion here.
    FindPasses(*material, m_DrawsMotion, passes);
    if (passes.empty() && m_DrawsMotion && m_FallbackMaterial.material &&
        m_FallbackMaterial.material->shader->IsSupported())
    {
        material = m_FallbackMaterial.material.Get();
        FindPasses(*material, true, passes);
    }
    if (m_OverrideMaterial.material && !passes.empty())
    {
        material = m_OverrideMaterial.material.Get();
        if (!material->shader->IsSupported())
            return;
        const bool hasPass = m_OverrideMaterial.pass < int32_t(GetActiveSubShader(*material->shader).GetPassCount());
        passes.assign(hasPass ? 1 : 0, m_OverrideMaterial.pass);
    }
    Shader& shader = *material->shader;
    const int32_t subShader = shader.GetRuntimeShader()->GetActiveSubShaderIndex();
    // Commands are drawn by the batcher or not at all, so one that can't be batched is dropped
    // here.
    if (passes.empty() || ReportSRPBatcherIncompatibility(command, shader, subShader) || material->needsBatchUpdate)
        return;
    const auto& group = *static_cast<const BatchRendererGroupNode*>(m_Scene->renderNodes.GetNode(nodeIndex).drawData);
    const Place place = GetPlace(*command.command, group.outputs->GetOutput(group.group));
    // The slot isn't named and is therefore 0, which is what GetOrder sees for commands.
    Item item = {.node = nodeIndex,
                 .subMesh = command.command->subMesh,
                 .material = material,
                 .shader = &shader,
                 .subShader = subShader,
                 .isBatched = true,
                 .groupCommand = commandIndex};
    for (uint32_t position = 0; position < passes.size(); ++position)
    {
        item.passIndex = passes[position];
        item.pass = &GetActiveSubShader(shader).GetPass(uint32_t(item.passIndex));
        item.order = GetOrder(item, position, place, queue);
        m_Items.push_back(item);
    }
}

// Builds the sort key, with the weightiest fields first. Smaller keys are drawn earlier, so each
// value is turned into an unsigned number that grows in drawing order.
DrawOrderKey PreparedRendererList::GetOrder(const Item& item, uint32_t position, const Place& place,
                                            int32_t queue) const
{
    constexpr int32_t kSignBit16 = 0x8000;
    constexpr uint32_t kSignBit32 = 0x80000000;
    const RenderNode& node = m_Scene->renderNodes.GetNode(item.node);
    const uint32_t criteria = m_Drawing.sorting.criteria;
    DrawOrderKey key;
    if (criteria & kSortBySortingLayer)
        key.Append(place.sortingKey, 32);
    // Shifts signed queues into the unsigned range: -1 becomes 0x7FFF, 0 becomes 0x8000 and 2000
    // becomes 34768.
    if (criteria & kSortByRenderQueue)
        key.Append(uint32_t(queue + kSignBit16), 16);
    // Flipping the sign bit orders signed priorities as unsigned numbers: -1 becomes 0x7FFFFFFF,
    // just below 0 at 0x80000000.
    if (criteria & kSortByRendererPriority)
        key.Append(uint32_t(node.rendererPriority) ^ kSignBit32, 32);
    if (criteria & kSortBackToFront)
    {
        key.AppendFloat(place.distance);
        key.Append(std::min(place.sortingGroup, RenderObjectData::kNoSortingGroup), 32);
        key.Append(node.order, 16);
        key.Append(item.slot, 16);
    }
    // Keeps only the sign and the upper seven exponent bits, so that near equals can be ordered by
    // state instead. A step spans a factor of four: -2 gives 0xC0, -7 still 0xC0, and -8 gives
    // 0xC1, which comes later as it is farther away.
    if (criteria & kSortQuantizedFrontToBack)
        key.Append(std::bit_cast<uint32_t>(place.distance) >> 24, 8);
    if (criteria & kSortByStateChanges)
    {
        // Of what is equally far away, particles lie on sprites, and these on meshes.
        const bool isStatic = node.staticBatchSubMeshCount != 0;
        key.Append(GetMaterialLayer(node, item.slot), 16);
        // Negated because 0 sorts before 1: batched draws come first, and so do static ones below.
        key.Append(!item.isBatched, 1);
        key.Append(node.flags.type, 6);
        key.Append(!isStatic, 1);
        // Keys differ in length from here on, but only between objects that the bit before has
        // already told apart.
        if (!isStatic)
        {
            key.Append(node.lightmapIndex[kStaticLightmap], 16);
            key.Append(node.lightmapIndex[kDynamicLightmap], 16);
        }
    }
    key.BeginGroup();
    if (criteria & kSortByStateChanges)
    {
        key.Append(node.lodFadeMode, 2);
        // Ahead of the shader and material, so that draws equal so far go pass by pass and not
        // object by object.
        key.Append(position, 4);
        key.Append(uint32_t(item.shader->GetInstanceID()) >> 1, 10);
        key.Append(uint32_t(item.material->ownerInstanceID) >> 1, 22); // its data may lie elsewhere in each frame
        key.Append(node.meshID, 32);
        key.Append(item.subMesh, 16);
    }
    key.EndGroup();
    // Back to front has already put in the same order, ascending, so this applies only without it.
    if ((criteria & (kSortByCanvasOrder | kSortBackToFront)) == kSortByCanvasOrder)
        key.AppendReversed(node.order, 16);
    // Decides between draws that are equal in everything above, so that their order doesn't rest
    // on chance.
    key.Append(GetAgeRank(node, item.node), 32);
    key.Append(position, 4);
    return key;
}
