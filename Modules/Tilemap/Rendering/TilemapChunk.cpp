#include "Modules/Tilemap/Rendering/TilemapChunk.h"

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>
#include <cmath>
#include <utility>

// --- Sprites ---

static void ReleaseSheet(const ShaderPropertySheet* sheet)
{
    if (sheet)
        sheet->Release();
}

TileSpriteTable::TileSpriteTable(const TileStorage& tiles, const ShaderPropertySheet* properties)
{
    for (const auto& entry : tiles.sprites.entries)
        Add(m_Sprites, entry.m_Data, properties);
    for (const auto& entry : tiles.frameSprites.entries)
        Add(m_FrameSprites, entry.m_Data, properties);
}

TileSpriteTable::~TileSpriteTable()
{
    for (const Texture& texture : m_Textures)
    {
        ReleaseSheet(texture.sheets.texture);
        ReleaseSheet(texture.sheets.secondaryTextures);
    }
}

static const ShaderPropertySheet* MakeTextureSheet(const Texture2D* texture, const ShaderPropertySheet* properties)
{
    static const FastPropertyName s_MainTex("_MainTex");
    static const FastPropertyName s_BaseMap("_BaseMap");
    auto* const sheet = NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader);
    if (properties)
        sheet->CopyPropertiesFrom(*properties);
    if (!sheet->HasProperty(s_MainTex))
    {
        SetSpriteTexture(*sheet, texture);
        sheet->SetTextureBinding(s_BaseMap, texture ? texture->GetTextureID() : TextureID(), kTexDim2D);
    }
    sheet->ComputeHashes();
    return sheet;
}

static const ShaderPropertySheet* MakeSecondaryTextureSheet(const SpriteRenderData& data)
{
    if (data.secondaryTextures.empty())
        return nullptr;
    auto* const sheet = NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader);
    SetSecondarySpriteTextures(*sheet, data);
    return sheet;
}

void TileSpriteTable::Add(dynamic_array<Entry>& entries, PPtr<Sprite> reference, const ShaderPropertySheet* properties)
{
    Entry& entry = entries.emplace_back();
    Sprite* sprite = reference;
    if (!sprite || !sprite->RefreshRenderData())
        return;
    const SpriteRenderData& data = sprite->GetRenderData();
    const int32_t textureID = data.texture.GetInstanceID();
    const auto* found = std::find_if(m_Textures.begin(), m_Textures.end(),
                                     [&](const Texture& texture) { return texture.id == textureID; });
    if (found == m_Textures.end())
        found = &m_Textures.emplace_back(
            textureID, Entry{nullptr, MakeTextureSheet(data.texture, properties), MakeSecondaryTextureSheet(data)});
    entry = found->sheets;
    entry.data = &data;
    entry.bounds = sprite->GetBounds();
}

const TileSpriteTable::Entry& TileSpriteTable::Find(const Tile& tile) const
{
    static constexpr Entry kNothing;
    if (tile.flags & Tile::kShowsFrame && tile.frameSprite < m_FrameSprites.size())
        return m_FrameSprites[tile.frameSprite];
    return tile.sprite < m_Sprites.size() ? m_Sprites[tile.sprite] : kNothing;
}

// --- Tiles ---

Matrix4x4f GetTileToMapMatrix(const Tilemap& tilemap, const int3_storage& cell, const Tile& tile)
{
    Matrix4x4f matrix = tilemap.GetOrientationMatrix() * tilemap.GetTiles().GetMatrix(&tile);
    matrix.SetPosition(matrix.GetPosition() + tilemap.GetCells().CellToLocal(cell) + tilemap.GetLocalTileAnchor());
    return matrix;
}

ColorRGBAf GetDrawnTileColor(const Tilemap& tilemap, const Tile& tile)
{
    const ColorRGBAf& own = tilemap.GetTiles().GetColor(&tile);
    const ColorRGBAf& all = tilemap.GetSettings().color;
    return ColorRGBAf(own.r * all.r, own.g * all.g, own.b * all.b, own.a * all.a);
}

// --- Triangles ---

TilemapChunk::Mesh::~Mesh()
{
    ReleaseSheet(texture);
    ReleaseSheet(secondaryTextures);
}

namespace
{
/// How a tile lies in its map.
struct TileSurface
{
    explicit TileSurface(Matrix4x4f matrix)
    {
        RestoreDepth(matrix);
        const Vector3f right = matrix.GetAxis(0), front = Cross(matrix.GetAxis(1), right);
        isMirrored = Dot(front, matrix.GetAxis(2)) > 0;
        normal = NormalizeSafe(isMirrored ? -front : front);
        tangent = Vector4f(NormalizeSafe(right), isMirrored ? 1 : -1);
    }
    /// Whether the tile stands upright, as sprites do that have no normals of their own.
    bool IsUpright() const { return normal == Vector3f(0, 0, -1) && tangent == Vector4f(1, 0, 0, -1); }

    bool isMirrored;
    Vector3f normal;
    Vector4f tangent;
};

/// Gives corners of tiles that touch the same place. With cells of 0.48 units, each tile would round it in its own way,
/// and what lies behind the map would flash through the gaps as it scrolls.
class CornerGrid
{
public:
    explicit CornerGrid(const GridCells& cells) : m_Step(SwizzleGridVector(cells.swizzle, cells.cellSize) / 4096) {}

    Vector3f Snap(Vector3f place) const
    {
        for (int axis = 0; axis < 3; ++axis)
            if (m_Step[axis] != 0)
                place[axis] = std::nearbyint(place[axis] / m_Step[axis]) * m_Step[axis];
        return place;
    }

private:
    Vector3f m_Step; // cells end at whole steps
};

/// Tiles that become one mesh.
struct TileBatch
{
    struct Item
    {
        const SharedMeshData* mesh;
        Matrix4x4f matrix;
        ColorRGBA32 color;
        TileSurface surface{matrix};
    };

    static constexpr uint32_t kMostVertices = 65535; // that 16 bits can count
    bool Takes(const TileSpriteTable::Entry& sprite) const
    {
        return texture == sprite.texture &&
               vertexCount + sprite.data->GetMeshData().vertices.GetVertexCount() <= kMostVertices;
    }
    void Fill(SpriteRenderData& data, const CornerGrid& grid) const;

    const ShaderPropertySheet* texture;
    const ShaderPropertySheet* secondaryTextures;
    uint32_t vertexCount = 0;
    uint32_t indexCount = 0;
    dynamic_array<Item> items{kMemTempJobAlloc};
};

void TileBatch::Fill(SpriteRenderData& data, const CornerGrid& grid) const
{
    SharedMeshData& mesh = data.UnshareMeshData();
    ResizeSpriteVertexData(mesh, vertexCount);
    const bool areUpright = std::ranges::all_of(items, [](const Item& item) { return item.surface.IsUpright(); });
    ResizeSpriteVertexChannels(mesh, vertexCount,
                               1 << kChannelColor | (areUpright ? 0 : 1 << kChannelNormal | 1 << kChannelTangent));
    ResizeSpriteIndexBuffer(mesh, indexCount);
    auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
    auto colors = mesh.vertices.GetChannelData<ColorRGBA32>(kChannelColor);
    auto uvs = mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
    auto normals = mesh.vertices.GetChannelData<Vector3f>(kChannelNormal);
    auto tangents = mesh.vertices.GetChannelData<Vector4f>(kChannelTangent);
    auto* index = reinterpret_cast<uint16_t*>(mesh.indices.data());
    uint32_t first = 0;
    for (const Item& item : items)
    {
        const auto itemPositions = item.mesh->vertices.GetChannelData<Vector3f>(kChannelPosition);
        const auto itemUVs = item.mesh->vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
        const uint32_t count = item.mesh->vertices.GetVertexCount();
        for (uint32_t i = 0; i < count; ++i)
        {
            positions[first + i] = grid.Snap(item.matrix.MultiplyPoint3(itemPositions[i]));
            colors[first + i] = item.color;
            uvs[first + i] = itemUVs[i];
            if (areUpright)
                continue;
            normals[first + i] = item.surface.normal;
            tangents[first + i] = item.surface.tangent;
        }
        uint16_t* corner = index;
        item.mesh->GetIndices().Visit(
            [&](auto* source, size_t indexCount)
            {
                for (size_t i = 0; i < indexCount; ++i)
                    *index++ = uint16_t(source[i] + first);
            });
        for (; item.surface.isMirrored && index - corner >= 3; corner += 3) // the front stays the front
            std::swap(corner[1], corner[2]);
        first += count;
    }
    data.SetSingleSubMesh();
    data.SetUVsRefreshed();
}
} // namespace

void TilemapChunk::Build(const Tilemap& tilemap, const TilemapChunkLayout& layout, const int3_storage& chunk,
                         const TileSpriteTable& sprites)
{
    dynamic_array<TileBatch> batches(kMemTempJobAlloc);
    ForEachTile(tilemap, layout, chunk,
                [&](const int3_storage& cell, const Tile& tile)
                {
                    const TileSpriteTable::Entry& sprite = sprites.Find(tile);
                    if (!sprite.data || !sprite.data->HasCompleteMesh())
                        return;
                    auto* batch = std::find_if(batches.begin(), batches.end(),
                                               [&](const TileBatch& each) { return each.Takes(sprite); });
                    if (batch == batches.end())
                        batch = &batches.emplace_back(sprite.texture, sprite.secondaryTextures);
                    const SharedMeshData& mesh = sprite.data->GetMeshData();
                    batch->vertexCount += mesh.vertices.GetVertexCount();
                    batch->indexCount += uint32_t(mesh.GetIndexCount());
                    batch->items.emplace_back(&mesh, GetTileToMapMatrix(tilemap, cell, tile),
                                              ToActiveColorSpaceRGBA32(GetDrawnTileColor(tilemap, tile)));
                });
    meshes.clear();
    const CornerGrid grid(tilemap.GetCells());
    for (const TileBatch& batch : batches)
    {
        Mesh& mesh = *meshes.emplace_back(std::make_unique<Mesh>());
        mesh.texture = batch.texture;
        mesh.texture->AddRef();
        mesh.secondaryTextures = batch.secondaryTextures;
        if (mesh.secondaryTextures)
            mesh.secondaryTextures->AddRef();
        batch.Fill(mesh.data, grid);
    }
    isDirty = false;
}

bool TilemapChunk::HasDestroyedTextures() const
{
    return std::any_of(meshes.begin(), meshes.end(),
                       [](const std::unique_ptr<Mesh>& mesh)
                       {
                           return HasDestroyedTexture(*mesh->texture) ||
                                  (mesh->secondaryTextures && HasDestroyedTexture(*mesh->secondaryTextures));
                       });
}
