/*
 * Holds the detail data of a terrain as plain values, with the functions that pass them to a
 * serializer. DetailDatabase hands over its patches and prototypes as arrays, whose elements have
 * Transfer functions of their own, and lets the tree database add its fields in between. The
 * strings and the order of the calls make up the stored layout, so changing either changes the
 * data that is read and written.
 */
#pragma once

#include "Modules/Terrain/TreeDatabase.h"
#include "Runtime/Math/ColorRGBAf.h"

// Declarations are enough, since both types appear here just as arguments of PPtr.
class Shader;
class Texture2D;

/// How much there is of each kind of detail, in one square of the terrain.
struct DetailPatch
{
    static const char* GetTypeString() { return "DetailPatch"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(layerIndices, "layerIndices");
        transfer.Transfer(coverage, "coverage");
    }

    // An entry is one byte, so a patch can name prototypes 0 to 255 and no others.
    dynamic_array<uint8_t> layerIndices;
    // Holds one block of samples for each entry of layerIndices, in the same order. With 32
    // samples a side and two layers, that is 2 * 32 * 32 = 2048 bytes.
    dynamic_array<uint8_t> coverage;
};

/// A kind of grass, or of small things.
struct DetailPrototype
{
    static const char* GetTypeString() { return "DetailPrototype"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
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
        transfer.Transfer(renderMode, "renderMode");
        transfer.Transfer(usePrototypeMesh, "usePrototypeMesh");
        transfer.Transfer(useInstancing, "useInstancing");
        transfer.Transfer(useDensityScaling, "useDensityScaling");
        transfer.Transfer(alignToGround, "alignToGround");
        transfer.Transfer(positionJitter, "positionJitter");
        transfer.Transfer(targetCoverage, "targetCoverage");
    }

    PPtr<GameObject> prototype;
    PPtr<Texture2D> prototypeTexture;
    float minWidth = 1, maxWidth = 2;
    float minHeight = 1, maxHeight = 2;
    int32_t noiseSeed = 0;
    float noiseSpread = 0.1F;
    float holeTestRadius = 0;
    float density = 1;
    // Dividing by 255.0F brings byte colours into the range 0 to 1: 67 becomes about 0.263.
    ColorRGBAf healthyColor = {67 / 255.0F, 249 / 255.0F, 42 / 255.0F, 1};
    ColorRGBAf dryColor = {205 / 255.0F, 188 / 255.0F, 26 / 255.0F, 1};
    int32_t renderMode = 2;
    // These switches are 32-bit integers and not bool, which gives each of them four bytes.
    int32_t usePrototypeMesh = 0;
    int32_t useInstancing = 0;
    int32_t useDensityScaling = 1;
    float alignToGround = 0;
    float positionJitter = 0.33F;
    float targetCoverage = 1;
};

/// What grows on a terrain, and lies around there.
///
/// Provisional: nobody draws it yet.
struct DetailDatabase
{
    static const char* GetTypeString() { return "DetailDatabase"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(4);
        transfer.Transfer(m_Patches, "m_Patches", kMetaNotInJSON);
        transfer.Transfer(m_DetailPrototypes, "m_DetailPrototypes");
        transfer.Transfer(m_PatchCount, "m_PatchCount");
        transfer.Transfer(m_PatchSamples, "m_PatchSamples");
        // The stored name has no m_ in front, unlike the member. Making them alike would rename
        // the stored field.
        transfer.Transfer(m_WavingGrassTint, "WavingGrassTint");
        transfer.Transfer(m_WavingGrassStrength, "m_WavingGrassStrength");
        transfer.Transfer(m_WavingGrassAmount, "m_WavingGrassAmount");
        transfer.Transfer(m_WavingGrassSpeed, "m_WavingGrassSpeed");
        transfer.Transfer(m_DetailScatterMode, "m_DetailScatterMode");
        // Called directly and without a name, so the tree fields land on the same level as the
        // ones around them, not in a nested block.
        m_Trees.Transfer(transfer);
        transfer.Transfer(m_PreloadTextureAtlasData, "m_PreloadTextureAtlasData");
        // The three shaders are separate fields whose names contain the brackets, not one array
        // field.
        transfer.Transfer(m_DefaultShaders[0], "m_DefaultShaders[0]");
        transfer.Transfer(m_DefaultShaders[1], "m_DefaultShaders[1]");
        transfer.Transfer(m_DefaultShaders[2], "m_DefaultShaders[2]");
    }

    dynamic_array<DetailPatch> m_Patches;
    dynamic_array<DetailPrototype> m_DetailPrototypes;
    int32_t m_PatchCount = 0; ///< along each side, as is the next one
    // With 16 patches of 32 samples a side, the terrain has 512 samples a side and m_Patches has
    // 256 entries.
    int32_t m_PatchSamples = 32;
    ColorRGBAf m_WavingGrassTint = {0.7F, 0.6F, 0.5F, 0};
    float m_WavingGrassStrength = 0.5F;
    float m_WavingGrassAmount = 0.5F;
    float m_WavingGrassSpeed = 0.5F;
    int32_t m_DetailScatterMode = 0;
    TreeDatabase m_Trees;
    dynamic_array<PPtr<Texture2D>> m_PreloadTextureAtlasData;
    PPtr<Shader> m_DefaultShaders[3];
};
