#include "Runtime/Graphics/RendererUpdateManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

// Between the transform dispatch, which it uses, and all that renders.
static StaticObject<RendererUpdateManager> s_Manager(kMemRenderer, -1);

RendererUpdateManager& GetRendererUpdateManager()
{
    return *s_Manager;
}

RendererUpdateManager::~RendererUpdateManager()
{
    for (Type& type : m_Types)
        TransformChangeDispatch::Get().UnregisterSystem(type.system);
}

void RendererUpdateManager::WatchTransforms(RendererType type)
{
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    Type& entry = m_Types[type];
    if (!entry.IsWatching())
        entry.system = dispatch.RegisterSystem(GetRendererTypeName(type), kInterestGlobalTRS | kInterestRendererUpdate);
    entry.systemMask = GetRendererTypeRecord(type).interestMask | 1ULL << entry.system;
    m_AllRenderersMask = dispatch.GetSystemMaskForInterests(kInterestRendererUpdate);
}

void RendererUpdateManager::AssetWasLost(const Renderer& renderer)
{
    m_WithoutAssets.push_back(renderer.GetInstanceID());
}

void RendererUpdateManager::FindLostAssets()
{
    const dynamic_array<int32_t> renderers = std::exchange(m_WithoutAssets, dynamic_array<int32_t>(kMemRenderer));
    for (const int32_t id : renderers)
    {
        auto* const renderer = static_cast<Renderer*>(Object::FindLoaded(id));
        const GameObject* const gameObject = renderer ? renderer->GetGameObjectPtr() : nullptr;
        if (gameObject && gameObject->IsActive()) // others find them when they are activated
            GetRendererTypeRecord(renderer->GetRendererType()).findAssets(*renderer);
    }
}

void RendererUpdateManager::BeginFrame(RendererScene& scene)
{
    FindLostAssets();
    for (uint32_t type = 0; type < kRendererTypeCount; ++type)
        if (const auto beginFrame = GetRendererTypeRecord(RendererType(type)).beginFrame)
            beginFrame(scene, m_FrameCount);
}

static TransformAccess GetTransform(const Renderer& renderer)
{
    return renderer.GetTransform().GetTransformAccess();
}

void RendererUpdateManager::AddRenderer(Renderer& renderer)
{
    AssertMainThread();
    const Type& type = m_Types[renderer.GetRendererType()];
    if (!type.IsWatching())
        return;
    TransformChangeDispatch::Get().SetSystemInterested(GetTransform(renderer), type.system, true);
    DirtyRenderer(renderer);
}

void RendererUpdateManager::RemoveRenderer(Renderer& renderer)
{
    AssertMainThread();
    const Type& type = m_Types[renderer.GetRendererType()];
    if (type.IsWatching())
        TransformChangeDispatch::Get().SetSystemInterested(GetTransform(renderer), type.system, false);
}

void RendererUpdateManager::DirtyRenderer(Renderer& renderer)
{
    const auto [hierarchy, index] = GetTransform(renderer);
    const uint64_t systems = hierarchy->interestedMask[index] & m_AllRenderersMask;
    if (systems == 0)
        return;
    hierarchy->changedMask[index] |= systems;
    hierarchy->combinedChangedMask |= systems;
    TransformChangeDispatch::Get().QueueHierarchy(*hierarchy);
}

// --- Updating ---

RendererUpdateRecord* RendererUpdateManager::CreateRecord(RendererType type, Renderer* renderer,
                                                          RendererScene& scene) const
{
    const auto create = GetRendererTypeRecord(type).createUpdateRecord;
    RendererUpdateRecord* record = create ? create(renderer) : NewWithLabel<RendererUpdateRecord>(kMemTempJobAlloc);
    record->sceneBounds = !renderer || renderer->IsInScene() ? scene.GetBoundsArray() : nullptr;
    record->frameCount = m_FrameCount;
    record->system = 1ULL << m_Types[type].system;
    return record;
}

static void Apply(RendererType type, RendererUpdateRecord* record)
{
    if (const auto apply = GetRendererTypeRecord(type).applyUpdate)
        return apply(record);
    DeleteWithLabel(record, kMemTempJobAlloc);
}

bool RendererUpdateManager::HasChanges() const
{
    uint64_t systems = 0;
    for (const Type& type : m_Types)
        systems |= type.systemMask;
    return TransformChangeDispatch::Get().HasChanges(systems);
}

void RendererUpdateManager::UpdateAll(RendererScene& scene)
{
    AssertMainThread();
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    TransformChangeRequestList batch;
    RendererType types[kRendererTypeCount];
    for (uint32_t i = 0; i < kRendererTypeCount; ++i)
    {
        const auto type = RendererType(i);
        if (!m_Types[type].IsWatching() || !dispatch.HasChanges(m_Types[type].systemMask))
            continue;
        types[batch.requests.size()] = type;
        dispatch.AddChangeRequest(batch, m_Types[type].systemMask, GetRendererTypeRecord(type).update, nullptr,
                                  CreateRecord(type, nullptr, scene));
    }
    if (batch.requests.empty())
        return;
    dispatch.ProcessChangesMultiple(batch);
    for (size_t i = 0; i < batch.requests.size(); ++i)
        Apply(types[i], static_cast<RendererUpdateRecord*>(batch.requests[i].userData));
}

void RendererUpdateManager::UpdateType(RendererType type, RendererScene& scene)
{
    const Type& entry = m_Types[type];
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    if (!entry.IsWatching() || !dispatch.HasChanges(entry.systemMask))
        return;
    RendererUpdateRecord* record = CreateRecord(type, nullptr, scene);
    dispatch.ProcessChangesNow(entry.systemMask, GetRendererTypeRecord(type).update, nullptr, record);
    Apply(type, record);
}

void RendererUpdateManager::UpdateRenderer(Renderer& renderer, RendererScene& scene)
{
    const RendererType type = renderer.GetRendererType();
    const Type& entry = m_Types[type];
    if (!entry.IsWatching() || !renderer.GetGameObjectPtr())
        return;
    if (const auto prepare = GetRendererTypeRecord(type).beforeSingleUpdate)
        prepare(renderer);
    const auto [hierarchy, index] = GetTransform(renderer);
    uint64_t& changedMask = hierarchy->changedMask[index];
    const uint64_t changed = changedMask & entry.systemMask;
    const uint64_t system = 1ULL << entry.system;
    if ((hierarchy->interestedMask[index] & system) && changed == 0)
        return;
    changedMask &= ~entry.systemMask; // the hierarchy stays queued: others in it may have changed
    const TransformChangeRecord change = {hierarchy, index, changed | system};
    RendererUpdateRecord* record = CreateRecord(type, &renderer, scene);
    GetRendererTypeRecord(type).update(record, 0, &change, 1);
    Apply(type, record);
}

/// Goes with the number of the frame in which a renderer is new: it has no previous place yet, even if a script moves
/// it after its first update.
static constexpr uint32_t kIsNew = 0x80000000;

bool IsUpdatedInFrame(const RendererData& data, const RendererUpdateRecord& record)
{
    return (data.previousMatrixFrame & ~kIsNew) == record.frameCount;
}

void UpdateRendererTransform(Renderer& renderer, const Matrix4x4f& localToWorld, uint8_t transformType,
                             const RendererUpdateRecord& record)
{
    UpdateRendererPlace(renderer, localToWorld, transformType,
                        TransformAABB(renderer.GetRendererData().localBounds, localToWorld), record);
}

void UpdateRendererPlace(Renderer& renderer, const Matrix4x4f& localToWorld, uint8_t transformType,
                         const AABB& worldBounds, const RendererUpdateRecord& record)
{
    RendererData& data = renderer.GetRendererDataForUpdate();
    if (!data.flags.hasOwnWorldBounds)
        data.worldBounds = worldBounds;
    if (record.sceneBounds && renderer.IsInScene())
        record.sceneBounds[renderer.GetSceneHandle()] = data.worldBounds;
    data.transformType = transformType;
    const uint32_t frameOfNew = record.frameCount | kIsNew;
    if (data.previousMatrixFrame == RendererData::kNeverUpdated || data.previousMatrixFrame == frameOfNew)
    {
        data.previousWorldMatrix = localToWorld;
        data.previousMatrixFrame = frameOfNew;
    }
    else if (data.previousMatrixFrame != record.frameCount)
    {
        data.previousWorldMatrix = data.worldMatrix;
        data.previousMatrixFrame = record.frameCount;
    }
    data.worldMatrix = localToWorld;
}
