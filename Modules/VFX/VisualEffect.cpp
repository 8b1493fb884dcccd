/*
 * Runs the life of a visual effect component: it builds its systems from the asset, sets the
 * exposed values, starts the simulation and keeps the renderer beside it informed. Whatever
 * rebuilds the systems follows one order: ReleaseRuntime, CreateSystems, ResetSimulation and then
 * AttachRenderer, since the later steps use what the earlier ones left. m_PropertySheet holds the
 * stored values and m_ExposedValues the live ones. Changes asked for while the manager is updating
 * are put off by WaitForUpdate and carried out by ApplyPendingChange.
 */
#include "Modules/VFX/VisualEffect.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Modules/VFX/Values/VisualEffectAnimationBinding.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <ctime>

REGISTER_NATIVE_CLASS(VisualEffect, "VFX", {.initialize = &VisualEffect::InitializeClass})

/// Gives seeds to effects that are different each time.
static XorshiftRandom s_Seeds;

void VisualEffect::InitializeClass()
{
    s_Seeds.SetSeed(uint32_t(std::time(nullptr)));
    RegisterVFXAnimationBinding();
}

VisualEffect::VisualEffect(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode, true)
    , m_Commands{{label, 256, 8192, AlignedGrowableBuffer::kGrowAndDouble},
                 {label, 256, 8192, AlignedGrowableBuffer::kGrowAndDouble}}
{
}

/// Scripts may have set some that nobody else refers to.
static void TransferUsedObjects(const VFXExposedValues& values, PPtrRemapTransfer& transfer)
{
    if (!transfer.HasFlag(kTransferForUnusedAssets))
        return;
    for (const VFXExposedValues::Row& row : values.rows)
        if (IsObjectValueType(row.type))
        {
            int32_t instanceID = values.values.GetObjectInstanceID(row.valueIndex);
            transfer.RemapReference(instanceID);
        }
}

template <class TransferFunction>
void VisualEffect::Transfer(TransferFunction& transfer)
{
    // Scripts and clips change the live values, so the sheet has to catch up before it is written.
    if constexpr (TransferFunction::kIsWriting)
        m_PropertySheet.CaptureValues(m_ExposedValues);
    Super::Transfer(transfer);
    transfer.Transfer(m_Asset, "m_Asset");
    transfer.Transfer(m_InitialEventName, "m_InitialEventName");
    transfer.Align();
    uint8_t isNameOverridden = m_Flags.initialEventNameOverridden;
    uint8_t resetsSeed = m_Flags.resetSeedOnPlay;
    uint8_t allowsInstancing = m_Flags.allowInstancing;
    transfer.Transfer(isNameOverridden, "m_InitialEventNameOverriden", kMetaBool); // spelt as files know it
    transfer.Align();
    transfer.Transfer(m_StartSeed, "m_StartSeed");
    transfer.Transfer(resetsSeed, "m_ResetSeedOnPlay", kMetaBool);
    transfer.Transfer(allowsInstancing, "m_AllowInstancing", kMetaBool | kMetaNotAnimatable);
    transfer.Align();
    // The cast to the base leaves out graphicsBuffers, which belong to the derived class.
    transfer.Transfer(static_cast<VFXPropertySheet::Serialized&>(m_PropertySheet), "m_PropertySheet");
    if constexpr (TransferFunction::kIsReading)
    {
        m_Flags.initialEventNameOverridden = isNameOverridden != 0;
        m_Flags.resetSeedOnPlay = resetsSeed != 0;
        m_Flags.allowInstancing = allowsInstancing != 0;
    }
    if constexpr (TransferFunction::kIsRemapping)
        TransferUsedObjects(m_ExposedValues, transfer);
}
IMPLEMENT_OBJECT_TRANSFER(VisualEffect)

// --- Life ---

void VisualEffect::MainThreadCleanup()
{
    ReleaseRuntime(kClearValues, kKeepRenderer);
    Super::MainThreadCleanup();
}

void VisualEffect::Reset()
{
    Super::Reset();
    m_Asset = {};
    m_StartSeed = 0;
    m_InitialEventName.SetName("OnPlay");
    m_PropertySheet.Clear();
    // An object that was not yet initialized skips the release. The state set below makes the next
    // AwakeFromLoad build everything again.
    if (m_Flags.state != kNotInitialized)
        ReleaseRuntime(kClearValues, IsAddedToManager());
    m_Flags.state = kNotInitialized;
    m_Flags.resetSeedOnPlay = true;
    m_Flags.initialEventNameOverridden = false;
    m_Flags.allowInstancing = true;
}

void VisualEffect::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // Later loads skip this and go straight to the renderer. Without a manager the state stays as
    // it is, so a later call can still do the work.
    if (m_Flags.state == kNotInitialized && GetVFXManager())
    {
        ReleaseRuntime(kClearValues, kDetachRenderer);
        CreateSystems();
        ResetSimulation(m_PropertySheet, true);
        m_Flags.state = kInitialEventQueued;
    }
    AttachRenderer();
    Super::AwakeFromLoad(mode);
}

void VisualEffect::AddToManager()
{
    // In the state kPlayed, being added again starts the effect over with its initial event.
    if (m_Flags.state == kPlayed)
        Reinit(true);
    if (VFXManager* manager = GetVFXManager())
    {
        // Comes before AddEffect, so that an asset that was missing earlier has its systems by
        // then.
        FindLateAsset();
        manager->AddEffect(*this);
    }
    AttachRenderer();
    if (m_Renderer)
        m_Renderer->SetEnabled(true);
}

void VisualEffect::RemoveFromManager()
{
    if (VFXManager* manager = GetVFXManager())
        manager->RemoveEffect(*this);
    if (m_Renderer)
    {
        m_Renderer->SetRenderable(false);
        m_Renderer->SetEnabled(false);
        // It may outlive the systems. Switched on again, it begins as a new one does: at once.
        m_Renderer->lastSimulatedFrame = m_Renderer->lastVisibleFrame = VFXRenderer::kNever;
    }
}

// --- Systems ---

void VisualEffect::ResolveBatch()
{
    VFXManager* const manager = GetVFXManager();
    const VisualEffectAsset* const asset = m_Asset;
    m_BatchedEffect = asset && manager ? &manager->GetOrCreateBatchedEffect(*asset) : nullptr;
    // An effect outside a scene gets no instance. CreateSystems then fills in its values, so they
    // can be read, but makes no systems.
    const bool isInScene = GetGameObjectPtr() && GetGameObject().GetComponent<Transform>()->GetScene();
    if (isInScene && m_BatchedEffect)
        m_InstanceHandle = m_BatchedEffect->AddInstance(m_Flags.allowInstancing);
}

void VisualEffect::CreateSystems()
{
    ResolveBatch();
    const VisualEffectAsset* const asset = GetAssetData();
    if (!asset)
        return;
    m_ExposedValues.InitializeFromAsset(*asset);
    if (!HasInstance())
        return;
    m_Systems.reserve(asset->GetSystems().size());
    // CreateSystem may return null, and such a system is left out. The rest stay in ascending
    // order, but a position can then be lower than the index; FindSystemByIndex copes with this.
    for (uint32_t i = 0; i < asset->GetSystems().size(); ++i)
        if (VFXSystem* system = CreateSystem(*this, i))
            m_Systems.push_back(system);
    m_BufferSlots.resize(asset->GetBuffers().size(), kVFXNoIndex);
}

void VisualEffect::ReleaseRuntime(bool clearValues, bool detachRenderer)
{
    if (VFXManager* manager = GetVFXManager(); manager && !m_Systems.empty())
        manager->ClearCameraCommands(); // they may name these systems
    for (VFXSystem* system : m_Systems)
        DeleteWithLabel(system, GetMemoryLabel());
    m_Systems.clear_dealloc();
    ClearCommands();
    if (clearValues)
        m_ExposedValues.Clear();
    // Takes back the list of systems that AttachRenderer handed over, as they are deleted by now.
    if (detachRenderer && GetGameObjectPtr() && m_Renderer)
        m_Renderer->ClearRenderEntries();
    // Needs m_BatchedEffect and the handle, which are cleared right after so that a second call
    // removes nothing.
    if (HasInstance())
        m_BatchedEffect->RemoveInstance(m_InstanceHandle);
    m_BatchedEffect = nullptr;
    m_InstanceHandle = VFXBatchedEffect::kNoHandle;
}

void VisualEffect::ResetSimulation(const VFXPropertySheet& sheet, bool sendInitialEvent)
{
    m_ExposedValues.ApplySheet(sheet);
    ClearCommands();
    if (!HasInstance())
        return;
    for (VFXSystem* system : m_Systems)
        system->Reset();
    m_Time = 0;
    // With resetSeedOnPlay each start draws another seed. Otherwise m_StartSeed is used and the
    // random numbers repeat.
    m_CurrentSeed = m_Flags.resetSeedOnPlay ? s_Seeds.Next() : m_StartSeed;
    m_Random.SetSeed(m_CurrentSeed);
    std::fill(m_BufferSlots.begin(), m_BufferSlots.end(), kVFXNoIndex);
    // Comes after ClearCommands, which would otherwise throw the queued start away.
    QueueStart(sendInitialEvent);
}

// Indices rise with the position, so a system can't stand further back than its own index; the
// search starts there and goes down until the indices are too low. With systems 0, 2 and 3, index
// 2 starts at position 2, passes system 3 and finds system 2 at position 1, while index 1 ends
// with null at system 0. The index is widened before adding 1, as the largest one would wrap to 0.
VFXSystem* VisualEffect::FindSystemByIndex(uint32_t index) const
{
    // They are in order, and some may be missing.
    for (size_t i = std::min(m_Systems.size(), size_t(index) + 1); i > 0 && m_Systems[i - 1]->GetIndex() >= index; --i)
        if (m_Systems[i - 1]->GetIndex() == index)
            return m_Systems[i - 1];
    return nullptr;
}

void VisualEffect::AttachRenderer()
{
    // Without a game object, or on a persistent object, m_Renderer stays as it was.
    if (!GetGameObjectPtr() || IsPersistent())
        return;
    m_Renderer = GetGameObject().GetComponent<VFXRenderer>();
    if (!m_Renderer)
    {
        core::string error;
        m_Renderer = static_cast<VFXRenderer*>(
            GetGameObject().AddComponentInternal(&VFXRenderer::GetClassType(), nullptr, &error));
        if (!error.empty())
            LogMessage("%s", error.c_str());
    }
    // Adding can fail; m_Renderer is then null, which is why its other users test it.
    if (!m_Renderer)
        return;
    constexpr uint32_t kHiddenInInspector = 2;
    m_Renderer->SetHideFlags(kHiddenInInspector);
    const VFXRendererSettings settings =
        GetAssetData() ? GetAssetData()->GetInfo().rendererSettings : VFXRendererSettings();
    // Keeps the low two bits, so the mode is from 0 to 3.
    m_Renderer->SetMotionVectorMode(uint32_t(settings.motionVectorGenerationMode) & 3);
    m_Renderer->SetShadowCastingMode(uint32_t(settings.shadowCastingMode));
    m_Renderer->SetReceivesShadows(settings.receiveShadows);
    m_Renderer->SetEffectBounds(GetBounds());
    // Has to be repeated whenever the systems were made anew, or the renderer would lack the new
    // ones.
    m_Renderer->SetRenderEntries(m_Systems);
    m_Renderer->SetRenderable(IsAddedToManager());
    m_Renderer->lastSimulatedFrame = VFXRenderer::kNever;
    const VFXBatchedEffect::Location location = HasInstance() ? GetInstance() : VFXBatchedEffect::Location();
    m_Renderer->batch = location.batch;
    m_Renderer->batchInstanceIndex = location.slot;
}

// --- Starting over ---

VFXPropertySheet VisualEffect::GetPresentValues() const
{
    // Starts from the stored sheet to keep names that the asset lacks, and lays the live values
    // over it. The member itself is not changed.
    VFXPropertySheet sheet = m_PropertySheet;
    sheet.CaptureValues(m_ExposedValues);
    return sheet;
}

bool VisualEffect::WaitForUpdate(PendingChange change)
{
    VFXManager* const manager = GetVFXManager();
    if (!manager || !manager->IsUpdating())
        return false;
    // Registers with the manager for the first request; later ones can just raise m_PendingChange.
    // Of two requests, the one with the greater enumerator is kept.
    if (m_PendingChange == kNoChange)
        manager->ChangeAfterUpdate(*this);
    m_PendingChange = std::max(m_PendingChange, change);
    return true;
}

void VisualEffect::ApplyPendingChange()
{
    // The exchange empties the member before acting, so a new request can be registered again.
    // Must run once the update is over, or WaitForUpdate would put the change off again.
    switch (std::exchange(m_PendingChange, kNoChange))
    {
    case kNoChange:
        break;
    case kReinit:
        Reinit(false);
        break;
    case kReinitWithEvent:
        Reinit(true);
        break;
    case kNewAsset:
        // m_Asset was stored when the change was put off, so this runs the rest of the setter.
        SetVisualEffectAsset(m_Asset);
        break;
    case kRecreateData:
        RecreateData();
        break;
    }
}

void VisualEffect::SetVisualEffectAsset(VisualEffectAsset* asset)
{
    ReportObjectChanged(this);
    m_Asset = asset;
    if (WaitForUpdate(kNewAsset))
        return;
    // Taken before ReleaseRuntime clears the live values. Overrides pass to the new asset where
    // name and type agree.
    const VFXPropertySheet sheet = GetPresentValues();
    ReleaseRuntime(kClearValues, kDetachRenderer);
    CreateSystems();
    ResetSimulation(sheet, true);
    AttachRenderer();
    m_Flags.state = kInitialEventQueued;
}

void VisualEffect::FindLateAsset()
{
    // m_BatchedEffect is null when the asset or the manager was missing while the systems were
    // built. Both are tried again here.
    if (!m_BatchedEffect)
        if (VisualEffectAsset* const asset = m_Asset)
            SetVisualEffectAsset(asset);
}

void VisualEffect::Reinit(bool sendInitialEvent)
{
    if (WaitForUpdate(sendInitialEvent ? kReinitWithEvent : kReinit))
        return;
    ResetSimulation(GetPresentValues(), sendInitialEvent);
    m_Flags.state = kInitialEventQueued;
}

void VisualEffect::RecreateData()
{
    if (WaitForUpdate(kRecreateData))
        return;
    ReleaseRuntime(kClearValues, kDetachRenderer);
    CreateSystems();
    // Uses the stored sheet and not GetPresentValues, so live changes that were not yet captured
    // are dropped.
    ResetSimulation(m_PropertySheet, true);
    AttachRenderer();
}

// --- Settings ---

void VisualEffect::SetStartSeed(uint32_t seed)
{
    // Takes effect at the next ResetSimulation, and there just if resetSeedOnPlay is off.
    m_StartSeed = seed;
    ReportObjectChanged(this);
}

void VisualEffect::SetResetSeedOnPlay(bool reset)
{
    m_Flags.resetSeedOnPlay = reset;
    ReportObjectChanged(this);
}

FastPropertyName VisualEffect::GetInitialEventName() const
{
    if (m_Flags.initialEventNameOverridden)
        return m_InitialEventName;
    // "OnPlay" stands in when there is neither an override nor an asset.
    return GetAssetData() ? GetAssetData()->GetInfo().initialEventName : FastPropertyName("OnPlay");
}

void VisualEffect::SetInitialEventName(FastPropertyName name)
{
    m_InitialEventName = name;
    m_Flags.initialEventNameOverridden = true;
    ReportObjectChanged(this);
}

/// The seed of an effect that a script starts.
uint32_t VisualEffect::DrawSeed()
{
    return s_Seeds.Next();
}

// --- Values ---

int32_t VisualEffect::GetTextureDimension(FastPropertyName name) const
{
    const uint32_t index = m_ExposedValues.FindIndex(name);
    return index != kVFXNoIndex ? GetVFXTextureDimension(m_ExposedValues.rows[index].type) : -1;
}

void VisualEffect::ResetOverride(FastPropertyName name)
{
    const uint32_t index = m_ExposedValues.FindIndex(name);
    if (index == kVFXNoIndex || !m_ExposedValues.rows[index].isOverridden)
        return;
    VFXExposedValues::Row& row = m_ExposedValues.rows[index];
    row.isOverridden = false;
    if (const VisualEffectAsset* asset = GetAssetData())
    {
        // The asset fills a whole container of its own so that one value can be copied. Both have
        // the same layout, hence the same index twice.
        VFXValueContainer defaults;
        asset->ApplyPropertySheet(defaults);
        m_ExposedValues.values.CopyValue(row.valueIndex, row.valueIndex, row.type, defaults);
    }
    ReportObjectChanged(this);
}

// --- What scripts ask of its systems ---

/// The type kVFXSystemTypeCount stands for any.
VFXSystem* VisualEffect::FindSystem(FastPropertyName name, VFXSystemType type) const
{
    for (VFXSystem* system : m_Systems)
        if (system->GetDesc().name == name && (type == kVFXSystemTypeCount || system->GetDesc().type == int32_t(type)))
            return system;
    return nullptr;
}

/// Explains why a system is missing that the asset has, but the effect doesn't.
ScriptingExceptionPtr VisualEffect::ExplainMissingSystem(FastPropertyName name) const
{
    // Null means that the asset has no particle system of this name either; callers then return
    // false without an exception.
    if (const VisualEffectAsset* asset = GetAssetData())
        for (const VFXSystemDesc& system : asset->GetSystems())
            if (system.name == name && system.type == kVFXSystemParticle)
                return CreateArgumentException("System \"%s\" does not exist or is not a particle system",
                                               name.GetName());
    return nullptr;
}

bool VisualEffect::GetParticleSystemInfo(FastPropertyName name, VFXParticleSystemInfo& info,
                                         ScriptingExceptionPtr* exception)
{
    const VFXSystem* system = FindSystem(name, kVFXSystemParticle);
    if (system)
        system->GetParticleSystemInfo(info);
    else
        *exception = ExplainMissingSystem(name);
    return system;
}

bool VisualEffect::GetSpawnSystemInfo(FastPropertyName name, VFXSpawnerState& state, ScriptingExceptionPtr* exception)
{
    const VFXSystem* system = FindSystem(name, kVFXSystemSpawner);
    if (system)
        system->GetSpawnerState(state);
    else
        *exception = ExplainMissingSystem(name);
    return system;
}

bool VisualEffect::GetComputedBounds(FastPropertyName name, MinMaxAABB& bounds) const
{
    const VFXSystem* system = FindSystem(name, kVFXSystemTypeCount);
    // A missing system gives a box without extent at the origin, and false.
    bounds = system ? system->GetComputedBounds() : MinMaxAABB(Vector3f::kZero, Vector3f::kZero);
    return system;
}

Vector3f VisualEffect::GetCurrentBoundsPadding(FastPropertyName name) const
{
    const VFXSystem* system = FindSystem(name, kVFXSystemTypeCount);
    return system ? system->GetBoundsPadding() : Vector3f::kZero;
}

uint32_t VisualEffect::GetAliveParticleCount() const
{
    uint32_t count = 0;
    for (const VFXSystem* system : m_Systems)
        count += system->GetAliveCount();
    return count;
}

bool VisualEffect::HasAnySystemAwake() const
{
    // Only particle systems count, so an effect whose spawners alone are awake gives false, as
    // does one without systems.
    return std::any_of(m_Systems.begin(), m_Systems.end(),
                       [](const VFXSystem* system)
                       { return system->GetDesc().type == kVFXSystemParticle && !system->IsSleeping(); });
}
