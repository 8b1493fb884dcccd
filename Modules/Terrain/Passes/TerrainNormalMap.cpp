/*
 * Draws a terrain's normal map from its heights with a shader, and keeps it until it is dirty, has
 * the wrong size or has lost its contents. UpdateNormalMap decides whether to draw, and makes the
 * material and the texture that DrawNormalMap relies on. If there are neighbours at the sides, the
 * heights are first copied into a temporary target with a border of one texel, so that slopes at
 * the edges take the adjoining terrain into account.
 */
#include "Modules/Terrain/CreateTerrainTexture.h"
#include "Modules/Terrain/KeepActiveRenderTexture.h"
#include "Modules/Terrain/Passes/TerrainPassMaterials.h"
#include "Modules/Terrain/Terrain.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

static FastPropertyName s_Size("_TerrainNormalmapGenSize");
static FastPropertyName s_Tiles("_TerrainTilesScaleOffsets");

// Null until the map has been drawn for the first time, and again if somebody has destroyed the
// texture.
RenderTexture* TerrainPassMaterials::GetNormalMap() const
{
    return m_NormalMap;
}

Material* TerrainPassMaterials::GetNormalMapGenMaterial(const TerrainData& data)
{
    // If the shader isn't found, the result is null and the next call looks for it again.
    if (!m_NormalMapGenMaterial)
        if (Shader* const shader = data.FindShader("Hidden/TerrainEngine/GenerateNormalmap"))
            m_NormalMapGenMaterial = OwnedObject(Material::CreateMaterial(*shader, kHiddenAndNeverSaved));
    return m_NormalMapGenMaterial;
}

/// Draws the map again if it is dirty. Returns whether it has done so.
bool TerrainPassMaterials::UpdateNormalMap(const TerrainNeighborhood& neighborhood, TerrainData& data)
{
    // A map of another size is dropped first, which leads to a new one below even if nothing was
    // marked dirty.
    const int32_t resolution = data.GetHeightmap().GetResolution();
    if (m_NormalMap && m_NormalMap->GetDataWidth() != resolution)
        m_NormalMap.Reset();
    // The material is asked for only when there is something to draw. Without it the map stays
    // dirty, so a later call tries again.
    if ((!m_IsNormalMapDirty && m_NormalMap && m_NormalMap->IsCreated()) || !GetNormalMapGenMaterial(data))
        return false;
    if (!m_NormalMap)
        m_NormalMap = OwnedObject(CreateTerrainTexture("TerrainNormalMap", resolution, kNormalMapFormat,
                                                       kRTFlagMipMap | kRTFlagAllowVerticalFlip));
    DrawNormalMap(neighborhood, data);
    m_IsNormalMapDirty = false;
    return true;
}

/// Draws the heights with a border: one row or column of each neighbour, next to the one that both terrains share.
/// Where there is no neighbour, our own last row or column is repeated.
static void DrawHeightsWithBorder(RenderTexture& target, RenderTexture* const (&heights)[9])
{
    RenderTexture* const own = heights[TerrainNeighborhood::kCenter];
    const auto resolution = float(own->GetDataWidth());
    // Take a resolution of 5, where a texel is 0.2. The left neighbour's column 4 is our column 0,
    // so its column 3 is copied, from 1 - 0.4 = 0.6 on; of the right neighbour it is column 1,
    // from 0.2 on. The target has 7 columns: 0 and 6 are the border, and ours fill 1 to 5, from
    // 1/7 on and 5/7 wide.
    const float texel = 1 / resolution, targetTexel = 1 / (resolution + 2);
    // From left to right, and from the lower end to the upper.
    const float ownBegin[3] = {0, 0, 1 - texel}, neighborBegin[3] = {1 - 2 * texel, 0, texel};
    const float sourceSize[3] = {texel, 1, texel};
    const float targetBegin[3] = {0, targetTexel, 1 - targetTexel};
    const float targetSize[3] = {targetTexel, resolution * targetTexel, targetTexel};
    for (int32_t y = 0; y < 3; ++y)
        for (int32_t x = 0; x < 3; ++x)
        {
            // Corners are chosen by themselves: if only the diagonal neighbour is missing, our own
            // corner texel is repeated there.
            RenderTexture* const neighbor = heights[y * 3 + x];
            const float* const begin = neighbor ? neighborBegin : ownBegin;
            Graphics::BlitRegion({.source = neighbor ? neighbor : own,
                                  .sourceRect = {begin[x], begin[y], sourceSize[x], sourceSize[y]},
                                  .destination = &target,
                                  .destinationRect = {targetBegin[x], targetBegin[y], targetSize[x], targetSize[y]}},
                                 kBlitMaterialCopy);
        }
}

void TerrainPassMaterials::DrawNormalMap(const TerrainNeighborhood& neighborhood, TerrainData& data)
{
    constexpr float kFullHeight = 65535.0F / Heightmap::kMaxHeight; // the height that a full texel stands for
    const KeepActiveRenderTexture keep;
    Material& material = *m_NormalMapGenMaterial;
    const auto resolution = float(data.GetHeightmap().GetResolution());
    const Vector3f size = data.GetHeightmap().GetSize();
    material.SetVector(s_Size, {1 / resolution, 1 / resolution, 1 / size.x, 1 / size.z});

    // For each tile, the scale and the offset that turn a texel into a height.
    Vector4f tiles[9];
    // Without a border all offsets stay 0, since the height at which the whole terrain lies
    // doesn't change its slopes.
    std::fill(std::begin(tiles), std::end(tiles), Vector4f(size.y * kFullHeight, 0, 0, 0));
    using Neighborhood = TerrainNeighborhood;
    // Only the four sides count. A terrain that touches at a corner alone doesn't bring about a
    // border.
    const bool hasNeighbors = neighborhood[Neighborhood::kLeft] || neighborhood[Neighborhood::kRight] ||
                              neighborhood[Neighborhood::kTop] || neighborhood[Neighborhood::kBottom];
    RenderTexture* const ownHeights = data.GetHeightmap().GetHeightmapTexture();
    RenderTexture* const target =
        hasNeighbors && ownHeights
            ? RenderBufferManager::Get()->GetTempBuffer(ownHeights->GetDataWidth() + 2, ownHeights->GetDataWidth() + 2,
                                                        kFormatNone, Heightmap::GetHeightmapFormat())
            : nullptr;
    if (target)
    {
        RenderTexture* heights[9] = {};
        for (int32_t i = 0; i < 9; ++i)
        {
            const Terrain* const terrain = neighborhood[size_t(i)];
            // Neighbours may lie at another height or have another height range, so each tile gets
            // its own offset and scale. Where a terrain is missing, the border repeats our texels
            // and needs our values.
            tiles[i].y = (terrain ? terrain : neighborhood[Neighborhood::kCenter])->GetPosition().y;
            TerrainData* const neighborData = terrain ? terrain->GetTerrainData() : nullptr;
            if (!neighborData)
                continue;
            tiles[i].x = neighborData->GetHeightmap().GetSize().y * kFullHeight;
            heights[i] = neighborData->GetHeightmap().GetHeightmapTexture();
        }
        DrawHeightsWithBorder(*target, heights);
    }
    material.SetArray(s_Tiles, kShaderPropVector, tiles, 9);
    // Leaves the border out of the result, though the shader can still read it: at a resolution of
    // 5, the coordinates 0 to 1 become 1/7 to 6/7.
    const float inner = target ? resolution / (resolution + 2) : 1, border = target ? 1 / (resolution + 2) : 0;
    Graphics::Blit(target ? target : ownHeights, m_NormalMap, material,
                   {.scale = {inner, inner}, .offset = {border, border}});
    // The target goes back only after the blit has read it. It is null if no border was needed.
    RenderBufferManager::Get()->ReleaseTempBuffer(target);
    m_NormalMap->GenerateMips();
}
