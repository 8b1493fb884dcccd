/*
 * Keeps a record for each known texture and renderer and, while streaming is in effect, turns the
 * findings of a background job into load requests. Update drives it: it waits for the last job,
 * settles finished uploads, copies the results, requests new levels, refreshes one slice of
 * renderers and schedules the next job. So levels are always acted on an update after they were
 * worked out. The main thread and the job share m_Data by reference count, and changes go through
 * GetWritableData, which copies it when somebody else holds it. When streaming ends,
 * RestoreMipLevels brings textures back to their mipmap limit over several updates.
 */
#include "Runtime/Graphics/TextureStreamingManager.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/TextureUpload.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

static ProfilerMarker s_Update("TextureStreamingManager.Update", kProfilerLoading);
static ProfilerMarker s_UpdateCameras("TextureStreamingManager.UpdateCameras", kProfilerLoading);
static ProfilerMarker s_UpdateRenderers("TextureStreamingManager.UpdateRenderers", kProfilerLoading);
static ProfilerMarker s_UpdateLoadingState("TextureStreamingManager.UpdateLoadingState", kProfilerLoading);
static ProfilerMarker s_LoadMipLevels("TextureStreamingManager.LoadMipLevels", kProfilerLoading);
static ProfilerMarker s_AddRenderer("TextureStreamingManager.AddRenderer", kProfilerLoading);
static ProfilerMarker s_RemoveRenderer("TextureStreamingManager.RemoveRenderer", kProfilerLoading);
static ProfilerMarker s_AddTexture("TextureStreamingManager.AddTexture", kProfilerLoading);
static ProfilerMarker s_RemoveTexture("TextureStreamingManager.RemoveTexture", kProfilerLoading);
static ProfilerMarker s_ResetMipLevels("TextureStreamingManager.ResetMipLevels", kProfilerLoading);
static ProfilerMarker s_CopyJobData("TextureStreamingManager.CopyJobData", kProfilerLoading);
static ProfilerMarker s_Compact("TextureStreamingManager.Compact", kProfilerLoading);
static ProfilerMarker s_CopyResults("TextureStreamingManager.CopyResults", kProfilerLoading);

static TextureStreamingManager* s_Manager;
static const InitializeCleanupRecord
    s_Record([](void*) { s_Manager = NewWithLabel<TextureStreamingManager>(kMemTextureStreaming); },
             [](void*)
             {
                 DeleteWithLabel(s_Manager, kMemTextureStreaming);
                 s_Manager = nullptr;
             });

// There is no null test, so call it only between the initialization and the cleanup of s_Record.
TextureStreamingManager& GetTextureStreamingManager()
{
    return *s_Manager;
}

TextureStreamingManager::TextureStreamingManager() : m_Data(NewWithLabel<TextureStreamingData>(kMemTextureStreaming)) {}

TextureStreamingManager::~TextureStreamingManager()
{
    // The job works on m_Job and m_Results, which are members, so it must have ended before they
    // go. The release after it gives up only the manager's own reference.
    SyncFence(m_JobFence);
    m_Data->Release();
}

/// The most levels that a texture may lose.
static int GetMaxLevelReduction()
{
    // Levels are kept in int8_t fields and handed to the job as uint8_t, so the setting has to fit
    // both: 200 becomes 127, and -3 becomes 0.
    return std::clamp(GetQualitySettings().GetCurrent().streamingMipmapsMaxLevelReduction, 0, INT8_MAX);
}

// --- Settings ---

bool TextureStreamingManager::IsStreamingInEffect() const
{
    return m_IsActive && !m_ForceLoadAll && m_MemoryBudget != 0 && GetGraphicsCaps().m_HasMipStreaming;
}

void TextureStreamingManager::SetActive(bool isActive)
{
    // Without a change there is nothing to do. This also keeps a repeated call from searching all
    // objects again.
    if (m_IsActive == isActive)
        return;
    m_IsActive = isActive;
    if (isActive) // perhaps before there is a graphics device
    {
        // Textures have to come first, since AddRenderer does nothing until they are gathered.
        // When streaming is switched on again, renderers that already have a slot are skipped
        // there.
        AddAllTextures();
        for (Renderer* renderer : FindAllObjects<Renderer>())
            if (renderer->IsInScene())
                AddRenderer(*renderer);
        return;
    }
    ResetMipLevels();
    // ResetMipLevels has waited for the job, so nobody writes to the results any more.
    m_Results.Clear();
}

void TextureStreamingManager::SetMemoryBudget(float megabytes)
{
    constexpr float kMost = 1e12F; // settings come from files
    // A NaN or a negative number fails the comparison and gives 0. Rounding up keeps a tiny
    // positive budget at 1 byte or more, because 0 would mean no limit. 0.5 gives 524288 bytes,
    // and the cap keeps the product, about 1.05e18, within 64 bits.
    const auto budget = megabytes > 0 ? uint64_t(std::ceil(std::min(megabytes, kMost) * (1 << 20))) : 0;
    // Only the step from some budget to 0 gives levels back. Other changes simply reach the next
    // job.
    if (m_MemoryBudget.exchange(budget) != budget && budget == 0)
        ResetMipLevels();
}

void TextureStreamingManager::SetRenderersPerFrame(int32_t count)
{
    // Other counts are ignored. With 0, each slice in UpdateRenderers would be empty and no
    // renderer would be looked at again.
    if (count > 0)
        m_RenderersPerFrame = uint32_t(count);
}

void TextureStreamingManager::SetForceLoadAll(bool force)
{
    m_ForceLoadAll = force;
    if (force)
        ResetMipLevels();
}

// --- Textures ---

/// The state may be changed. A job that still reads the old one keeps it.
TextureStreamingData& TextureStreamingManager::GetWritableData()
{
    // References and pointers into the records that were taken before this call may belong to the
    // old copy afterwards. Take them from the returned object, and don't keep them beyond the next
    // call.
    if (!m_Data->IsOnlyReference())
    {
        auto* const copy = NewWithLabel<TextureStreamingData>(kMemTextureStreaming, *m_Data);
        std::exchange(m_Data, copy)->Release();
    }
    return *m_Data;
}

void TextureStreamingManager::AddAllTextures()
{
    // The flag is set before the loop because AddTexture returns at once while it is false. From
    // then on, textures that report by themselves are registered as they come.
    if (std::exchange(m_AreTexturesGathered, true))
        return;
    for (Texture2D* texture : FindAllObjects<Texture2D>())
        AddTexture(*texture);
}

static bool CanStream(const Texture2D& texture)
{
    // A texture needs a file to read levels from and at least two levels to choose between; all
    // others are registered as non-streaming, with a fixed size.
    return texture.GetStreamingMipmaps() && texture.GetMipmapCount() > 1 && !texture.GetStreamData().path.empty();
}

static StreamingTextureRecord MakeRecord(const Texture2D& texture)
{
    const int width = texture.GetDataWidth(), height = texture.GetDataHeight();
    const GraphicsFormat format = texture.GetStoredGraphicsFormat();
    StreamingTextureRecord record;
    record.texelCount = float(width) * float(height);
    record.priority = int8_t(std::clamp<int32_t>(texture.GetStreamingMipmapsPriority(), INT8_MIN, INT8_MAX));
    // Equal levels mean that no load is under way. UpdateLoadingState and LoadMipLevels both rely
    // on that.
    record.loadingLevel = record.loadedLevel = int8_t(texture.GetFirstLoadedLevel());
    record.mipmapLimit = int8_t(texture.GetMipmapLimitSkipCount());
    record.loadsAllMips = texture.GetLoadsAllMips();
    uint64_t size = 0;
    // It goes from the smallest level to the largest, so each entry holds the size of its level
    // and all smaller ones. At one byte per texel, level 0 of an 8x8 texture adds 64 to the entry
    // of level 1, which itself added 16 to that of level 2. Sides stop at 1, and a sum beyond 32
    // bits is stored as UINT32_MAX.
    for (int level = StreamingTextureRecord::kLevelCount - 1; level >= 0; --level)
    {
        size += ComputeTextureSize(std::max(width >> level, 1), std::max(height >> level, 1), format) *
                texture.GetSliceCount();
        record.levelSizes[level] = uint32_t(std::min<uint64_t>(size, UINT32_MAX));
    }
    return record;
}

void TextureStreamingManager::Register(Texture2D& texture)
{
    ProfilerMarker::AutoSample sample(s_AddTexture);
    if (CanStream(texture))
    {
        // The slot serves for the record and for m_Textures alike, so both arrays must have the
        // same length. The job's results are indexed by it, too.
        const int32_t slot = GetWritableData().AddTexture(MakeRecord(texture));
        m_Textures.resize(m_Data->textures.size());
        m_Textures[slot] = &texture;
        texture.SetStreamingIndex(slot);
        ++m_StreamingTextureCount;
        return;
    }
    const int width = texture.GetDataWidth(), height = texture.GetDataHeight();
    const uint64_t size = width > 0 && height > 0 ? ComputeMipChainSize2D(width, height, texture.GetGraphicsFormat(),
                                                                          texture.GetMipmapCount()) *
                                                        texture.GetSliceCount()
                                                  : 0;
    texture.SetStreamingIndex(int32_t(m_NonStreamingTextures.size()));
    // The size is kept with the texture, so that RemoveTexture subtracts exactly what was added
    // here, even if the texture has changed since.
    m_NonStreamingTextures.push_back({&texture, size});
    m_NonStreamingMemory += size;
}

void TextureStreamingManager::AddTexture(Texture2D& texture)
{
    // Nothing is lost by returning here: AddAllTextures finds the texture later.
    if (!m_AreTexturesGathered)
        return;
    if (texture.GetStreamingIndex() < 0)
        Register(texture);
    else if (StreamingTextureRecord* const record = FindWritableRecord(texture)) // it has read its file again
        record->loadingLevel = record->loadedLevel = int8_t(texture.GetFirstLoadedLevel());
}

void TextureStreamingManager::RemoveTexture(Texture2D& texture)
{
    const int32_t index = texture.GetStreamingIndex();
    if (index < 0)
        return;
    ProfilerMarker::AutoSample sample(s_RemoveTexture);
    if (FindRecord(texture))
    {
        GetWritableData().RemoveTexture(index);
        // The slot stays in place, empty, so that other textures keep their index. The load list
        // of the last job may still name it, which is why LoadMipLevels tests for null.
        m_Textures[index] = nullptr;
        --m_StreamingTextureCount;
    }
    else
    {
        Assert(m_NonStreamingTextures[index].texture == &texture, "what a manager keeps knows its own place there");
        m_NonStreamingMemory -= m_NonStreamingTextures[index].size;
        // The last entry fills the gap. If entry 1 of 4 goes, entry 3 moves there and its texture
        // learns the index 1. If the removed texture is the last itself, it gets its own index
        // once more, so the reset to -1 has to come after this.
        m_NonStreamingTextures[index] = m_NonStreamingTextures.back();
        m_NonStreamingTextures[index].texture->SetStreamingIndex(index);
        m_NonStreamingTextures.pop_back();
    }
    texture.SetStreamingIndex(-1);
}

const StreamingTextureRecord* TextureStreamingManager::FindRecord(const Texture2D& texture) const
{
    const int32_t index = texture.GetStreamingIndex();
    if (index < 0) // while it is being loaded, by other threads
        return nullptr;
    // Streaming and non-streaming textures are both numbered from 0 in their own lists, so an
    // index alone doesn't tell which list is meant. The texture streams only if m_Textures has
    // this very texture there. The range is tested first because the other list may be longer.
    return size_t(index) < m_Textures.size() && m_Textures[index] == &texture ? &m_Data->textures[index] : nullptr;
}

StreamingTextureRecord* TextureStreamingManager::FindWritableRecord(const Texture2D& texture)
{
    // The lookup comes first, so that a texture that doesn't stream never causes a copy of the
    // data.
    return FindRecord(texture) ? &GetWritableData().textures[texture.GetStreamingIndex()] : nullptr;
}

void TextureStreamingManager::UpdateMipmapLimitLevel(const Texture2D& texture)
{
    if (StreamingTextureRecord* const record = FindWritableRecord(texture))
        record->mipmapLimit = int8_t(texture.GetMipmapLimitSkipCount());
}

// --- Levels ---

int32_t TextureStreamingManager::GetRequestedMipmapLevel(const Texture2D& texture) const
{
    const StreamingTextureRecord* const record = FindRecord(texture);
    return record ? record->requestedLevel : kNoLevel;
}

void TextureStreamingManager::SetLevel(const Texture2D& texture, int8_t StreamingTextureRecord::*field, int32_t level)
{
    if (StreamingTextureRecord* const record = FindWritableRecord(texture))
    {
        // With 10 levels, a reduction of 2 and nothing stripped, a request for level 5 becomes 2;
        // with one level stripped it becomes 1. The limit itself can be negative when more was
        // stripped than the setting allows, so 0 is applied last and wins.
        const int most = std::min(texture.GetMipmapCount() - 1, GetMaxLevelReduction() - texture.GetMipsStripped());
        record->*field = int8_t(std::max(std::min<int32_t>(level, most), 0));
    }
}

void TextureStreamingManager::SetRequestedMipmapLevel(const Texture2D& texture, int32_t level)
{
    SetLevel(texture, &StreamingTextureRecord::requestedLevel, level);
}

void TextureStreamingManager::ClearRequestedMipmapLevel(const Texture2D& texture)
{
    if (StreamingTextureRecord* const record = FindWritableRecord(texture))
        record->requestedLevel = StreamingTextureRecord::kNoLevel;
}

bool TextureStreamingManager::IsRequestedMipmapLevelLoaded(const Texture2D& texture) const
{
    const StreamingTextureRecord* const record = FindRecord(texture);
    // Both levels have to match. If level 1 was requested and is loaded, but level 3 is on its
    // way, the answer is false, as the texture is about to change.
    return !record || record->requestedLevel == StreamingTextureRecord::kNoLevel ||
           (record->requestedLevel == record->loadingLevel && record->requestedLevel == record->loadedLevel);
}

int32_t TextureStreamingManager::GetMinimumMipmapLevel(const Texture2D& texture) const
{
    const StreamingTextureRecord* const record = FindRecord(texture);
    return record ? record->minimumLevel : kNoLevel;
}

void TextureStreamingManager::SetMinimumMipmapLevel(const Texture2D& texture, int32_t level)
{
    SetLevel(texture, &StreamingTextureRecord::minimumLevel, level);
}

void TextureStreamingManager::ClearMinimumMipmapLevel(const Texture2D& texture)
{
    if (StreamingTextureRecord* const record = FindWritableRecord(texture))
        record->minimumLevel = StreamingTextureRecord::kNoMinimum;
}

bool TextureStreamingManager::GetLoadAllMips(const Texture2D& texture) const
{
    const StreamingTextureRecord* const record = FindRecord(texture);
    return record && record->loadsAllMips;
}

void TextureStreamingManager::SetLoadAllMips(Texture2D& texture, bool loadsAll)
{
    // The texture keeps the flag itself, and MakeRecord reads it from there when the texture is
    // registered later.
    texture.SetLoadsAllMips(loadsAll);
    if (StreamingTextureRecord* const record = FindWritableRecord(texture))
        record->loadsAllMips = loadsAll;
}

const TextureStreamingManager::Levels* TextureStreamingManager::FindLevels(const Texture2D& texture) const
{
    if (!FindRecord(texture) || !m_IsActive || !GetGraphicsCaps().m_HasMipStreaming)
        return nullptr;
    const auto slot = size_t(texture.GetStreamingIndex());
    // m_Levels is as long as the results that were copied last. A texture that got a new slot
    // since then lies beyond its end and has no levels yet.
    return slot < m_Levels.size() ? &m_Levels[slot] : nullptr;
}

int32_t TextureStreamingManager::GetCalculatedMipmapLevel(const Texture2D& texture) const
{
    const Levels* const levels = FindLevels(texture);
    return levels ? levels->calculated : kNoLevel;
}

int32_t TextureStreamingManager::GetDesiredMipmapLevel(const Texture2D& texture) const
{
    const Levels* const levels = FindLevels(texture);
    return levels ? levels->desired : kNoLevel;
}

int32_t TextureStreamingManager::GetLoadingMipmapLevel(const Texture2D& texture) const
{
    const StreamingTextureRecord* const record = FindRecord(texture);
    return record ? record->loadingLevel : 0;
}

int32_t TextureStreamingManager::GetLoadedMipmapLevel(const Texture2D& texture) const
{
    const StreamingTextureRecord* const record = FindRecord(texture);
    // A texture without a record answers for itself. This is the path that loading threads take,
    // as FindRecord returns before it touches the shared arrays when the index is negative.
    return record ? record->loadedLevel : texture.GetFirstLoadedLevel();
}

int GetFirstLevelOnDevice(const Texture& texture)
{
    if (!texture.Is<Texture2D>())
        return 0;
    const int loaded = GetTextureStreamingManager().GetLoadedMipmapLevel(static_cast<const Texture2D&>(texture));
    return CalculateFirstUploadMip(loaded, texture.GetMipmapCount(), texture.GetDataWidth(), texture.GetDataHeight());
}

// --- Numbers ---

template <class GetLevel>
uint64_t TextureStreamingManager::AddUpMemory(const GetLevel& getLevel) const
{
    // Non-streaming textures count in full whatever the level function says. Free slots still have
    // a record, so they are left out by IsUsed.
    uint64_t size = m_NonStreamingMemory;
    for (const StreamingTextureRecord& texture : m_Data->textures)
        if (texture.IsUsed())
            size += texture.GetSize(getLevel(texture));
    return size;
}

uint64_t TextureStreamingManager::GetTotalTextureMemory() const
{
    return AddUpMemory([](const StreamingTextureRecord&) { return 0; });
}

uint64_t TextureStreamingManager::GetDesiredTextureMemory() const
{
    // The figure comes from the last finished job. Without streaming, nothing is held back, so all
    // levels count.
    return IsStreamingInEffect() ? m_Memory.desired : GetTotalTextureMemory();
}

uint64_t TextureStreamingManager::GetTargetTextureMemory() const
{
    return IsStreamingInEffect() ? m_Memory.target : GetTotalTextureMemory();
}

uint64_t TextureStreamingManager::GetCurrentTextureMemory()
{
    AddAllTextures();
    return AddUpMemory([](const StreamingTextureRecord& texture) { return texture.loadedLevel; });
}

uint64_t TextureStreamingManager::GetNonStreamingTextureMemory()
{
    AddAllTextures();
    return m_NonStreamingMemory;
}

uint64_t TextureStreamingManager::GetRendererCount() const
{
    return m_IsActive && GetGraphicsCaps().m_HasMipStreaming ? m_Renderers.size() : 0;
}

uint64_t TextureStreamingManager::GetStreamingTextureCount()
{
    AddAllTextures();
    return m_StreamingTextureCount;
}

uint64_t TextureStreamingManager::GetNonStreamingTextureCount()
{
    AddAllTextures();
    return m_NonStreamingTextures.size();
}

uint64_t TextureStreamingManager::GetPendingLoadCount() const
{
    uint64_t count = 0;
    for (size_t i = 0; i < m_Data->textures.size(); ++i)
    {
        const StreamingTextureRecord& texture = m_Data->textures[i];
        // A texture that the last results don't cover has no target yet. Its loading level stands
        // in, so it counts only while a load is under way.
        const int target = i < m_Levels.size() ? m_Levels[i].target : texture.loadingLevel;
        count += texture.IsUsed() && !texture.hasLostFile && texture.loadedLevel != target;
    }
    return count;
}

// --- Renderers ---

void TextureStreamingManager::AddRenderer(Renderer& renderer)
{
    if (!m_AreTexturesGathered || renderer.GetTextureStreamingSlot() >= 0)
        return;
    ProfilerMarker::AutoSample sample(s_AddRenderer);
    // The record goes to the same index as the renderer in m_Renderers. It starts dirty, so that
    // UpdateRenderers gathers its textures when its slice comes up.
    GetWritableData().renderers.push_back({.isDirty = true});
    renderer.SetTextureStreamingSlot(int32_t(m_Renderers.size()));
    m_Renderers.push_back(&renderer);
}

void TextureStreamingManager::RemoveRenderer(Renderer& renderer)
{
    const int32_t index = renderer.GetTextureStreamingSlot();
    if (index < 0)
        return;
    Assert(m_Renderers[index] == &renderer, "what a manager keeps knows its own place there");
    ProfilerMarker::AutoSample sample(s_RemoveRenderer);
    // UpdateRenderers pairs the records with m_Renderers by index, so both lists must close the
    // gap in the same way: the last one moves into it. The slot is reset to -1 at the end because
    // the removed renderer may be the last itself.
    GetWritableData().RemoveRenderer(index);
    m_Renderers[index] = m_Renderers.back();
    m_Renderers[index]->SetTextureStreamingSlot(index);
    m_Renderers.pop_back();
    renderer.SetTextureStreamingSlot(-1);
}

void TextureStreamingManager::RendererMaterialChanged(const Renderer& renderer)
{
    const int32_t index = renderer.GetTextureStreamingSlot();
    if (index < 0)
        return;
    TextureStreamingData& data = GetWritableData();
    // The old links go at once, and the new ones are gathered only when the slice of this renderer
    // is next. Until then it asks for no textures.
    data.SetLinks(data.renderers[index], {});
    data.renderers[index].isDirty = true;
}

void TextureStreamingManager::MaterialTextureChanged(const Material& material)
{
    if (!m_AreTexturesGathered)
        return;
    const int32_t owner = material.GetOwnerInstanceID();
    // A material with an owner concerns that renderer alone, which saves the search below through
    // all renderers. Materials in m_LentMaterials are shown by others, too, and need the search in
    // spite of their owner.
    if (owner && !m_LentMaterials.contains(material.GetInstanceID()))
    {
        if (const auto* const renderer = dynamic_object_cast<Renderer>(Object::FindLoaded(owner)))
            RendererMaterialChanged(*renderer);
        return;
    }
    const PPtr<Material> changed(&material);
    for (const Renderer* renderer : m_Renderers)
        if (const auto& materials = renderer->GetMaterialArray(); contains(materials, changed))
            RendererMaterialChanged(*renderer);
}

// --- An update ---

void TextureStreamingManager::Update()
{
    if (!m_AreTexturesGathered)
        return;
    ProfilerMarker::AutoSample sample(s_Update);
    // Everything below reads or changes m_Job and m_Results, which belong to the job until it has
    // ended.
    SyncFence(m_JobFence);
    // This comes before any request, since finished uploads free places under the request limit.
    // It also runs without streaming, because RestoreMipLevels needs those places as well.
    if (m_LoadingCount != 0)
        UpdateLoadingState();
    if (IsStreamingInEffect())
    {
        // LoadMipLevels takes its targets from the levels copied here, so the order matters.
        CopyResults();
        LoadMipLevels();
        if (m_Data->IsWasteful())
        {
            ProfilerMarker::AutoSample compactSample(s_Compact);
            // m_Textures and m_Renderers are not touched here, so compacting must leave slots and
            // the order of renderers as they are.
            GetWritableData().Compact();
        }
        m_Results.SetRenderersPerSlice(m_RenderersPerFrame, m_Renderers.size(), uint8_t(GetMaxLevelReduction()));
        UpdateRenderers();
        ScheduleUpdateJob();
    }
    else if (m_IsRestorePending)
    {
        RestoreMipLevels();
    }
    // They are dropped without streaming, too; otherwise cameras added each frame would pile up.
    m_Cameras.clear();
}

void TextureStreamingManager::UpdateLoadingState()
{
    ProfilerMarker::AutoSample sample(s_UpdateLoadingState);
    // The count is made afresh from the records, so a texture that was removed in the middle of a
    // load drops out of it.
    m_LoadingCount = 0;
    TextureStreamingData& data = GetWritableData();
    for (size_t i = 0; i < m_Textures.size(); ++i)
    {
        StreamingTextureRecord& record = data.textures[i];
        if (!m_Textures[i] || record.loadingLevel == record.loadedLevel)
            continue;
        if (m_Textures[i]->IsAsyncUploadPending())
            ++m_LoadingCount;
        else
            record.loadedLevel = record.loadingLevel;
    }
}

void TextureStreamingManager::CopyResults()
{
    ProfilerMarker::AutoSample sample(s_CopyResults);
    // The next job writes to m_Results while scripts may ask for levels, so they get this copy.
    // The same goes for the memory figures in m_Job.
    m_Levels.resize_uninitialized(m_Results.targetLevels.size());
    for (size_t i = 0; i < m_Levels.size(); ++i)
        m_Levels[i] = {uint8_t(m_Results.views.levels[i]), m_Results.desiredLevels[i], m_Results.targetLevels[i]};
    m_Memory = m_Job.memory;
}

int TextureStreamingManager::GetFreeRequestCount() const
{
    // The result is negative if the setting is lowered during loads: a limit of 4 with 6 under way
    // gives -2. Callers take anything below 1 as no free place.
    return GetQualitySettings().GetCurrent().streamingMipmapsMaxFileIORequests - int(m_LoadingCount);
}

bool TextureStreamingManager::RequestLevel(size_t slot, int level)
{
    StreamingTextureRecord& record = GetWritableData().textures[slot];
    // The mipmap limit goes before the wanted level: with a limit of 2, a request for level 0
    // loads level 2.
    level = std::max<int>(level, record.mipmapLimit);
    if (level == record.loadedLevel || level == record.loadingLevel)
        return false;
    // Textures may outlive the bundle that they came from. It brings back the files of many.
    const bool wasLost = std::exchange(record.hasLostFile, !IsFileCreated(m_Textures[slot]->GetStreamData().path));
    // The others only get another try. The next request for each of them looks for its own file
    // and sets the flag again if that is still missing.
    if (wasLost && !record.hasLostFile)
        for (StreamingTextureRecord& other : m_Data->textures)
            other.hasLostFile = false;
    // A refused request leaves both levels as they were, so the texture can be tried again in a
    // later update.
    if (record.hasLostFile || !m_Textures[slot]->RequestStreamedMipLevel(level))
        return false;
    // From here until UpdateLoadingState sees the upload finished, the two levels differ. The
    // count has to rise along with this, since Update calls UpdateLoadingState only when it isn't
    // 0.
    record.loadingLevel = int8_t(level);
    ++m_LoadingCount;
    ++m_UploadCount;
    return true;
}

void TextureStreamingManager::LoadMipLevels()
{
    ProfilerMarker::AutoSample sample(s_LoadMipLevels);
    // Only the head of the list is tried, and an entry that is skipped still uses up its turn.
    // With 8 free places and 3 entries, 3 are looked at; with no free place, none.
    const int count = std::min(GetFreeRequestCount(), int(m_Results.loadList.size()));
    for (int i = 0; i < count; ++i)
    {
        const uint32_t slot = m_Results.loadList[i];
        const StreamingTextureRecord& record = m_Data->textures[slot];
        if (m_Textures[slot] && record.loadingLevel == record.loadedLevel)
            RequestLevel(slot, m_Levels[slot].target);
    }
}

void TextureStreamingManager::UpdateRenderers()
{
    ProfilerMarker::AutoSample sample(s_UpdateRenderers);
    // With 1200 renderers and 512 per frame, the slices start at 0, 512 and 1024, the last holding
    // 176. Slice 3 would start at 1536, so it begins again at 0. The test also covers renderers
    // that were removed since the last update.
    if (m_NextSlice * size_t(m_RenderersPerFrame) >= m_Renderers.size())
        m_NextSlice = 0;
    const size_t first = m_NextSlice * size_t(m_RenderersPerFrame);
    const size_t end = std::min(first + m_RenderersPerFrame, m_Renderers.size());

    dynamic_array<Renderer*> dirty(kMemTempAlloc);
    TextureStreamingData& data = GetWritableData();
    for (size_t i = first; i < end; ++i)
    {
        Renderer& renderer = *m_Renderers[i];
        const StreamingMeshMetrics meshMetrics = GetMeshMetrics(renderer);
        StreamingRendererRecord& record = data.renderers[i];
        record.bounds = renderer.GetWorldAABB();
        const Matrix4x4f matrix = renderer.GetTransform().GetLocalToWorldMatrix();
        const float x = SqrMagnitude(matrix.GetAxis(0)), y = SqrMagnitude(matrix.GetAxis(1)),
                    z = SqrMagnitude(matrix.GetAxis(2));
        // x, y and z are squared lengths, so the root of a product of two is the factor by which
        // the area between those axes grows. Scales of 2, 3 and 1 give the products 36, 9 and 4,
        // and so a scale of 6.
        record.scale = std::sqrt(std::max({x * y, y * z, x * z}));
        // The comparison must come before the new metrics are stored. This is how a changed mesh
        // is noticed without a report from the renderer.
        record.isDirty |= record.meshMetrics != meshMetrics;
        record.meshMetrics = meshMetrics;
        if (record.isDirty)
            dirty.push_back(&renderer);
    }
    for (const Renderer* renderer : dirty)
        GatherRendererTextures(*renderer);
}

void TextureStreamingManager::AddRenderingCameras(bool (*isKnownAlready)(const Camera& camera))
{
    ProfilerMarker::AutoSample sample(s_UpdateCameras);
    if (!GetQualitySettings().GetCurrent().streamingMipmapsAddAllCameras)
        return;
    for (const auto* cameras : {&GetRenderManager().GetOffscreenCameras(), &GetRenderManager().GetOnscreenCameras()})
        for (const int32_t cameraID : *cameras)
        {
            auto* const camera = static_cast<Camera*>(Object::FindLoaded(cameraID));
            // An ID may belong to a camera that is no longer loaded. The callback lets a caller
            // leave out cameras that it has added itself; without it, each loaded one is added.
            if (camera && !(isKnownAlready && isKnownAlready(*camera)))
                AddCamera({.view = camera->GetLODParameters(), .aspect = camera->m_Aspect});
        }
}

void TextureStreamingManager::ScheduleUpdateJob()
{
    // Without textures no job runs, and the slice doesn't move on either.
    if (m_Data->textures.empty())
        return;
    ProfilerMarker::AutoSample sample(s_CopyJobData);
    if (m_AddsRenderingCameras)
        AddRenderingCameras();
    m_Job.maxLevelReduction = uint8_t(GetMaxLevelReduction());
    // A negative setting has to become 0 before the cast, which would otherwise make a huge count
    // of it.
    m_Job.maxLoadCount = uint32_t(std::max(GetQualitySettings().GetCurrent().streamingMipmapsMaxFileIORequests, 0));
    // The job gets the slice that UpdateRenderers has just refreshed, and the next update takes
    // the one after it.
    m_Job.slice = m_NextSlice++;
    m_Job.cameras = m_Cameras;
    m_Job.budget = m_MemoryBudget;
    m_Job.discardUnusedMips = m_DiscardUnusedMips;
    m_Job.memory.nonStreaming = m_NonStreamingMemory;
    // The arrays get their size before the job starts, as it has the results to itself from then
    // on.
    m_Results.Resize(m_Data->textures.size(), m_Renderers.size(), m_Job.maxLevelReduction);
    m_Job.results = &m_Results;
    // This reference is what makes GetWritableData copy the data if a texture or renderer reports
    // while the job is reading.
    m_Job.data = SharedObjectRef<const TextureStreamingData>(m_Data);
    ScheduleJob(
        m_JobFence, [](void* job) { static_cast<TextureStreamingJobData*>(job)->Update(); }, &m_Job);
}

// --- Without streaming, textures have all levels that the settings allow ---

void TextureStreamingManager::ResetMipLevels()
{
    ProfilerMarker::AutoSample sample(s_ResetMipLevels);
    SyncFence(m_JobFence);
    // Setting the targets here makes GetPendingLoadCount count the textures that still have to get
    // back to their limit. No load starts yet: that is left to RestoreMipLevels in the updates
    // that follow.
    for (size_t i = 0; i < m_Levels.size(); ++i)
        m_Levels[i].desired = m_Levels[i].target = uint8_t(m_Data->textures[i].mipmapLimit);
    m_IsRestorePending = true;
}

void TextureStreamingManager::RestoreMipLevels()
{
    // The flag is cleared first and set again by each texture that is not yet at its limit, so the
    // work goes on in every update until none is left.
    m_IsRestorePending = false;
    int count = GetFreeRequestCount();
    const size_t textureCount = m_Textures.size();
    // The order of the last job is used only if it covers exactly the present slots. After
    // textures were added or the results cleared, the sizes may differ, and plain slot order
    // serves instead.
    const bool isSorted = m_Results.order.size() == textureCount;
    for (size_t i = 0; i < textureCount; ++i)
    {
        const size_t slot = isSorted ? uint32_t(m_Results.order[i]) : i;
        const StreamingTextureRecord& record = m_Data->textures[slot];
        // Textures whose file is lost are passed over, or they would keep the restore pending for
        // good.
        if (!m_Textures[slot] || record.hasLostFile ||
            (record.loadedLevel == record.mipmapLimit && record.loadingLevel == record.mipmapLimit))
            continue;
        m_IsRestorePending = true;
        // Only an accepted request uses up a place, unlike in LoadMipLevels. Once none is left,
        // the loop merely notes that there is more to do.
        if (count > 0 && RequestLevel(slot, record.mipmapLimit))
            --count;
    }
}
