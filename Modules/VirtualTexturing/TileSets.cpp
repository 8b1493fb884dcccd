/*
 * Opens and closes tile sets, gives out handles to their stacks and turns these into shader
 * parameters. A baked set is found by path and shared by its handles, while a procedural set is
 * made for one handle. Both pass through AddTileSet, which gives them a slot, a translation table
 * and GPU caches, and the last release leads to DestroyTileSet. The tables here belong to the main
 * thread; the streamer learns of changes through posted commands that carry IDs and copies.
 * Materials hold counted references instead of bare handles, because they may let go on another
 * thread or after the device has changed.
 */
#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"
#include "Modules/VirtualTexturing/Gpu/TileRenderTexture.h"
#include "Modules/VirtualTexturing/RenderThreadWork.h"
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <bit>

// Tile sets that are open, their stacks, and who holds them.

// --- Opening ---

static core::string ResolveTileSetPath(core::string_ref path)
{
    // Relative paths are taken from the streaming assets and absolute ones stay as they are, so a
    // caller may pass a path that it has already joined.
    core::string resolved =
        IsAbsoluteFilePath(path) ? core::string(path) : AppendPathName(GetStreamingAssetsPath(), path);
    ConvertBackslashes(&resolved[0]);
    return resolved;
}

/// The part of a file's name that tells most, for tools that show textures.
static core::string GetShortName(const core::string& name)
{
    constexpr size_t kExtension = 4, kLength = 16;
    // The last 16 characters before a four-letter extension are kept:
    // "worlds/north/ground_tiles.gts" becomes "rth/ground_tiles". Names under 20 characters stay
    // whole, which also keeps the subtraction from wrapping.
    return name.size() < kExtension + kLength ? name : name.substr(name.size() - kExtension - kLength, kLength);
}

// Takes over the record, also when it fails: then the record is deleted and nullptr comes back.
// Callers must go on with the returned pointer and not with the one they passed. On success the
// caller holds the first reference.
VirtualTexturingManager::TileSetRecord* VirtualTexturingManager::AddTileSet(TileSetRecord* tileSet)
{
    if (m_FreeSlots == 0)
    {
        LogError("Tileset %s can't be opened: there are %d already.", tileSet->name.c_str(), int(kMaxTileSets));
        if (tileSet->pool)
            tileSet->pool->Release();
        DeleteWithLabel(tileSet, kMemVirtualTexturing);
        return nullptr;
    }
    // Slots are bits from the top down. When all are free, the first set gets slot 0 and clears
    // bit 63, and the next gets slot 1 and clears bit 62. With no bit set the result would be 64,
    // so the check above has to come first.
    tileSet->slot = uint32_t(std::countl_zero(m_FreeSlots));
    m_FreeSlots &= ~(1ULL << (63 - tileSet->slot));
    // Slots are used again but IDs go on counting. Commands name a set by its ID, so one that
    // comes late can't hit the next owner of the slot.
    tileSet->id = m_NextTileSet++;
    tileSet->references = 1;
    // The set is entered before its table is made, because DestroyTileSet undoes both the slot and
    // this entry if that fails.
    m_TileSets.insert(tileSet->name, tileSet);
    if (!CreateTranslationTable(*tileSet))
    {
        LogError("Failed to create indirection table.");
        DestroyTileSet(*tileSet);
        return nullptr;
    }
    SetupCaches(*tileSet);
    return tileSet;
}

VirtualTexturingManager::TileSetRecord* VirtualTexturingManager::OpenTileSet(core::string_ref path)
{
    // The key is the path as the caller wrote it, before it is resolved. The same file under a
    // relative and an absolute path is therefore opened as two sets.
    if (const auto found = m_TileSets.find(path); found != m_TileSets.end())
    {
        ++found->second->references;
        return found->second;
    }
    const core::string resolved = ResolveTileSetPath(path);
    auto* tileSet = NewWithLabel<TileSetRecord>(kMemVirtualTexturing);
    tileSet->name = core::string(path);
    // Just the description is read here, so that stacks can be found at once. The tiles are left
    // to the command below, and a file with damaged tiles can still give handles.
    if (tileSet->info.Load(resolved.c_str()) != TileKit::kOk)
    {
        DeleteWithLabel(tileSet, kMemVirtualTexturing);
        return nullptr;
    }
    tileSet = AddTileSet(tileSet);
    if (tileSet)
        PostFor(*tileSet, [id = tileSet->id, resolved = core::string(resolved, kMemVirtualTexturing),
                           slot = tileSet->slot, table = tileSet->table](TileStreamer& streamer)
                { streamer.PostLoadTileSetRT(id, resolved, slot, table); });
    return tileSet;
}

// With kernels the table is a render texture, otherwise it is a bare texture ID that the render
// thread's side fills. One of the two stays unset, and GetShaderParametersHandle chooses by that.
bool VirtualTexturingManager::CreateTranslationTable(TileSetRecord& tileSet)
{
    const core::string name = tileSet.pool ? tileSet.name : GetShortName(tileSet.name);
    if (m_Streamer->HasKernels())
    {
        const RenderTexture* const texture = CreateTileRenderTexture(
            tileSet.info.GetTableTexture(), core::Format("VT-TransTab-%s", name.c_str()).c_str());
        if (texture)
            tileSet.table.renderTexture = DescribePreparedTexture(*texture);
        return texture != nullptr;
    }
    tileSet.table.texture = CreateTextureID();
    GetGfxDevice()->SetTextureName(tileSet.table.texture,
                                   core::Format("VT-TransTab-SoftwareUpdate-%s", name.c_str()).c_str());
    return tileSet.table.texture != kNoTextureID;
}

/// Creates the textures in which the GPU makes tiles, one for each layer.
bool VirtualTexturingManager::CreateCopyCaches(TileSetRecord& tileSet, TileStreamer::ProceduralTileSet& description)
{
    for (uint32_t layer = 0; layer < description.params.layerCount; ++layer)
    {
        const RenderTexture* const texture =
            CreateTileRenderTexture(tileSet.info.GetCopyCache(layer), "VT-GpuCopyCache");
        if (!texture)
        {
            LogError("Failed to create procedural copy cache for layer %d. (Error: %s)", int(layer),
                     TileKit::GetResultText(TileKit::kGpuError));
            return false;
        }
        description.copyCaches[layer] = DescribePreparedTexture(*texture);
        // The ID is stored in the record straight away. If a later layer fails, the caller's
        // DestroyTileSet also finds the textures made so far.
        tileSet.copyCaches[layer] = texture->GetInstanceID();
    }
    return true;
}

TextureStackHandle VirtualTexturingManager::CreateProceduralStack(const ProceduralStackParams& params)
{
    // More than fits into the kit's tables is no stack.
    constexpr int32_t kMostSlots = 16384, kMostTexels = 1 << 24, kMostTileTexels = 1 << 12;
    const auto isWithin = [](int32_t value, int32_t first, int32_t last) { return value >= first && value <= last; };
    // The result starts as a failure, so a missing streamer or a number out of range ends in the
    // same error branch as a refusal by SetProcedural.
    TileKit::Result result = TileKit::kInvalid;
    auto* tileSet = NewWithLabel<TileSetRecord>(kMemVirtualTexturing);
    TileStreamer::ProceduralTileSet description;
    // These checks come before the casts to unsigned types below, where a negative number would
    // turn into a huge one. The layer count must also be checked before the loop fills the array
    // of fixed size.
    if (m_Streamer && isWithin(params.width, 1, kMostTexels) && isWithin(params.height, 1, kMostTexels) &&
        isWithin(params.requestSlots, 1, kMostSlots) && isWithin(params.tileSize, 1, kMostTileTexels) &&
        isWithin(params.borderSize, 0, kMostTileTexels) &&
        isWithin(int32_t(params.layers.size()), 1, TileKit::kMaxLayers))
    {
        if (params.isMadeOnGpu && params.filterMode != 1)
            LogMessage("Filtering mode of Texture Stack with GPU generation will be set to bilinear filtering as it is "
                       "the only supported filtering mode for GPUTextureStacks.");
        // The record owns this reference to the pool. It is released in the failure branches or
        // handed on by DestroyTileSet.
        tileSet->pool = NewWithLabel<ProceduralRequestPool>(kMemVirtualTexturing, uint32_t(params.requestSlots),
                                                            params.isMadeOnGpu);
        description.hasOwnCpuCache = params.hasOwnCpuCache;
        // The tile size given to the kit includes the border on both sides: 128 texels with a
        // border of 8 make 128 + 2 * 8 = 144. A stack made on the GPU is never trilinear, whatever
        // the caller asked for.
        description.params = {.width = uint32_t(params.width),
                              .height = uint32_t(params.height),
                              .tileSize = uint32_t(params.tileSize + 2 * params.borderSize),
                              .borderSize = uint32_t(params.borderSize),
                              .layerCount = uint32_t(params.layers.size()),
                              .layers = {},
                              .requestSlots = uint32_t(params.requestSlots),
                              .isMadeOnGpu = params.isMadeOnGpu,
                              .isTrilinear = !params.isMadeOnGpu && params.filterMode == 2,
                              .callbacks = tileSet->pool};
        for (size_t i = 0; i < params.layers.size(); ++i)
            description.params.layers[i] = {GetTileFormat(params.layers[i]), GetTileDataType(params.layers[i])};
        result = tileSet->info.SetProcedural(description.params);
    }
    if (result != TileKit::kOk)
    {
        LogError("Failed to create tile set. (Error: %s)", TileKit::GetResultText(result));
        if (tileSet->pool)
            tileSet->pool->Release();
        DeleteWithLabel(tileSet, kMemVirtualTexturing);
        return 0;
    }

    // The number makes the name unique, which matters because sets are stored by name and found by
    // it. It is raised without a lock, so stacks have to be created on one thread.
    static int s_Count = 0;
    tileSet->name = core::Format("Procedural_%i", s_Count++);
    tileSet->kind = params.hasOwnCpuCache ? kTileCacheOwn : kTileCacheProcedural;
    tileSet = AddTileSet(tileSet);
    if (!tileSet)
        return 0;
    // The copy caches must exist before the command is posted, since the description that it
    // copies contains them.
    if (params.isMadeOnGpu && !CreateCopyCaches(*tileSet, description))
    {
        DestroyTileSet(*tileSet);
        return 0;
    }
    PostFor(*tileSet, [id = tileSet->id, name = core::string(tileSet->name, kMemVirtualTexturing), slot = tileSet->slot,
                       table = tileSet->table, description](TileStreamer& streamer)
            { streamer.LoadProceduralTileSetRT(id, name, slot, table, description); });
    // The handle takes over the reference that AddTileSet set to 1. openStacks isn't raised here,
    // and ReleaseTextureStackHandle leaves it alone for sets with a pool.
    return AddHandle(tileSet->info.GetStacks()[0], *tileSet);
}

// --- Closing ---

void VirtualTexturingManager::ReleaseTileSet(TileSetRecord& tileSet)
{
    if (--tileSet.references == 0)
        DestroyTileSet(tileSet);
}

// Ends the set whatever its reference count says, so it also serves sets that failed halfway. The
// reference to the record is dead afterwards.
void VirtualTexturingManager::DestroyTileSet(TileSetRecord& tileSet)
{
    // With a stamp of 12 this waits while m_RenderFrame is 11 and goes straight on once it is 12.
    if (g_GfxThreadingMode >= kGfxThreadingModeThreaded && CanStreamTiles() && m_RenderFrame < tileSet.stamp)
    {
        WaitForRenderThread();
        LogMessage(
            "Waited on RT fence before destroying. (Could indicate a performance problem if logged every frame).");
    }
    if (tileSet.pool)
        tileSet.pool->MarkDeleted();
    // After ordinary releases openStacks is 0 here. It matters when a set is destroyed while
    // stacks are still open.
    m_PreloadedTextureCount -= int32_t(tileSet.openStacks);
    // The pool's reference goes along with the command, so earlier commands can still use the
    // pool. Where no tiles are streamed, it is given back here.
    if (CanStreamTiles())
        PostRT([id = tileSet.id, table = tileSet.table.texture, pool = tileSet.pool](TileStreamer& streamer)
               { streamer.DestroyTileSetRT(id, table, pool); });
    else
    {
        FreeTextureID(tileSet.table.texture);
        if (tileSet.pool)
            tileSet.pool->Release();
    }
    // Layers that never got a cache have a negative index, for example when the translation table
    // failed before SetupCaches ran.
    for (const int32_t cache : tileSet.gpuCaches)
        if (cache >= 0)
            ReleaseGpuCache(m_GpuCaches[size_t(cache)]);
    DestroyTextures(tileSet); // behind the commands that use them
    // The same bit that AddTileSet cleared is set again, which frees the slot for the next set.
    m_FreeSlots |= 1ULL << (63 - tileSet.slot);
    m_TileSets.erase(tileSet.name);
    DeleteWithLabel(&tileSet, kMemVirtualTexturing);
}

void VirtualTexturingManager::DestroyTextures(const TileSetRecord& tileSet)
{
    DestroyObjectByInstanceID(tileSet.table.renderTexture.instanceID, false);
    for (const int32_t texture : tileSet.copyCaches)
        DestroyObjectByInstanceID(texture, false);
}

// --- Handles ---

TextureStackHandle VirtualTexturingManager::AddHandle(const TileKit::Stack& stack, TileSetRecord& tileSet)
{
    // Entry 0 is never used, as handle 0 means none, and it has to exist already. The lowest free
    // entry is taken: with 1 to 3 open and 2 released, the next handle is 2. A number must
    // therefore not be kept after its release.
    size_t handle = 1;
    while (handle < m_Handles.size() && m_Handles[handle].tileSet)
        ++handle;
    if (handle == m_Handles.size())
        m_Handles.emplace_back();
    m_Handles[handle] = {&stack, &tileSet};
    return handle;
}

// Refuses 0, numbers beyond the table and entries that were released. The pointer leads into the
// array, so it must not be kept across AddHandle, which may move the entries.
VirtualTexturingManager::StackHandleRecord* VirtualTexturingManager::FindHandle(TextureStackHandle handle)
{
    return handle > 0 && handle < m_Handles.size() && m_Handles[handle].tileSet ? &m_Handles[handle] : nullptr;
}

dynamic_array<core::string> VirtualTexturingManager::GetTileSetTextureNames(core::string_ref path) const
{
    dynamic_array<core::string> names;
    // The description is loaded into a local object, so asking for names takes no slot and opens
    // nothing. A file that can't be read gives an empty list.
    TileKit::TileSetInfo info;
    core::string resolved = AppendPathName(GetStreamingAssetsPath(), path);
    ConvertBackslashes(&resolved[0]);
    if (m_Streamer && info.Load(resolved.c_str()) == TileKit::kOk)
        for (const TileKit::Stack& stack : info.GetStacks())
            names.push_back(stack.name);
    return names;
}

TextureStackHandle VirtualTexturingManager::FindTextureStackHandle(core::string_ref path, core::string_ref name)
{
    TileSetRecord* const tileSet = m_Streamer ? OpenTileSet(path) : nullptr;
    if (!tileSet)
        return 0;
    const TileKit::Stack* const stack = tileSet->info.FindStack(name);
    if (!stack)
    {
        // OpenTileSet has added a reference even though the stack is missing. Giving it back
        // closes the set again if this call was what opened it.
        ReleaseTileSet(*tileSet);
        return 0;
    }
    ++m_PreloadedTextureCount;
    ++tileSet->openStacks;
    PostFor(*tileSet, [id = tileSet->id, name = core::string(name, kMemVirtualTexturing), levels = m_PreloadLevelCount](
                          TileStreamer& streamer) { streamer.RegisterMipPreloadRT(id, name, levels); });
    return AddHandle(*stack, *tileSet);
}

void VirtualTexturingManager::ReleaseTextureStackHandle(TextureStackHandle handle)
{
    StackHandleRecord* const record = m_Streamer ? FindHandle(handle) : nullptr;
    if (!record)
        return;
    // The entry is emptied first and the copy used from here on. The stack belongs to the set's
    // description, so its name must be copied into the command before ReleaseTileSet, which may
    // delete both.
    const StackHandleRecord released = std::exchange(*record, {});
    TileSetRecord& tileSet = *released.tileSet;
    if (!tileSet.pool)
    {
        PostRT([id = tileSet.id, name = core::string(released.stack->name, kMemVirtualTexturing)](
                   TileStreamer& streamer) { streamer.RemoveMipPreloadRT(id, name); });
        --tileSet.openStacks;
        --m_PreloadedTextureCount;
    }
    ReleaseTileSet(tileSet);
}

bool VirtualTexturingManager::GetShaderParametersHandle(TextureStackHandle handle, TextureStackBindingParams& params)
{
    const StackHandleRecord* const record = FindHandle(handle);
    if (!record)
        return false;
    const TileSetRecord& tileSet = *record->tileSet;
    // A device that can't take tiles still gets a valid answer, made of plain default textures, so
    // materials draw without tiles.
    if (!CanStreamTiles())
    {
        GetDefaultShaderParameters(int32_t(tileSet.info.GetLayerCount()), params);
        return true;
    }
    float constants[8];
    tileSet.info.GetShaderConstants(*record->stack, constants);
    // The last constant is replaced by the slot: a set in slot 3 has 3 in the last component of
    // the second vector.
    constants[7] = float(tileSet.slot);
    params.atlasParams[0] = {constants[0], constants[1], constants[2], constants[3]};
    params.atlasParams[1] = {constants[4], constants[5], constants[6], constants[7]};
    params.translationTable =
        tileSet.table.renderTexture.instanceID ? tileSet.table.renderTexture.textureID : tileSet.table.texture;
    params.layerCount = int32_t(tileSet.info.GetLayerCount());
    // Entries of layerTextures from layerCount on are left as the caller had them.
    for (int32_t layer = 0; layer < params.layerCount; ++layer)
        params.layerTextures[layer] = m_GpuCaches[size_t(tileSet.gpuCaches[layer])].texture;
    return true;
}

void VirtualTexturingManager::GetDefaultShaderParameters(int32_t layerCount, TextureStackBindingParams& params) const
{
    // The default textures are kept by instance ID, so one that has been destroyed gives
    // kNoTextureID and not a dangling pointer.
    const auto getID = [](int32_t instanceID)
    {
        const auto* const texture = static_cast<const Texture2D*>(Object::IDToPointer(instanceID));
        return texture ? texture->GetTextureID() : kNoTextureID;
    };
    params.translationTable = getID(m_DefaultTextures[2]);
    std::fill(std::begin(params.layerTextures), std::end(params.layerTextures), getID(m_DefaultTextures[0]));
    params.atlasParams[0] = {0, 0, 1, 1};
    params.atlasParams[1] = {255, 1.0F / 255, 1.0F / 255, 0};
    params.layerCount = layerCount;
}

// --- References of materials ---

TextureStackReference* VirtualTexturingManager::CreateTextureStackReference(const BuildTextureStackReference& stack)
{
    // References that were dropped on other threads are released first, so that their handles and
    // slots are free again for this stack.
    ReleasePendingReferences();
    const core::string path = AppendPathName(GetStreamingAssetsPath(), stack.groupName + ".gts");
    const TextureStackHandle handle = FindTextureStackHandle(path, stack.itemName);
    // The device's number is stored with the handle, because the handle means nothing after the
    // device has been replaced.
    return handle ? NewWithLabel<TextureStackReference>(kMemMaterial, handle, m_DeviceCount) : nullptr;
}

void VirtualTexturingManager::DecRefTextureStackHandle(TextureStackReference* stack)
{
    // The last owner may be on any thread, but handles are released on the main thread. Elsewhere
    // the reference just joins the list and waits for the next ReleasePendingReferences.
    if (!stack || --stack->references > 0)
        return;
    {
        const Mutex::AutoLock lock(m_ReleasedMutex);
        m_ReleasedReferences.push_back(stack);
    }
    if (CurrentThread::IsMainThread())
        ReleasePendingReferences();
}

void VirtualTexturingManager::ReleasePendingReferences()
{
    dynamic_array<TextureStackReference*> references(kMemTempAlloc);
    {
        // The list is copied and emptied under the lock and worked off without it, so other
        // threads aren't held up while tile sets close.
        const Mutex::AutoLock lock(m_ReleasedMutex);
        references.assign(m_ReleasedReferences.begin(), m_ReleasedReferences.end());
        m_ReleasedReferences.clear();
    }
    for (TextureStackReference* const reference : references)
    {
        // Handles start anew with a new device, so an old number could now belong to another
        // stack. Such a reference is deleted without releasing its handle.
        if (reference->device == m_DeviceCount)
            ReleaseTextureStackHandle(reference->handle);
        DeleteWithLabel(reference, kMemMaterial);
    }
}

bool VirtualTexturingManager::GetShaderParametersOfReference(const TextureStackReference* stack,
                                                             TextureStackBindingParams& params)
{
    return stack && stack->device == m_DeviceCount && GetShaderParametersHandle(stack->handle, params);
}

// --- What scripts ask ---

int32_t VirtualTexturingManager::PopRequests(TextureStackHandle handle, RequestHandlePayload* requests,
                                             int32_t maxCount, ScriptingExceptionPtr* exception)
{
    const StackHandleRecord* const record = FindHandle(handle);
    // Baked stacks have no pool and end in the same exception as a closed handle.
    if (record && record->tileSet->pool)
        return record->tileSet->pool->PopRequests(requests, maxCount, exception);
    *exception = CreateInvalidOperationException("The provided handle is invalid");
    return 0;
}

void VirtualTexturingManager::UpdateRegion(TextureStackHandle handle, const Rectf& region, int32_t firstLevel,
                                           int32_t levelCount, TileStreamer::RegionOperation operation,
                                           ScriptingExceptionPtr* exception)
{
    constexpr float kSmallest = 0.00001F;
    const StackHandleRecord* const record = FindHandle(handle);
    if (!record)
    {
        *exception = CreateInvalidOperationException("The provided handle is invalid");
        return;
    }
    // Written as a negated comparison so that NaN is refused too.
    if (!(region.width > kSmallest && region.height > kSmallest))
    {
        *exception = CreateArgumentException("The provided rectangle is invalid");
        return;
    }
    TileSetRecord& tileSet = *record->tileSet;
    const auto mipCount = int32_t(tileSet.info.GetTable().levelCount);
    // The range is cut off at the last level: of 8 levels, a first level of 5 and a count of 10
    // give 7 as the last, so 3 levels are sent. Comparing with the levels that remain avoids
    // adding a huge count to firstLevel, which could overflow.
    const int32_t last = levelCount < mipCount - firstLevel ? firstLevel + levelCount - 1 : mipCount - 1;
    if (firstLevel < 0 || firstLevel >= mipCount || levelCount < 1 || last < firstLevel)
    {
        *exception = CreateArgumentException("The provided mipmap range is invalid (max mip: %i)", mipCount);
        return;
    }
    if (operation == TileStreamer::kRegionInvalidate && tileSet.pool)
    {
        // The count is raised here at once, and its counterpart runs when the render thread gets
        // there. The captured pool is still alive then, because its reference is given back by a
        // command posted later.
        tileSet.pool->CountInvalidation();
        if (CanStreamTiles())
            PostRT([pool = tileSet.pool](TileStreamer&) { pool->RetireInvalidation(); });
    }
    // The request holds the set's ID and a copy of the stack's name, so it doesn't depend on the
    // record, which may be gone when it runs.
    PostFor(tileSet, [request = TileStreamer::RegionRequest{tileSet.id,
                                                            core::string(record->stack->name, kMemVirtualTexturing),
                                                            {region.x, region.y, region.width, region.height},
                                                            uint32_t(firstLevel),
                                                            uint32_t(last - firstLevel + 1),
                                                            operation}](TileStreamer& streamer)
            { streamer.RequestRegionRT(request); });
}

void VirtualTexturingManager::GetTextureStackSize(TextureStackHandle handle, int32_t& width, int32_t& height,
                                                  ScriptingExceptionPtr* exception)
{
    const StackHandleRecord* const record = FindHandle(handle);
    if (!record)
    {
        *exception = CreateArgumentException("The provided handle is invalid.");
        return;
    }
    // These are the stack's own measures, not those of the whole set. With an invalid handle both
    // outputs keep what they had.
    width = int32_t(record->stack->width);
    height = int32_t(record->stack->height);
}
