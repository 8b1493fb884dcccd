#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Shader.h"

// How terrain data is stored: fields in their order in files, and what earlier versions had instead.

template <class TransferFunction>
void TerrainData::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_SplatDatabase, "m_SplatDatabase", kMetaHidden);
    transfer.Transfer(m_DetailDatabase, "m_DetailDatabase", kMetaHidden);
    transfer.Transfer(m_Heightmap, "m_Heightmap", kMetaHidden);
    transfer.Transfer(m_PreloadShaders, "m_PreloadShaders", kMetaHidden);
}

// --- The ground ---

template <class TransferFunction>
void Heightmap::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(5);
    transfer.Transfer(m_Heights, "m_Heights", kMetaNotInJSON);
    transfer.Transfer(m_Holes, "m_Holes", kMetaNotInJSON);
    transfer.Transfer(m_HolesLOD, "m_HolesLOD", kMetaNotInJSON);
    transfer.Transfer(m_EnableHolesTextureCompression, "m_EnableHolesTextureCompression");
    transfer.Align();
    transfer.Transfer(m_PrecomputedError, "m_PrecomputedError", kMetaNotInJSON);
    transfer.Transfer(m_MinMaxPatchHeights, "m_MinMaxPatchHeights", kMetaNotInJSON);
    transfer.Transfer(m_Resolution, "m_Resolution");
    if (transfer.IsVersionSmallerOrEqual(3))
    {
        int32_t width = 0;
        transfer.Transfer(width, "m_Width");
        m_Resolution = width;
    }
    transfer.Transfer(m_Levels, "m_Levels");
    transfer.Transfer(m_Scale, "m_Scale");
    if (transfer.IsVersionSmallerOrEqual(2))
        TransposeHeights();
    if (transfer.IsVersionSmallerOrEqual(1))
        m_PrecomputedError.clear(); // CheckConsistency works out new ones
}

// --- Its paint ---

template <class TransferFunction>
void SplatPrototype::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(texture, "texture");
    transfer.Transfer(normalMap, "normalMap");
    transfer.Transfer(tileSize, "tileSize");
    transfer.Transfer(tileOffset, "tileOffset");
    transfer.Transfer(specularMetallic, "specularMetallic");
    transfer.Transfer(smoothness, "smoothness");
}

template <class TransferFunction>
void SplatDatabase::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    if (transfer.IsVersionSmallerOrEqual(1))
        transfer.Transfer(m_Splats, "m_Splats");
    else
        transfer.Transfer(m_TerrainLayers, "m_TerrainLayers");
    transfer.Transfer(m_AlphaTextures, "m_AlphaTextures");
    transfer.Transfer(m_AlphamapResolution, "m_AlphamapResolution");
    transfer.Transfer(m_BaseMapResolution, "m_BaseMapResolution");
    if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
        m_IsClone = transfer.HasFlag(kTransferWithoutCallbacks);
}

// --- What grows there ---

template <class TransferFunction>
void DetailPatch::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(layerIndices, "layerIndices");
    transfer.Transfer(coverage, "coverage");
    if (transfer.IsVersionSmallerOrEqual(1))
        transfer.Transfer(coverage, "numberOfObjects");
}

template <class TransferFunction>
void DetailPrototype::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(prototype, "prototype");
    transfer.Transfer(prototypeTexture, "prototypeTexture");
    transfer.Transfer(minWidth, "minWidth");
    transfer.Transfer(maxWidth, "maxWidth");
    transfer.Transfer(minHeight, "minHeight");
    transfer.Transfer(maxHeight, "maxHeight");
    transfer.Transfer(noiseSeed, "noiseSeed");
    transfer.Transfer(noiseSpread, "noiseSpread");
    transfer.Transfer(holeTestRadius, "holeTestRadius");
    transfer.Transfer(density, "density");
    transfer.Transfer(healthyColor, "healthyColor");
    transfer.Transfer(dryColor, "dryColor");
    TransferEnum(transfer, renderMode, "renderMode");
    transfer.Transfer(usePrototypeMesh, "usePrototypeMesh");
    transfer.Transfer(useInstancing, "useInstancing");
    transfer.Transfer(useDensityScaling, "useDensityScaling");
    transfer.Transfer(alignToGround, "alignToGround");
    transfer.Transfer(positionJitter, "positionJitter");
    transfer.Transfer(targetCoverage, "targetCoverage");
    if (transfer.IsVersionEqual(1))
        usePrototypeMesh =
            Object::IDToPointerForRead(prototype.GetInstanceID(), transfer.HasFlag(kTransferThreaded)) ? 1 : 0;
}

template <class TransferFunction>
void TreeInstance::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(position, "position");
    transfer.Transfer(widthScale, "widthScale");
    transfer.Transfer(heightScale, "heightScale");
    transfer.Transfer(rotation, "rotation");
    transfer.Transfer(color, "color");
    transfer.Transfer(lightmapColor, "lightmapColor");
    transfer.Transfer(index, "index");
}

template <class TransferFunction>
void TreePrototype::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(prefab, "prefab");
    transfer.Transfer(bendFactor, "bendFactor");
    transfer.Transfer(navMeshLod, "navMeshLod");
}

template <class TransferFunction>
void TreeDatabase::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_TreeInstances, "m_TreeInstances", kMetaNotInJSON);
    transfer.Transfer(m_TreePrototypes, "m_TreePrototypes");
    if (transfer.IsVersionSmallerOrEqual(1))
        m_IsLegacy = true;
}

template <class TransferFunction>
void DetailDatabase::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(4);
    transfer.Transfer(m_Patches, "m_Patches", kMetaNotInJSON);
    transfer.Transfer(m_DetailPrototypes, "m_DetailPrototypes");
    transfer.Transfer(m_PatchCount, "m_PatchCount");
    transfer.Transfer(m_PatchSamples, "m_PatchSamples");
    transfer.Transfer(m_WavingGrassTint, "WavingGrassTint");
    transfer.Transfer(m_WavingGrassStrength, "m_WavingGrassStrength");
    transfer.Transfer(m_WavingGrassAmount, "m_WavingGrassAmount");
    transfer.Transfer(m_WavingGrassSpeed, "m_WavingGrassSpeed");
    TransferEnum(transfer, m_DetailScatterMode, "m_DetailScatterMode");
    m_TreeDatabase.Transfer(transfer);
    transfer.Transfer(m_PreloadTextureAtlasData, "m_PreloadTextureAtlasData");
    transfer.Transfer(m_DefaultShaders[0], "m_DefaultShaders[0]");
    transfer.Transfer(m_DefaultShaders[1], "m_DefaultShaders[1]");
    transfer.Transfer(m_DefaultShaders[2], "m_DefaultShaders[2]");
    if (transfer.IsVersionSmallerOrEqual(3))
        m_DetailScatterMode = kDetailScatterInstanceCount;
}

IMPLEMENT_OBJECT_TRANSFER(TerrainData)
