/*
 * Decides how large the caches for tiles are, shares GPU caches among tile sets and reports what
 * they take. The main thread keeps a record of each GPU cache with its size, texture and number of
 * users, and posts copies of it to the streamer, which does the work on the render thread. Tile
 * sets refer to records by index, so a record whose cache is gone stays in the array with no
 * texture until another cache takes its place. Readers of CPU cache data wait for the render
 * thread first.
 */
#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"
#include "Modules/VirtualTexturing/RenderThreadWork.h"
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

// How much memory tiles take, and where it went.

constexpr uint64_t kMegabyte = 1024 * 1024;

// An entry for the format itself wins and ends the search; an entry with kFormatNone gives the
// default, and a size of 0 counts as not set. With 64 for kFormatNone and 16 for one format, that
// format gets 16 MB and others 64. Without entries it is 32 MB.
uint64_t FindGPUCacheSize(const dynamic_array<GPUCacheSetting>& settings, GraphicsFormat format)
{
    constexpr uint32_t kUsualSize = 32;
    uint32_t size = 0, defaultSize = 0;
    for (const GPUCacheSetting& setting : settings)
        if (setting.format == kFormatNone)
            defaultSize = setting.size;
        else if (setting.format == format)
        {
            size = setting.size;
            break;
        }
    // kMegabyte has 64 bits, so the product doesn't wrap at 4096 MB.
    return (size ? size : defaultSize ? defaultSize : kUsualSize) * kMegabyte;
}

// Settings have two places, and whatever isn't kTileCacheProcedural falls into the first.
static size_t GetSettingsIndex(TileCacheKind kind)
{
    return kind == kTileCacheProcedural ? 1 : 0;
}

static void NameCache(TextureID texture, const TileKit::GpuCacheParams& params)
{
    GetGfxDevice()->SetTextureName(texture, core::Format("VT-Cache-%iMiB-%s-%s", int(params.size / kMegabyte),
                                                         TileKit::GetFormatName(params.format),
                                                         TileKit::GetDataTypeName(params.format.dataType))
                                                .c_str());
}

/// Each layer gets a cache that it shares with all that fit.
void VirtualTexturingManager::SetupCaches(TileSetRecord& tileSet)
{
    // A tile set with a CPU cache of its own still shares GPU caches with the streamed ones.
    const TileCacheKind kind = tileSet.kind == kTileCacheProcedural ? kTileCacheProcedural : kTileCacheStreamed;
    for (uint32_t layer = 0; layer < tileSet.info.GetLayerCount(); ++layer)
    {
        GpuCacheRecord* record = std::find_if(m_GpuCaches.begin(), m_GpuCaches.end(),
                                              [&](const GpuCacheRecord& candidate) {
                                                  // The texture is checked first because a freed
                                                  // record keeps its old parameters and could
                                                  // otherwise seem to fit.
                                                  return candidate.texture && candidate.kind == kind &&
                                                         candidate.params.IsCompatible(tileSet.info, layer);
                                              });
        if (record == m_GpuCaches.end())
        {
            // Freed records are used again before the array grows. Growing may move the records,
            // which is why tile sets store an index and not a pointer.
            record = std::find_if(m_GpuCaches.begin(), m_GpuCaches.end(),
                                  [](const GpuCacheRecord& candidate) { return !candidate.texture; });
            if (record == m_GpuCaches.end())
                record = &m_GpuCaches.emplace_back();
            const GraphicsFormat format = GetGraphicsFormat(tileSet.info.GetLayer(layer).GetPixelFormat());
            FillGpuCacheParams(tileSet.info, layer,
                               FindGPUCacheSize(m_GpuCacheSettings[GetSettingsIndex(kind)], format), record->params);
            record->kind = kind;
            record->texture = CreateTextureID();
            // The command runs later and gets a copy, since the record may have moved or changed
            // by then. The texture's ID exists at once, so shader parameters can name it before
            // the cache is made.
            PostRT([copy = *record](TileStreamer& streamer)
                   { streamer.CreateGpuCacheRT(copy.params, copy.kind, copy.texture); });
            NameCache(record->texture, record->params);
        }
        // References are counted by layer. A tile set with two layers in the same cache adds two,
        // and DestroyTileSet gives back one for each index stored here.
        ++record->references;
        tileSet.gpuCaches[layer] = int32_t(record - m_GpuCaches.data());
    }
}

void VirtualTexturingManager::ReleaseGpuCache(GpuCacheRecord& cache)
{
    if (--cache.references > 0)
        return;
    // Clearing the texture is what marks the record as free for SetupCaches. The old ID travels
    // with the command, so the cache goes after the work posted before it.
    const TextureID texture = std::exchange(cache.texture, kNoTextureID);
    if (CanStreamTiles())
        PostRT([=](TileStreamer& streamer) { streamer.DestroyGpuCacheRT(texture); });
    else
        FreeTextureID(texture);
}

// Tile sets with kTileCacheOwn don't count, so they don't block changes to the shared procedural
// settings.
bool VirtualTexturingManager::HasProceduralTileSets() const
{
    return std::any_of(m_TileSets.begin(), m_TileSets.end(),
                       [](const auto& entry) { return entry.second->kind == kTileCacheProcedural; });
}

void VirtualTexturingManager::SetCPUCacheSize(TileCacheKind kind, uint32_t megabytes, ScriptingExceptionPtr* exception)
{
    if (kind == kTileCacheProcedural && HasProceduralTileSets())
    {
        *exception = CreateInvalidOperationException(
            "Procedural CPU cache settings cannot be set while there are live Procedural TileSets.");
        return;
    }
    m_CpuCacheSizes[GetSettingsIndex(kind)] = megabytes;
    PostRT([=](TileStreamer& streamer) { streamer.SetCpuCacheSizeRT(kind, megabytes); });
}

void VirtualTexturingManager::SetGPUCacheSettings(TileCacheKind kind, std::span<const GPUCacheSetting> settings,
                                                  ScriptingExceptionPtr* exception)
{
    if (kind == kTileCacheProcedural && HasProceduralTileSets())
    {
        *exception = CreateInvalidOperationException(
            "Procedural GPU cache settings cannot be set while there are live Procedural TileSets.");
        return;
    }
    m_GpuCacheSettings[GetSettingsIndex(kind)].assign(settings.data(), settings.data() + settings.size());
    for (GpuCacheRecord& record : m_GpuCaches)
    {
        // Each record is looked up under its own kind, not the one just set. Records of the other
        // kind find the size they already have and are skipped.
        const uint64_t size = FindGPUCacheSize(m_GpuCacheSettings[GetSettingsIndex(record.kind)],
                                               GetGraphicsFormat(record.params.format));
        if (!record.texture || record.params.size == size)
            continue;
        // The cache keeps its texture ID when it is resized, so parameters that were handed out
        // still name the right texture. The name shown in tools contains the size and has to be
        // set again.
        record.params.size = size;
        PostRT([copy = record](TileStreamer& streamer)
               { streamer.ResizeGpuCacheRT(copy.params, copy.kind, copy.texture); });
        NameCache(record.texture, record.params);
    }
}

// Without a streamer the list is empty. It lives in temporary memory, so callers should use it up
// at once.
dynamic_array<TileStreamer::CpuCacheInfo> VirtualTexturingManager::GetCpuCaches() const
{
    dynamic_array<TileStreamer::CpuCacheInfo> caches(kMemTempAlloc);
    if (m_Streamer)
    {
        // Commands on the render thread can change the caches, so they must be done before the
        // list is read. This makes each call stall the caller.
        WaitForRenderThread();
        m_Streamer->GetCpuCaches(caches);
    }
    return caches;
}

uint32_t VirtualTexturingManager::GetCPUCacheMemory() const
{
    uint64_t size = 0;
    for (const TileStreamer::CpuCacheInfo& cache : GetCpuCaches())
        size += cache.size;
    return uint32_t(size);
}

uint32_t VirtualTexturingManager::GetGPUCacheMemory() const
{
    uint64_t size = 0;
    // A freed record still has the size of its old cache, so its texture decides whether it
    // counts.
    for (const GpuCacheRecord& record : m_GpuCaches)
        size += record.texture ? record.params.size : 0;
    return uint32_t(size);
}

// --- For those who look for faults ---

void VirtualTexturingManager::GrabHandleInfo(int32_t index, Material* material, HandleInfo& info)
{
    static FastPropertyName s_AtlasParams("vt_atlasparams");
    static FastPropertyName s_TranslationTable("vt_transtab");
    // Callers count from 0 and handles from 1, so index 0 asks for handle 1. A negative index
    // never reaches FindHandle.
    info.handle = int64_t(index) + 1;
    const StackHandleRecord* const record = index < 0 ? nullptr : FindHandle(uint64_t(info.handle));
    TextureStackBindingParams params;
    if (!record || !GetShaderParametersHandle(uint64_t(info.handle), params))
    {
        // A closed handle leaves recognisable text and a layer count of 1, and the material stays
        // untouched.
        info.tileSet = "<none>";
        info.stack = "<closed>";
        info.layerCount = 1;
        return;
    }
    info.tileSet = record->tileSet->name;
    info.stack = record->stack->name;
    info.layerCount = params.layerCount;
    if (!material)
        return;
    material->GetProperties(); // builds the sheet if there is none
    ShaderPropertySheet& sheet = *material->GetWritableSharedData().properties;
    sheet.SetArray(s_AtlasParams, kShaderPropVector, params.atlasParams, 2);
    sheet.SetTextureBinding(s_TranslationTable, params.translationTable, kTexDim2D);
    // The names follow the layers, so a stack with two layers sets vt_c0 and vt_c1.
    for (int32_t layer = 0; layer < params.layerCount; ++layer)
        sheet.SetTextureBinding(FastPropertyName(core::Format("vt_c%i", layer).c_str()), params.layerTextures[layer],
                                kTexDim2DArray);
}

core::string VirtualTexturingManager::GetInfoDump() const
{
    const int handleCount = GetNumHandles();
    // A pool marks a stack that scripts made, also when its tile set has a CPU cache of its own.
    const auto proceduralCount =
        int(std::count_if(m_Handles.begin(), m_Handles.end(),
                          [](const StackHandleRecord& record) { return record.tileSet && record.tileSet->pool; }));
    core::string text = core::Format("%i tilesets.\n%i Granite stack handles.\n%i procedural stacks (user created).\n"
                                     "%i stacks in total.\n\n",
                                     int(m_TileSets.size()), handleCount, proceduralCount, handleCount);
    uint64_t size = 0;
    const dynamic_array<TileStreamer::CpuCacheInfo> cpuCaches = GetCpuCaches();
    for (const TileStreamer::CpuCacheInfo& cache : cpuCaches)
    {
        text += core::Format("%i KB of CPU Cache with page size %i KB.\n", int(cache.size >> 10),
                             int(cache.pageSize >> 10));
        // Bytes are added up and rounded down once at the end. Two caches of 1536 KB thus show as
        // 3 MB; rounding each first would give 2.
        size += cache.size;
    }
    text += core::Format("%i CPU caches.\n%i MB of CPU Caches.\n\n", int(cpuCaches.size()), int(size >> 20));
    int count = 0;
    size = 0;
    for (const GpuCacheRecord& record : m_GpuCaches)
        if (record.texture)
        {
            text += core::Format("%i MB of GPU cache with format %s.\n", int(record.params.size / kMegabyte),
                                 GetFormatString(GetGraphicsFormat(record.params.format)).c_str());
            size += record.params.size;
            ++count;
        }
    return text + core::Format("%i GPU caches.\n%i MB of GPU Caches.\n", count, int(size >> 20));
}
