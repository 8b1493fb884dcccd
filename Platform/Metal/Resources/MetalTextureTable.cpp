/*
 * Keeps a chain of versions for each texture number, newest first, so that commands of an earlier
 * step still find the texture they were made for. Lookups walk the chain to the version of the
 * current step. SetTexture and SetTextureSamplerState go through AcquireTextureRecord, which adds
 * at most one version for each step, while the other setters write into the version they find.
 * Deleting marks a version and notes its place, and FreeStaleTextureRecords later gives such
 * records back to the pool they came from.
 */
#include "Platform/Metal/Resources/MetalTextureTable.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"

#include <algorithm>

namespace
{
/// Textures come and go all the time.
std::optional<MemoryPool> s_Records;
// There is nothing to do at the start, because NewRecord makes the pool when the first record is
// needed.
InitializeCleanupRecord s_RecordsLife(nullptr, [](void*) { s_Records.reset(); });

MetalTextureRecord* NewRecord()
{
    constexpr uint32_t kRecordsPerPage = 256;
    if (!s_Records)
        s_Records.emplace(kMemGfxDevice, sizeof(MetalTextureRecord), sizeof(MetalTextureRecord) * kRecordsPerPage,
                          alignof(MetalTextureRecord));
    return new (s_Records->AllocateBlock()) MetalTextureRecord;
}

// The pool only deals in raw memory, so the destructor is called by hand. It releases the
// references to the textures and views.
void FreeRecord(MetalTextureRecord* record)
{
    record->~MetalTextureRecord();
    s_Records->Deallocate(record);
}

uint64_t GetCurrentStep()
{
    return GetCurrentMetalDevice()->GetCommandSequence().value;
}

/// The record at the texture's place, as it is at this step. It may be deleted, or belong to another texture by then.
MetalTextureRecord* FindVersion(TextureID id, uint64_t step)
{
    auto* version = reinterpret_cast<NativeResourceVersion*>(s_PendingNativeLists.GetResource(GetResourcePlace(id)));
    // With versions of steps 9, 7 and 4, step 7 skips the first and stops at the second. The
    // oldest one is returned even if it is newer than the step, since the walk never runs off the
    // end.
    while (version && version->next && version->frame > step)
        version = version->next;
    return static_cast<MetalTextureRecord*>(version);
}

/// Textures that only live inside a render pass can't be read by anybody.
bool IsReadable(const Gpu::Texture* texture)
{
    return !texture || texture->GetStorageMode() != Gpu::StorageMode::Memoryless ||
           GetMetalCaps().systemVersionLevel < kMetalSystem11;
}
} // namespace

void MetalTextureRecord::SetTextures(Gpu::Texture* newTexture, Gpu::Texture* newSecondaryTexture)
{
    // The views belong to the old texture. A change of the secondary texture alone leaves them
    // valid.
    if (texture != newTexture)
        mipViews.clear();
    texture = newTexture;
    secondaryTexture = newSecondaryTexture;
}

MetalTextureRecord* GetTextureRecord(TextureID id)
{
    MetalTextureRecord* const record = FindVersion(id, GetCurrentStep());
    // The place may hold another texture's record by now, so the whole number has to match, not
    // just the place.
    return record && record->id == id && !record->isDeleted ? record : nullptr;
}

// The first change in a step puts a new version into the chain, and later ones in that step get
// the same record back. The sampler key carries over in either case.
MetalTextureRecord* AcquireTextureRecord(TextureID id, bool keepsTextures)
{
    const uint32_t place = GetResourcePlace(id);
    if (place == 0 || place > kMaxGfxResourceID)
    {
        s_PendingNativeLists.SetResource(place, 0); // logs that the number is wrong
        return nullptr;
    }
    const uint64_t step = GetCurrentStep();
    // Of two numbers that share a place, the larger is the later one. A late call for the old
    // texture must not cover the new one.
    if (const MetalTextureRecord* const last = FindVersion(id, step); last && last->id > id)
        return nullptr; // a newer texture has taken its place
    MetalTextureRecord* const current = GetTextureRecord(id);
    // Here keepsTextures has no effect: the record still has its textures, and the caller
    // overwrites what it wants to change.
    if (current && current->frame == step)
        return current;

    MetalTextureRecord* const record = NewRecord();
    record->id = id;
    if (current)
        record->samplerKey = current->samplerKey;
    if (current && keepsTextures)
    {
        // The views of single levels aren't taken along; the new version starts without any.
        record->SetTextures(current->texture, current->secondaryTexture);
        record->sparse = current->sparse;
    }
    MergePendingNativeList(place, record, step);
    return record;
}

void SetTexture(TextureID id, Gpu::Texture* texture)
{
    // The version before stays in force when the texture can't be read.
    if (!IsReadable(texture))
        return;
    if (MetalTextureRecord* const record = AcquireTextureRecord(id, false))
        record->SetTextures(texture, nullptr);
}

void SetSecondaryTexture(TextureID id, Gpu::Texture* texture)
{
    if (MetalTextureRecord* const record = GetTextureRecord(id))
        record->secondaryTexture = texture;
}

void SetTexturePair(TextureID id, Gpu::Texture* texture, Gpu::Texture* secondaryTexture)
{
    if (IsReadable(texture))
        ReplaceTexture(id, texture, secondaryTexture);
}

void ReplaceTexture(TextureID id, Gpu::Texture* texture, Gpu::Texture* secondaryTexture)
{
    // Unlike SetTexture, this writes into the version that is there, even if it is from an earlier
    // step. A new one is made only when there is none.
    MetalTextureRecord* record = GetTextureRecord(id);
    if (!record)
        record = AcquireTextureRecord(id, false);
    if (record)
        record->SetTextures(texture, secondaryTexture);
}

void SwapTextureObject(TextureID id, Gpu::Texture* oldTexture, Gpu::Texture* newTexture)
{
    // Without a match in either role nothing changes, so a late swap can't undo a newer texture.
    MetalTextureRecord* const record = GetTextureRecord(id);
    if (record && record->texture == oldTexture)
        record->SetTextures(newTexture, record->secondaryTexture);
    else if (record && record->secondaryTexture == oldTexture)
        record->secondaryTexture = newTexture;
}

void SetTextureSamplerState(TextureID id, const TextureSamplerDesc& description)
{
    // Only the sampler changes, so the new version keeps the textures. The anisotropy is clamped
    // before it becomes a byte: 300 gives 255, where a plain cast would give 44.
    if (MetalTextureRecord* const record = AcquireTextureRecord(id, true))
        record->samplerKey = {uint8_t(description.filterMode),
                              uint8_t(description.wrapU),
                              uint8_t(description.wrapV),
                              uint8_t(description.wrapW),
                              uint8_t(std::clamp(description.anisoLevel, 0, 255)),
                              uint8_t(description.hasMipMaps)};
}

void DeleteTextureRecord(TextureID id)
{
    MetalTextureRecord* const record = GetTextureRecord(id);
    if (!record)
        return;
    TextureBindingTable& bindings = GetCurrentMetalDevice()->GetTextureBindings();
    for (Gpu::Texture* texture : {record->texture.Get(), record->secondaryTexture.Get()})
        if (texture)
            bindings.ForgetTexture(texture);
    // The record was made in this step and has no older version behind it, so no earlier step can
    // look it up and it can go at once.
    if (record->frame == GetCurrentStep() && !record->next)
    {
        ClearPendingNativeEntry(GetResourcePlace(id));
        FreeRecord(record);
        return;
    }
    // From here on GetTextureRecord returns null for it, but the record and its textures stay
    // until FreeStaleTextureRecords collects them.
    record->isDeleted = true;
    s_DeletedTextureIDs.insert(int(GetResourcePlace(id)));
}

void MoveTextureRecords(TextureID from, TextureID to)
{
    if (!GetTextureRecord(from))
        return;
    const uint64_t step = GetCurrentStep();
    NativeResourceVersion* version = TakePendingNativeList(GetResourcePlace(to), GetResourcePlace(from), step);
    // Lookups compare the number in the record, so every version that moved needs the new one, or
    // it would not be found.
    for (; version; version = version->next)
        static_cast<MetalTextureRecord*>(version)->id = to;
}

void FreeStaleTextureRecords(CommandSequence completed)
{
    dynamic_array<NativeResourceVersion*> stale(kMemTempAlloc);
    CollectStaleNativeVersions(completed.value, stale);
    for (NativeResourceVersion* version : stale)
        FreeRecord(static_cast<MetalTextureRecord*>(version));
}

void FreeAllTextureRecords()
{
    // Place 0 belongs to no texture. Marking all used places as deleted, together with the largest
    // possible step below, makes every version count as stale.
    for (uint32_t place = 1; place <= kMaxGfxResourceID; ++place)
        if (s_PendingNativeLists.GetResource(place) != 0)
            s_DeletedTextureIDs.insert(int(place));
    FreeStaleTextureRecords({UINT64_MAX});
}
