/*
 * Ties the tile library and its streamer to the life of the graphics device and passes work from
 * the main thread to the render thread. Initialize starts the library and registers callbacks;
 * these create the streamer when a device is ready and tear it down when the device's resources go
 * away. Settings are kept in the manager, so that a new streamer can be given them again. Update
 * runs once per tick, posts the streamer's work and then stamps the frame, and feedback from
 * resolvers is copied before it is posted.
 */
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"

#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Modules/VirtualTexturing/RenderThreadWork.h"
#include "Modules/VirtualTexturing/VirtualTextureResolver.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <cstring>

// The manager's life, its frames, and the way to the render thread.

static VirtualTexturingManager* s_Manager;
static FastPropertyName s_TilesetBuffer("_VTTilesetBuffer");

VirtualTexturingManager* GetVirtualTexturingManager()
{
    return s_Manager;
}

// A second call keeps the existing manager and only sets the module interface again.
void CreateVirtualTexturingManager()
{
    if (!s_Manager)
        s_Manager = NewWithLabel<VirtualTexturingManager>(kMemVirtualTexturing);
    SetVirtualTexturingModuleInterface(s_Manager);
}

void DestroyVirtualTexturingManager()
{
    SetVirtualTexturingModuleInterface(nullptr);
    // The global pointer is cleared before the destructor runs. Resolvers that are destroyed later
    // therefore find no manager and skip their removal from its table.
    DeleteWithLabel(std::exchange(s_Manager, nullptr), kMemVirtualTexturing);
}

VirtualTexturingManager::~VirtualTexturingManager()
{
    // The streamer and tile sets have to go while the library is still running, so this comes
    // before TileKit::Shutdown.
    ReleaseGraphics();
    // If the library never started, no callbacks were registered and there is nothing to shut
    // down.
    if (!m_IsInitialized)
        return;
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    if (!IsNographics())
    {
        callbacks.gfxDeviceReady.Unregister(&OnGraphicsInitialized);
        callbacks.sceneObjectsDestroyed.Unregister(&OnGraphicsShutdown);
        callbacks.gfxResourcesRecreated.Unregister(&OnGraphicsInitialized);
        callbacks.gfxResourcesReleased.Unregister(&OnGraphicsShutdown);
    }
    TileKit::Shutdown();
}

void VirtualTexturingManager::Initialize()
{
    if (m_IsInitialized)
        return;
    const TileKit::Result result = TileKit::Initialize(GetVTKitAllocator(), GetVTKitLogger());
    if (result != TileKit::kOk)
    {
        LogError("Error failed to initialize granite: %s", TileKit::GetResultText(result));
        // The flag stays false, so a later call tries again and the destructor skips the shutdown.
        return;
    }
    if (!IsNographics())
    {
        GlobalCallbacks& callbacks = GlobalCallbacks::Get();
        // The first device and resources that are made anew lead to the same start, and both ways
        // of losing them lead to the same release. The destructor must unregister the same four.
        callbacks.gfxDeviceReady.Register(&OnGraphicsInitialized);
        callbacks.sceneObjectsDestroyed.Register(&OnGraphicsShutdown);
        callbacks.gfxResourcesRecreated.Register(&OnGraphicsInitialized);
        callbacks.gfxResourcesReleased.Register(&OnGraphicsShutdown);
    }
    m_IsInitialized = true;
}

// --- The graphics device ---

bool CanStreamTiles()
{
    // The answer also decides where work runs: other functions go to the render thread only when
    // this is true. It must therefore not change between creating a streamer and deleting it.
    const GraphicsCaps& caps = GetGraphicsCaps();
    return !IsNographics() && caps.HasShaderCapabilities(kShaderCaps2DArray | kShaderCapsCompute) &&
           caps.m_HasAsyncGPUReadback && caps.m_HasUploadSurface && caps.m_HasUninitializedTextureCreation;
}

static void TellWhatIsMissing()
{
    const GfxDeviceType renderer = GetGfxDeviceRendererType();
    // These runs are expected to lack features, so the log isn't filled with errors about them.
    if (IsBatchmode() || IsAutomated() || renderer == kGfxDeviceNull || renderer == kGfxDeviceOpenGLCore)
        return;
    const GraphicsCaps& caps = GetGraphicsCaps();
    const struct
    {
        bool isThere;
        const char* message;
    } needs[] = {
        {caps.HasShaderCapabilities(kShaderCaps2DArray), "VirtualTexturing requires Texture2DArray support"},
        {caps.HasShaderCapabilities(kShaderCapsCompute), "VirtualTexturing requires compute shaders"},
        {caps.m_HasAsyncGPUReadback, "VirtualTexturing requires Async Readback"},
        {caps.m_HasUploadSurface, "VirtualTexturing requires the UploadSurface API"},
        {caps.m_HasUninitializedTextureCreation, "VirtualTexturing requires creation of uninitialized textures"}};
    for (const auto& need : needs)
        if (!need.isThere)
            SubmitLogFormat(kError | kNoStackTrace, 0, __FILE__, __LINE__, "%s", need.message);
}

// The callbacks carry no object, so they reach the manager through the global pointer, which has
// to be set when they fire.
void VirtualTexturingManager::OnGraphicsInitialized()
{
    s_Manager->StartGraphics();
}

void VirtualTexturingManager::OnGraphicsShutdown()
{
    s_Manager->ReleaseGraphics();
}

void VirtualTexturingManager::StartGraphics()
{
    // Both start callbacks may fire for one device. The second finds a streamer and returns, so
    // nothing is created twice.
    if (m_Streamer || GetGfxDeviceRendererType() == kGfxDeviceNull)
        return;
    TellWhatIsMissing();
    const TileKit::Transcoder* transcoder = nullptr;
    const TileKit::Result result = TileKit::FindTranscoder("quartzfast", transcoder);
    if (result != TileKit::kOk)
    {
        LogError("Error failed to query quartzfast: %s", TileKit::GetResultText(result));
        return;
    }
    // The kernels that write translation tables exist for this type of device only.
    constexpr uint32_t kKernelThreads = 1024;
    const GraphicsCaps& caps = GetGraphicsCaps();
    // Capabilities, group size and device type must all fit. Otherwise find returns null, and the
    // streamer is created without the two kernels.
    const bool hasKernels = CanStreamTiles() && caps.m_MaxComputeWorkGroupSize >= kKernelThreads &&
                            GetGfxDeviceRendererType() == kGfxDeviceMetal;
    const auto find = [=](const char* name)
    { return hasKernels ? GetBuiltinResourceManager().GetResource<ComputeShader>(name) : nullptr; };
    m_Streamer = NewWithLabel<TileStreamer>(kMemVirtualTexturing, transcoder,
                                            find("Internal-VT-TranslationTableReplace.compute"),
                                            find("Internal-VT-TranslationTableUpsample.compute"));
    // This needs the new streamer, because settings are posted to it.
    SendSettings();
    ++m_DeviceCount;
    // ReleaseGraphics emptied the list, so this leaves one blank entry at index 0. A handle of 0
    // stands for no stack elsewhere.
    m_Handles.resize(1);
    m_Frame = m_RenderFrame = 0;
    CreateDefaultTextures();
    if (!caps.HasShaderCapabilities(kShaderCapsCompute))
        return;
    // The buffer has room for kMaxTileSets blocks of constants, one block per element, so a shader
    // can pick a block by its index.
    m_TilesetConstants =
        GetGfxDevice()->CreateAndInitBuffer({.size = size_t(kMaxTileSets) * TileKit::TileSet::kConstantsSize,
                                             .stride = TileKit::TileSet::kConstantsSize,
                                             .target = kGfxBufferStructured | kGfxBufferCopyTarget,
                                             .id = AllocateGfxResourceID()},
                                            nullptr);
    GetGfxDevice()->SetBufferName(m_TilesetConstants, "VT-TilesetsConstantBuffer");
    GetGlobalShaderProperties().sheet.SetBuffer(s_TilesetBuffer, m_TilesetConstants->GetDesc().id);
}

/// Sends a new streamer the settings that were made before it existed.
void VirtualTexturingManager::SendSettings()
{
    // The size is read now and captured by value, so the posted work doesn't look at the manager's
    // fields later.
    for (const TileCacheKind kind : {kTileCacheStreamed, kTileCacheProcedural})
        PostRT([kind, size = GetCPUCacheSize(kind)](TileStreamer& streamer)
               { streamer.SetCpuCacheSizeRT(kind, size); });
    EnableMipPreloading(m_PreloadedPerFrame, m_PreloadLevelCount);
    SetDebugTiles(m_ShowsTiles);
}

void VirtualTexturingManager::CreateDefaultTextures()
{
    constexpr struct
    {
        int size;
        uint8_t texel[4];
    } kTextures[] = {{128, {0, 160, 255, 255}}, {128, {128, 128, 255, 255}}, {4, {0, 0, 0, 0}}};
    for (size_t i = 0; i < std::size(kTextures); ++i)
    {
        // The index i is also the place in m_DefaultTextures, so the order of the table matters to
        // whoever picks a texture from there.
        const auto& [size, texel] = kTextures[i];
        auto* const texture = CreateEngineObject<Texture2D>(kHiddenAndNeverSaved | kHideFlagIsResetting);
        texture->InitTextureFromGraphicsFormat(size, size, kFormatRGBA8_UNorm, {});
        texture->SetName("VTDefaultCache");
        if (ImageReference image; texture->GetWritableImageReference(image, 0, 0))
            image.ClearImage(ColorRGBA32(texel[0], texel[1], texel[2], texel[3]));
        texture->UpdateImageData();
        // An instance id is kept in place of a pointer, and ReleaseGraphics destroys the texture
        // through it.
        m_DefaultTextures[i] = texture->GetInstanceID();
    }
}

void VirtualTexturingManager::ReleaseGraphics()
{
    if (!m_Streamer)
        return;
    ReleasePendingReferences();
    // Handles that remain learn here that their tile sets are closed.
    for (const auto& [name, tileSet] : m_TileSets)
        if (tileSet->pool)
            tileSet->pool->MarkDeleted();
    // The member is cleared first, so code that checks m_Streamer sees none while the old one is
    // on its way out.
    TileStreamer* const streamer = std::exchange(m_Streamer, nullptr);
    if (CanStreamTiles())
        RunOnRenderThread([=] { DeleteWithLabel(streamer, kMemVirtualTexturing); });
    else
        DeleteWithLabel(streamer, kMemVirtualTexturing);
    // Work queued earlier may still use the streamer or this manager. Only after the wait can
    // pools, textures and tile sets be freed on this thread.
    WaitForRenderThread();
    for (const auto& [name, tileSet] : m_TileSets)
    {
        if (tileSet->pool)
            tileSet->pool->Release();
        DestroyTextures(*tileSet);
        DeleteWithLabel(tileSet, kMemVirtualTexturing);
    }
    m_TileSets.clear();
    // Each set bit is a free slot, so all 64 are free again now that the tile sets are gone.
    m_FreeSlots = ~0ULL;
    m_GpuCaches.clear();
    m_Handles.clear();
    m_PreloadedTextureCount = 0;
    if (m_TilesetConstants)
    {
        // The id is read while the buffer still exists. Shaders are unbound first, then the buffer
        // is deleted, and the id is given back last so that it can't be reused too early.
        const GfxBufferID id = m_TilesetConstants->GetDesc().id;
        GetGlobalShaderProperties().sheet.SetBuffer(s_TilesetBuffer, kNoGfxBufferID);
        GetGfxDevice()->DeleteBuffer(std::exchange(m_TilesetConstants, nullptr));
        FreeGfxResourceID(id);
    }
    for (int32_t& texture : m_DefaultTextures)
        DestroyObjectByInstanceID(std::exchange(texture, 0), false);
    // Resolvers stay registered but lose their memory. Their Process does nothing until Init is
    // called again.
    for (const auto& [id, resolver] : m_Resolvers)
        resolver->Flush();
}

// --- Frames ---

void VirtualTexturingManager::StampFrame()
{
    // The number is captured by value, as m_Frame moves on before the render thread gets there.
    // With m_Frame at 7 and m_RenderFrame at 5, two stamps are still waiting. Without streaming,
    // m_RenderFrame isn't advanced.
    ++m_Frame;
    if (CanStreamTiles())
        RunOnRenderThread([this, frame = m_Frame] { m_RenderFrame = frame; });
}

void VirtualTexturingManager::Update()
{
    // Comes before the check for a streamer, so references are also released while there is no
    // device.
    ReleasePendingReferences();
    if (!m_Streamer)
        return;
    if (m_FlushesEveryTick)
        PostRT([](TileStreamer& streamer) { streamer.FlushGpuCaches(); });
    // Posted after the optional flush and before the stamp, so the new frame number comes behind
    // the update it belongs to.
    PostRT([constants = GetBufferID(m_TilesetConstants)](TileStreamer& streamer) { streamer.UpdateRT(constants); });
    StampFrame();
    for (const auto& [name, tileSet] : m_TileSets)
        tileSet->stamp = m_Frame;
}

void VirtualTexturingManager::EnableMipPreloading(uint32_t texturesPerFrame, uint32_t levelCount)
{
    // Both values are kept for SendSettings, but only the number of textures per frame is posted
    // to the streamer.
    m_PreloadedPerFrame = texturesPerFrame;
    m_PreloadLevelCount = levelCount;
    PostRT([=](TileStreamer& streamer) { streamer.SetMipPreloading(texturesPerFrame); });
}

void VirtualTexturingManager::SetDebugTiles(bool showsTiles)
{
    m_ShowsTiles = showsTiles;
    PostRT([=](TileStreamer& streamer) { streamer.SetDebugTiles(showsTiles); });
}

void VirtualTexturingManager::SetDebugFlag(const uint8_t (&id)[16], bool value)
{
    TileKit::FlagId flag;
    // The id arrives as raw bytes, and copying them avoids reading them through a pointer of
    // another type.
    memcpy(&flag, id, sizeof(flag));
    PostRT([=](TileStreamer& streamer) { streamer.SetDebugFlag(flag, value); });
}

// --- Feedback ---

void VirtualTexturingManager::AddResolver(VirtualTextureResolver& resolver)
{
    m_Resolvers.insert_or_assign(resolver.GetId(), &resolver);
}

void VirtualTexturingManager::RemoveResolver(const VirtualTextureResolver& resolver)
{
    m_Resolvers.erase(resolver.GetId());
}

VirtualTextureResolver* VirtualTexturingManager::FindResolver(uint32_t id) const
{
    const auto found = m_Resolvers.find(id);
    return found == m_Resolvers.end() ? nullptr : found->second;
}

// Only addresses are compared, so the pointer is never followed. The result 0 belongs to no
// resolver, since ids start at 1.
uint32_t VirtualTexturingManager::FindResolverID(const void* resolver) const
{
    for (const auto& [id, known] : m_Resolvers)
        if (known == resolver)
            return id;
    return 0;
}

void VirtualTexturingManager::ProcessFeedback(uint32_t resolver, RenderTexture& texture, int32_t slice, int32_t mip,
                                              const RectInt& part)
{
    // An id that is no longer in the table is ignored, so a resolver may be destroyed before its
    // feedback is asked for.
    if (VirtualTextureResolver* const found = FindResolver(resolver))
        found->Process(texture, slice, mip, part);
}

void VirtualTexturingManager::ProcessFeedback(const uint32_t* texels, uint32_t width, uint32_t height)
{
    // With resolving off the texels are dropped here, while the resolver still gets its slot back
    // for the next picture.
    if (!m_IsResolving)
        return;
    // The texels lie in the resolver's slot, which is reused once this returns, so the posted work
    // has to own a copy.
    PostRT(
        [width, height, copy = dynamic_array<uint32_t>(texels, texels + size_t(width) * height, kMemVirtualTexturing)](
            TileStreamer& streamer)
        {
            // A texel packs four fields: 11 bits of x, 11 of y, 4 of level and 6 of tile set. For
            // x 5, y 3, level 2 and tile set 1 it is 5 + 3 * 2048 + 2 * 4194304 + 67108864, or
            // 0x4801805.
            streamer.ProcessFeedback({.data = copy.data(),
                                      .width = width,
                                      .height = height,
                                      .rowBytes = width * uint32_t(sizeof(uint32_t)),
                                      .x = {0, 0x7FF},
                                      .y = {11, 0x3FF800},
                                      .level = {22, 0x3C00000},
                                      .tileSet = {26, 0xFC000000}});
        });
}

void VirtualTexturingManager::ExecuteCompletionList(TextureStackCompletions& tiles)
{
    // The render thread works on its own copy, because the caller's list is cleared at once.
    // Without streaming the list is emptied and nothing is completed.
    if (CanStreamTiles())
        RunOnRenderThread([copy = TextureStackCompletions(tiles)]() mutable { copy.Complete(); });
    tiles.Clear();
}
