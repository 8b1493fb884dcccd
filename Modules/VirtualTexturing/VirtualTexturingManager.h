#pragma once

#include "Modules/VirtualTexturing/GPUCacheSetting.h"
#include "Modules/VirtualTexturing/Procedural/ProceduralRequestPool.h"
#include "Modules/VirtualTexturing/RenderThreadWork.h"
#include "Modules/VirtualTexturing/TileStreamer.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Shaders/Materials/ShaderTextureStacks.h"

#include <atomic>

class Material;
class VirtualTextureResolver;

/// Scripts and materials know a texture stack by this. 0 is none.
using TextureStackHandle = uint64_t;

struct TextureStackReference
{
    TextureStackReference(TextureStackHandle stack, uint32_t deviceCount) : handle(stack), device(deviceCount) {}

    TextureStackHandle handle;
    uint32_t device; ///< handles end with it
    std::atomic<uint32_t> references{1};
};

/// The settings of a stack whose tiles scripts make themselves.
struct ProceduralStackParams
{
    int32_t width = 0;
    int32_t height = 0;
    int32_t requestSlots = 0;
    int32_t tileSize = 0; ///< without borders
    dynamic_array<GraphicsFormat> layers{kMemTempAlloc};
    int32_t filterMode = 1; ///< 1: bilinear, 2: trilinear
    int32_t borderSize = 0;
    bool isMadeOnGpu = false;
    bool hasOwnCpuCache = false;
};

/// Textures that are in memory only tile by tile. Their tile sets lie in files, or are made by scripts. This is the
/// main thread's half: it knows what is open, and sends the TileStreamer on the render thread what is to be done:
///
///     const TextureStackHandle handle = manager.FindTextureStackHandle("Ground.gts", "rock");
///     TextureStackBindingParams params;
///     if (manager.GetShaderParametersHandle(handle, params)) ...
///     manager.ReleaseTextureStackHandle(handle);
///
/// Tiles need a device that can take them. Without one, tile sets open all the same, but show nothing; without graphics
/// none opens.
class VirtualTexturingManager final : public VirtualTexturingModuleInterface
{
public:
    VirtualTexturingManager() = default;
    VirtualTexturingManager(const VirtualTexturingManager&) = delete;
    ~VirtualTexturingManager();

    void Initialize() override;
    bool IsInitialized() const override { return m_IsInitialized; }
    /// Called by scripts, once a frame.
    void Update();

    // --- Stacks ---

    dynamic_array<core::string> GetTileSetTextureNames(core::string_ref path) const;
    /// Returns 0 when there is no such file or stack. A relative path lies under "StreamingAssets".
    TextureStackHandle FindTextureStackHandle(core::string_ref path, core::string_ref stack);
    /// Returns 0 when it can't be made, which is logged.
    TextureStackHandle CreateProceduralStack(const ProceduralStackParams& params);
    void ReleaseTextureStackHandle(TextureStackHandle handle);
    bool GetShaderParametersHandle(TextureStackHandle handle, TextureStackBindingParams& params);
    /// Gives the parameters for when there is no stack: a plain colour.
    void GetDefaultShaderParameters(int32_t layerCount, TextureStackBindingParams& params) const;

    TextureStackReference* CreateTextureStackReference(const BuildTextureStackReference& stack) override;
    void IncRefTextureStackHandle(TextureStackReference& stack) override { ++stack.references; }
    void DecRefTextureStackHandle(TextureStackReference* stack) override;
    bool GetShaderParametersOfReference(const TextureStackReference* stack, TextureStackBindingParams& params) override;

    // What scripts ask of stacks. Errors go into the exception, and change nothing.

    int32_t PopRequests(TextureStackHandle handle, RequestHandlePayload* requests, int32_t maxCount,
                        ScriptingExceptionPtr* exception);
    void UpdateRegion(TextureStackHandle handle, const Rectf& region, int32_t firstLevel, int32_t levelCount,
                      TileStreamer::RegionOperation operation, ScriptingExceptionPtr* exception);
    void GetTextureStackSize(TextureStackHandle handle, int32_t& width, int32_t& height,
                             ScriptingExceptionPtr* exception);

    void ExecuteCompletionList(TextureStackCompletions& tiles) override;

    // --- Feedback ---

    void AddResolver(VirtualTextureResolver& resolver);
    void RemoveResolver(const VirtualTextureResolver& resolver);
    VirtualTextureResolver* FindResolver(uint32_t id) const;
    uint32_t FindResolverID(const void* resolver) const override;
    void ProcessFeedback(uint32_t resolver, RenderTexture& texture, int32_t slice, int32_t mip,
                         const RectInt& part) override;
    void ProcessFeedback(const uint32_t* texels, uint32_t width, uint32_t height);

    // --- Caches. Streamed and procedural stacks have their own. ---

    uint32_t GetCPUCacheSize(TileCacheKind kind) const { return m_CpuCacheSizes[kind - 1]; } ///< in MiB
    const dynamic_array<GPUCacheSetting>& GetGPUCacheSettings(TileCacheKind kind) const
    {
        return m_GpuCacheSettings[kind - 1];
    }
    // The procedural ones can't change while there are such stacks.
    void SetCPUCacheSize(TileCacheKind kind, uint32_t megabytes, ScriptingExceptionPtr* exception);
    void SetGPUCacheSettings(TileCacheKind kind, std::span<const GPUCacheSetting> settings,
                             ScriptingExceptionPtr* exception);
    // In bytes
    uint32_t GetCPUCacheMemory() const;
    uint32_t GetGPUCacheMemory() const;

    // --- Preloading, debugging ---

    void EnableMipPreloading(uint32_t texturesPerFrame, uint32_t levelCount);
    int32_t GetPreloadedTextureCount() const { return m_PreloadedTextureCount; }

    void SetDebugFlag(const uint8_t (&id)[16], bool value);
    bool GetDebugTiles() const { return m_ShowsTiles; }
    void SetDebugTiles(bool showsTiles);
    bool IsResolving() const { return m_IsResolving; }
    void SetResolving(bool isResolving) { m_IsResolving = isResolving; }
    bool GetFlushesEveryTick() const { return m_FlushesEveryTick; }
    void SetFlushesEveryTick(bool flushes) { m_FlushesEveryTick = flushes; }

    int32_t GetNumHandles() const { return std::max(int32_t(m_Handles.size()) - 1, 0); }
    struct HandleInfo
    {
        int64_t handle = 0;
        core::string tileSet;
        core::string stack;
        int32_t layerCount = 0;
    };
    /// Handles count from 1. Binds the stack to the material, if there is one.
    void GrabHandleInfo(int32_t index, Material* material, HandleInfo& info);
    core::string GetInfoDump() const;

private:
    /// A tile set that is open.
    struct TileSetRecord
    {
        TileKit::TileSetInfo info;
        core::string name;
        uint32_t id = 0;
        uint32_t slot = 0; ///< by which feedback names it
        uint32_t references = 0;
        uint32_t openStacks = 0; ///< that are preloaded
        TileCacheKind kind = kTileCacheStreamed;
        TranslationTable table;
        int32_t copyCaches[TileKit::kMaxLayers] = {}; ///< render textures
        int32_t gpuCaches[TileKit::kMaxLayers] = {-1, -1, -1, -1};
        ProceduralRequestPool* pool = nullptr;
        uint64_t stamp = 0; ///< the frame of the last work that the render thread got for it
    };
    struct GpuCacheRecord
    {
        TileKit::GpuCacheParams params;
        TileCacheKind kind = kTileCacheStreamed;
        TextureID texture = kNoTextureID; ///< none: the record is free
        uint32_t references = 0;
    };
    struct StackHandleRecord
    {
        const TileKit::Stack* stack = nullptr;
        TileSetRecord* tileSet = nullptr; ///< null: free
    };

    // Device
    static void OnGraphicsInitialized();
    static void OnGraphicsShutdown();
    void StartGraphics();
    void SendSettings();
    void ReleaseGraphics();
    void CreateDefaultTextures();
    void StampFrame();
    /// Has the streamer do something.
    template <class Function>
    void PostRT(Function function)
    {
        if (m_Streamer && CanStreamTiles())
            RunOnRenderThread([streamer = m_Streamer, function = std::move(function)] { function(*streamer); });
    }
    /// The tile set knows then that the render thread has work for it.
    template <class Function>
    void PostFor(TileSetRecord& tileSet, Function function)
    {
        PostRT(std::move(function));
        StampFrame();
        tileSet.stamp = m_Frame;
    }

    // Tile sets
    TileSetRecord* OpenTileSet(core::string_ref path);
    TileSetRecord* AddTileSet(TileSetRecord* tileSet);
    bool CreateTranslationTable(TileSetRecord& tileSet);
    static bool CreateCopyCaches(TileSetRecord& tileSet, TileStreamer::ProceduralTileSet& description);
    void SetupCaches(TileSetRecord& tileSet);
    void ReleaseTileSet(TileSetRecord& tileSet);
    void DestroyTileSet(TileSetRecord& tileSet);
    static void DestroyTextures(const TileSetRecord& tileSet);
    TextureStackHandle AddHandle(const TileKit::Stack& stack, TileSetRecord& tileSet);
    StackHandleRecord* FindHandle(TextureStackHandle handle);
    void ReleasePendingReferences();
    void ReleaseGpuCache(GpuCacheRecord& cache);
    bool HasProceduralTileSets() const;
    dynamic_array<TileStreamer::CpuCacheInfo> GetCpuCaches() const;

    bool m_IsInitialized = false;
    TileStreamer* m_Streamer = nullptr; ///< the render thread's; null without graphics

    core::hash_map<core::string, TileSetRecord*> m_TileSets{kMemVirtualTexturing};
    dynamic_array<StackHandleRecord> m_Handles{kMemVirtualTexturing}; ///< the first one is none
    uint32_t m_NextTileSet = 1;
    uint64_t m_FreeSlots = ~0ULL;
    uint32_t m_DeviceCount = 0; ///< so many times were there graphics
    uint64_t m_Frame = 0;
    std::atomic<uint64_t> m_RenderFrame{0};

    Mutex m_ReleasedMutex;                                                            ///< guards the next one
    dynamic_array<TextureStackReference*> m_ReleasedReferences{kMemVirtualTexturing}; ///< by other threads

    dynamic_array<GpuCacheRecord> m_GpuCaches{kMemVirtualTexturing};
    uint32_t m_CpuCacheSizes[2] = {256, 256};
    dynamic_array<GPUCacheSetting> m_GpuCacheSettings[2];

    core::hash_map<uint32_t, VirtualTextureResolver*> m_Resolvers{kMemVirtualTexturing};
    GfxBuffer* m_TilesetConstants = nullptr;
    int32_t m_DefaultTextures[3] = {}; ///< colour, normal, translation table: instance IDs

    uint32_t m_PreloadedPerFrame = 0; ///< textures
    uint32_t m_PreloadLevelCount = 1;
    int32_t m_PreloadedTextureCount = 0;
    bool m_ShowsTiles = false;
    bool m_IsResolving = true;
    bool m_FlushesEveryTick = false;
};

/// Returns null without the module.
VirtualTexturingManager* GetVirtualTexturingManager();
void CreateVirtualTexturingManager();
void DestroyVirtualTexturingManager();
