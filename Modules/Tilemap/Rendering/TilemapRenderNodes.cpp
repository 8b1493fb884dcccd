// How tilemaps become triangles, and their renderers render nodes.

#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/Renderers/UpdateRendererTransforms.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Sprites/Sprite.h"

#include <span>

static ProfilerMarker s_Render("TilemapRenderer.Render", kProfilerRender);

// --- The class ---

void TilemapRenderer::InitializeClass()
{
    RegisterRendererType(kRendererTilemap, {.update = &UpdateRendererTransforms<TilemapRenderer>,
                                            .willRender = &OnVisible,
                                            .buildOnMainThread = &BuildNodes<false>,
                                            .buildOnJob = &BuildNodes<true>,
                                            .countNodes = &CountNodes});
    GetMessageHandler().Register<TilemapRenderer, &TilemapRenderer::TilemapChanged>(kOnTilemapChanged);
    RegisterTileMessage<TilemapRenderer, &TilemapRenderer::TileChanged>(kOnTilemapTileChanged);
}

// --- Chunks ---

static int32_t GetFrame()
{
    return GetTimeManager().GetRenderFrameCount();
}

void TilemapRenderer::OnVisible(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& view)
{
    for (size_t i = 0; i < count; ++i)
    {
        auto& renderer = static_cast<TilemapRenderer&>(*renderers[i]);
        if (const Tilemap* tilemap = renderer.GetTilemap())
            renderer.PrepareChunks(*tilemap, view.worldToClipMatrix);
    }
}

TilemapChunkLayout TilemapRenderer::GetLayout(const Tilemap& tilemap) const
{
    constexpr int32_t kKnownOrders = 3;
    const GridCellLayout layout = tilemap.GetCells().layout;
    return {m_Settings.chunkSize.x, m_Settings.chunkSize.y, TilemapSortOrder(m_Settings.sortOrder & kKnownOrders),
            layout == kHexagonCells, layout == kIsometricZAsYCells};
}

void TilemapRenderer::FindChunks(const Tilemap& tilemap)
{
    const TilemapChunkLayout layout = GetLayout(tilemap);
    if (layout != m_Layout)
        m_Chunks.clear();
    m_Layout = layout;
    m_AreChunksDirty = false;
    for (auto& [cell, chunk] : m_Chunks)
        chunk.isDirty = true;
    int3_storage last = {INT32_MIN, 0, 0}; // no chunk lies there
    for (const auto& [cell, tile] : tilemap.GetTiles().tiles)
        if (const int3_storage place = m_Layout.GetChunk(cell); place != last)
            m_Chunks[last = place];
}

/// The IDs of all sprites that can be drawn: another sum tells that some have come or gone.
static uint32_t AddUpSprites(const Tilemap& tilemap)
{
    uint32_t sum = 0;
    const auto add = [&](const auto& sprites)
    {
        for (const auto& entry : sprites.entries)
            if (Sprite* sprite = entry.m_Data; sprite && sprite->RefreshRenderData())
                sum += uint32_t(sprite->GetInstanceID());
    };
    add(tilemap.GetTiles().sprites);
    add(tilemap.GetTiles().frameSprites);
    return sum;
}

/// Forgets destroyed sprites, since nobody tells a map of them. Its chunks would go on showing them, and miss textures
/// that were only unloaded.
void TilemapRenderer::ForgetDestroyedSprites(const Tilemap& tilemap)
{
    const uint32_t count = Sprite::GetDestroyedCount() + GetDestroyedTextureCount();
    if (std::exchange(m_DestroyedCount, count) == count)
        return;
    m_AreChunksDirty |= AddUpSprites(tilemap) != m_SpriteSum;
    for (auto& [place, chunk] : m_Chunks)
        chunk.isDirty |= chunk.HasDestroyedTextures();
}

/// Notes which chunks the view shows, and builds their triangles.
void TilemapRenderer::PrepareChunks(const Tilemap& tilemap, const Matrix4x4f& worldToClip)
{
    if (m_Settings.detectChunkCullingBounds == 0 && std::exchange(m_AreBoundsDirty, false))
        DetectChunkCullingBounds(tilemap);
    ForgetDestroyedSprites(tilemap);
    if (m_AreChunksDirty || GetLayout(tilemap) != m_Layout)
        FindChunks(tilemap);

    constexpr float kLeastHalfDepth = 0.1F;
    if (std::exchange(m_FrameOfViews, GetFrame()) != GetFrame())
        m_Views.clear();
    View& view = m_Views.emplace_back();
    ExtractProjectionPlanes(worldToClip, view.planes);
    const Matrix4x4f& worldMatrix = GetWorldMatrix();
    TilemapRegion seen = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    for (auto& [place, chunk] : m_Chunks)
    {
        const TilemapRegion region = m_Layout.GetRegion(place);
        const int3_storage origin = {region.minX, region.minY, tilemap.GetOrigin().z};
        const int3_storage size = {region.maxX - region.minX + 1, m_Layout.height, tilemap.GetSize().z};
        AABB box = tilemap.GetCells().GetBoundsLocal(ToVector3f(origin), ToVector3f(size));
        box.m_Extent += m_Settings.chunkCullingBounds + Vector3f(0, 0, kLeastHalfDepth);
        if (!view.Shows(TransformAABB(box, worldMatrix)))
            continue;
        chunk.lastSeenFrame = GetFrame();
        seen = {std::min(seen.minX, region.minX), std::min(seen.minY, region.minY), std::max(seen.maxX, region.maxX),
                std::max(seen.maxY, region.maxY)};
    }
    if (seen.minX <= seen.maxX)
        const_cast<Tilemap&>(tilemap).AnimateRegion(seen);
    BuildChunks(tilemap);
    DropOldChunks();
}

void TilemapRenderer::BuildChunks(const Tilemap& tilemap)
{
    dynamic_array<int3_storage> places(kMemTempAlloc);
    for (const auto& [place, chunk] : m_Chunks)
        if (m_Settings.mode == kTilemapDrawsChunks && chunk.isDirty && chunk.lastSeenFrame == GetFrame())
            places.push_back(place);
    if (places.empty())
        return;
    m_SpriteSum = AddUpSprites(tilemap);
    const TileSpriteTable sprites(tilemap.GetTiles(), nullptr);
    ForEachJobBlock(places.size(), 1,
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first; i < end; ++i)
                            m_Chunks.Find(places[i])->Build(tilemap, m_Layout, places[i], sprites);
                    });
    for (const int3_storage& place : places)
        for (const auto& mesh : m_Chunks.Find(place)->meshes)
            mesh->data.UpdateGPUBuffers();
}

size_t TilemapRenderer::GetBuiltChunkCount() const
{
    size_t count = 0;
    for (const auto& [place, chunk] : m_Chunks)
        count += !chunk.meshes.empty();
    return count;
}

/// The triangles of those that were seen longest ago go first.
void TilemapRenderer::DropOldChunks()
{
    size_t count = GetBuiltChunkCount();
    if (count <= m_Settings.maxChunkCount)
        return;
    const int32_t frame = GetFrame();
    dynamic_array<TilemapChunk*> old(kMemTempAlloc);
    for (auto& [place, chunk] : m_Chunks)
        if (!chunk.meshes.empty() && int64_t(frame) - chunk.lastSeenFrame > m_Settings.maxFrameAge)
            old.push_back(&chunk);
    std::sort(old.begin(), old.end(),
              [](const TilemapChunk* a, const TilemapChunk* b) { return a->lastSeenFrame < b->lastSeenFrame; });
    for (TilemapChunk* chunk : old)
    {
        if (count-- <= m_Settings.maxChunkCount)
            return;
        chunk->meshes.clear_dealloc();
        chunk->isDirty = true;
    }
}

/// Calls `function(place, chunk)` for what cameras have seen in this frame, in the order in which it is drawn.
template <class Function>
void TilemapRenderer::ForEachSeenChunk(Function function) const
{
    dynamic_array<const CellMap<TilemapChunk>::Entry*> seen(kMemTempAlloc);
    for (const auto& entry : m_Chunks)
        if (entry.value.lastSeenFrame == GetFrame())
            seen.push_back(&entry);
    std::sort(seen.begin(), seen.end(),
              [&](const auto* a, const auto* b) { return m_Layout.IsDrawnBefore(a->cell, b->cell); });
    for (const auto* entry : seen)
        function(entry->cell, entry->value);
}

// --- Nodes of whole maps ---

/// The data that a map's node draws. They lie in the node's queue.
struct TilemapDraw
{
    struct Mesh
    {
        const SpriteDraw* draw;
        const ShaderPropertySheet* texture;
    };

    static void Draw(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);

    Mesh* meshes;
    uint32_t count;
    SpriteMaskInteraction maskInteraction;
};

/// Finds the material's own textures for the names under which some tiles have secondary ones, such as normals. The
/// other tiles are drawn with these, without a new pass.
static void FindTexturesOfMaterial(const RenderNode& node, const TilemapDraw& tilemap,
                                   const BuiltinShaderParams& builtin, ShaderPropertySheet& textures)
{
    const SharedMaterialData* const material = node.materialCount > 0 ? node.materials[0].data : nullptr;
    for (const TilemapDraw::Mesh& mesh : std::span(tilemap.meshes, tilemap.count))
    {
        const ShaderPropertySheet* const further = mesh.draw->secondaryTextures;
        for (uint32_t i = 0; further && i < further->GetPropertyCount(kShaderPropTexture); ++i)
        {
            const FastPropertyName name = further->GetProperty(i, kShaderPropTexture).name;
            if (textures.HasProperty(name))
                continue;
            const TexturePropertyBinding* const own =
                material ? FindMaterialTextureValue(*material->properties, name, kTexDim2D, builtin) : nullptr;
            const bool isThere = own && own->textureID != kNoTextureID && own->Suits(kTexDim2D);
            textures.SetTextureBinding(name, isThere ? own->textureID : GetBuiltinWhiteTexture()->GetTextureID(),
                                       kTexDim2D);
        }
    }
}

void TilemapDraw::Draw(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_Render);
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& tilemap = *static_cast<const TilemapDraw*>(node.drawData);
    SetMaskInteractionStencilState(device, tilemap.maskInteraction);
    ShaderPropertySheet texturesOfMaterial(kMemTempAlloc);
    FindTexturesOfMaterial(node, tilemap, device.GetBuiltinParams(), texturesOfMaterial);
    const ShaderPropertySheet* texture = nullptr;
    for (uint32_t i = 0; i < tilemap.count; ++i)
    {
        const Mesh& mesh = tilemap.meshes[i];
        if (std::exchange(texture, mesh.texture) != mesh.texture) // most maps have only one texture
        {
            if (!texturesOfMaterial.IsEmpty())
                device.SetShaderPropertiesCopied(texturesOfMaterial);
            if (mesh.draw->secondaryTextures)
                device.SetShaderPropertiesShared(*mesh.draw->secondaryTextures);
            ApplyRenderNodeProperties(device, node, item.subMesh);
            device.SetShaderPropertiesShared(*mesh.texture);
            SetNeutralSpriteProperties(device);
        }
        DrawSprite(device, *mesh.draw, channels);
    }
}

/// Returns null when there is nothing to draw.
TilemapDraw* TilemapRenderer::MakeDraw(RenderNodeMemory& memory) const
{
    uint32_t count = 0;
    ForEachSeenChunk([&](const int3_storage&, const TilemapChunk& chunk) { count += uint32_t(chunk.meshes.size()); });
    auto* const meshes = static_cast<TilemapDraw::Mesh*>(
        count > 0 ? memory.Allocate(uint32_t(count * sizeof(TilemapDraw::Mesh))) : nullptr);
    void* const block = meshes ? memory.Allocate(sizeof(TilemapDraw)) : nullptr;
    if (!block)
        return nullptr;
    auto* const tilemap = new (block) TilemapDraw{meshes, 0, m_Settings.maskInteraction};
    ForEachSeenChunk(
        [&](const int3_storage&, const TilemapChunk& chunk)
        {
            for (const auto& mesh : chunk.meshes)
            {
                SpriteDraw* const draw = SpriteDraw::Create(mesh->data, mesh->secondaryTextures, nullptr, memory);
                if (!draw)
                    continue;
                draw->hasOwnColors = true;
                memory.Hold(*mesh->texture);
                meshes[tilemap->count++] = {draw, mesh->texture};
            }
        });
    return tilemap;
}

static void AttachTo(RenderNode& node, TilemapDraw* tilemap)
{
    RestoreDepthOfSprites(node);
    node.drawData = tilemap;
    node.draw = &TilemapDraw::Draw;
    node.geometryFlags = uint32_t(tilemap->maskInteraction);
    for (const TilemapDraw::Mesh& mesh : std::span(tilemap->meshes, tilemap->count))
        if (mesh.draw->secondaryTextures) // the next map may have others, or none
            node.geometryFlags += 4 * mesh.draw->secondaryTextures->GetValueHash();
}

int32_t TilemapRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    if (GetMaterialCount() > 1)
    {
        LogWarning("%s has more than 1 material attached to its TilemapRenderer. Use Debug Inspector to reset the "
                   "TilemapRenderer's material list.",
                   GetGameObject().GetName());
        return kNoNode;
    }
    TilemapDraw* const tilemap = MakeDraw(args.memory);
    if (!tilemap)
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    AttachTo(queue.GetNode(uint32_t(index)), tilemap);
    return index;
}

template <bool kOnJob>
void TilemapRenderer::BuildNodes(RenderNodeQueuePrepareContext& context)
{
    context.ForEachInRun<TilemapRenderer>(
        [&](TilemapRenderer& renderer, const SceneNode& sceneNode)
        {
            if (renderer.GetMaterialCount() > 1)
                return;
            const bool drawsTiles = renderer.m_Settings.mode != kTilemapDrawsChunks;
            if (kOnJob && (drawsTiles || !CheckAllMaterials(renderer)))
                return context.Defer();
            const uint32_t lodFade = context.GetLODFade(sceneNode);
            if (drawsTiles)
                return renderer.BuildTileNodes(context, lodFade, sceneNode.lodMask);
            TilemapDraw* const tilemap = renderer.MakeDraw(context.memory);
            if (!tilemap)
                return;
            RenderNode& node = context.AddNode();
            renderer.FillRenderNode(node, lodFade, sceneNode.lodMask, context.memory, context.GetLightProbes(), kOnJob);
            AttachTo(node, tilemap);
        });
}

// --- Nodes of tiles ---

uint32_t TilemapRenderer::CountNodes(const BaseRenderer& base)
{
    const auto& renderer = static_cast<const TilemapRenderer&>(base);
    if (renderer.m_Settings.mode == kTilemapDrawsChunks)
        return 1;
    uint32_t count = 0;
    const Tilemap* tilemap = renderer.GetTilemap();
    renderer.ForEachSeenChunk(
        [&](const int3_storage& place, const TilemapChunk&) {
            TilemapChunk::ForEachTile(*tilemap, renderer.m_Layout, place,
                                      [&](const int3_storage&, const Tile&) { ++count; });
        });
    return std::max(count, 1U);
}

/// Makes a node for each tile, which draws what a sprite renderer would draw.
void TilemapRenderer::BuildTileNodes(RenderNodeQueuePrepareContext& context, uint32_t lodFade, uint8_t lodMask)
{
    if (!GetTilemap())
        return;
    const Tilemap& tilemap = *GetTilemap();
    const TileSpriteTable sprites(tilemap.GetTiles(), &GetWritableCustomProperties());
    const Matrix4x4f worldMatrix = GetWorldMatrix();
    // In a sorting group, all tiles are equally near: the map's own order decides.
    const bool isInGroup = GetSortingGroupID(0) != RendererData::kNoSortingGroup;
    uint32_t order = 0;
    const RenderNode* last = nullptr;
    const auto addTile = [&](const int3_storage& cell, const Tile& tile)
    {
        const TileSpriteTable::Entry& sprite = sprites.Find(tile);
        if (!sprite.data)
            return;
        const Matrix4x4f matrix = worldMatrix * GetTileToMapMatrix(tilemap, cell, tile);
        const AABB bounds = TransformAABB(sprite.bounds, matrix);
        if (std::none_of(m_Views.begin(), m_Views.end(), [&](const View& view) { return view.Shows(bounds); }))
            return;
        SpriteDraw* const draw =
            SpriteDraw::Create(*sprite.data, sprite.secondaryTextures,
                               last ? static_cast<const SpriteDraw*>(last->drawData) : nullptr, context.memory);
        if (!draw)
            return;
        draw->color = GetDrawnTileColor(tilemap, tile);
        draw->maskInteraction = m_Settings.maskInteraction;

        RenderNode& node = context.AddNode();
        node.InitFromRenderer(*this, lodFade);
        node.lodMask = lodMask;
        node.rendererID = GetInstanceID();
        node.SetCustomProperties(sprite.texture, context.memory);
        node.SetupLightingData(GetProbeAnchor().GetInstanceID(), GetLightProbeHint(), RenderNode::kNoProbe,
                               context.GetLightProbes());
        if (last)
            node.ShareMaterials(*last);
        else
            node.SetupMaterials(*this, context.memory);
        node.worldMatrix = matrix;
        node.transformType &= ~kTransformTypeNegativeScale; // mirrored sprites turn their triangles round themselves
        node.localBounds = sprite.bounds;
        node.worldBounds = bounds;
        if (isInGroup)
            node.order = uint16_t(std::min<uint32_t>(order++, UINT16_MAX));
        draw->AttachTo(node);
        last = &node;
    };
    ForEachSeenChunk([&](const int3_storage& place, const TilemapChunk&)
                     { TilemapChunk::ForEachTile(tilemap, m_Layout, place, addTile); });
}
