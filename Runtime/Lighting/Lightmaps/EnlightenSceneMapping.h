#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Lighting/Lightmaps/LightmapIndexShift.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector4f.h"

// All indices may also be -1, which stands for none.

/// A renderer whose light is worked out while the game runs.
struct EnlightenRendererInformation
{
    static const char* GetTypeString() { return "EnlightenRendererInformation"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<Object> renderer;
    Vector4f dynamicLightmapSTInSystem = {0, 0, 0, 0}; ///< its place among the system's texture coordinates
    int32_t systemId = 0;
    Hash128 instanceHash;
    ColorRGBAf emissive = {0, 0, 0, 0}; ///< set while the game runs
};

/// Renderers whose light is worked out together: those from `rendererIndex` on.
struct EnlightenSystemInformation
{
    static const char* GetTypeString() { return "EnlightenSystemInformation"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t rendererIndex = 0;
    uint32_t rendererSize = 0;
    int32_t atlasIndex = 0;
    int32_t atlasOffsetX = 0;
    int32_t atlasOffsetY = 0;
    Hash128 inputSystemHash; ///< by these two, its precomputed data are found
    Hash128 radiositySystemHash;
};

/// A texture with the light of several systems.
struct EnlightenSystemAtlasInformation
{
    static const char* GetTypeString() { return "EnlightenSystemAtlasInformation"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t atlasSize = 0;
    Hash128 atlasHash;
    int32_t firstSystemId = 0;
};

/// A terrain, which is a grid of systems: row by row, from the first on.
struct EnlightenTerrainChunksInformation
{
    static const char* GetTypeString() { return "EnlightenTerrainChunksInformation"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t firstSystemId = 0;
    int32_t numChunksInX = 0;
    int32_t numChunksInY = 0;
};

/// The renderers that take part in the global illumination that is computed while the game runs, and where their data
/// lie. Scenes that are loaded together have one such table:
///
///     mapping.AppendScene(scene, itsMapping);
///     if (const EnlightenRendererInformation* found = mapping.FindRendererInformation(renderer->GetInstanceID()))
///
/// Finding a renderer is quick; all else looks through the lists.
struct EnlightenSceneMapping
{
    static const char* GetTypeString() { return "EnlightenSceneMapping"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool IsEmpty() const { return m_Systems.empty() && m_Probesets.empty(); }

    // Questions. The answer is null for what is not there, unless the comment says otherwise.

    const EnlightenRendererInformation* FindRendererInformation(int32_t rendererID) const;
    /// Returns zero for unknown renderers.
    Hash128 GetInputSystemHashOfRenderer(int32_t rendererID) const;
    /// The first renderer of the system.
    const EnlightenRendererInformation* GetRendererOfSystem(int32_t system) const;
    uint32_t GetRendererCountOfSystem(int32_t system) const;
    int32_t FindSystemIndex(const Hash128& inputHash) const; ///< or -1
    const EnlightenSystemInformation* FindSystem(const Hash128& inputHash) const;
    const EnlightenSystemAtlasInformation* GetAtlasOfSystem(const EnlightenSystemInformation* system) const;
    const EnlightenSystemAtlasInformation* FindAtlasOfSystemHash(const Hash128& inputHash) const;
    void GetRadiositySystemHashes(dynamic_array<Hash128>& hashes) const;
    const dynamic_array<Hash128>& GetProbesetHashes() const { return m_Probesets; }

    /// Finds the terrain by the first of its systems. Returns null for other systems, and when it is no terrain's.
    const EnlightenTerrainChunksInformation* FindTerrainChunksOfSystem(const Hash128& inputHash) const;
    const EnlightenTerrainChunksInformation* FindTerrainChunksOfRenderer(int32_t rendererID) const;
    /// Finds the part of the terrain that the system covers: scale, then offset. Returns false when it covers none.
    bool GetTerrainChunkScaleOffset(int32_t rendererID, const Hash128& inputHash, Vector4f& scaleOffset) const;

    // Changes

    /// Does nothing for unknown renderers.
    void SetRendererEmissive(int32_t rendererID, const ColorRGBAf& color);
    /// Makes all present data belong to the scene.
    void InitSceneRanges(int32_t sceneHandle);
    void AppendScene(int32_t sceneHandle, const EnlightenSceneMapping& other);
    /// Returns -1 when nothing is known to be the scene's.
    int32_t FindSceneRange(int32_t sceneHandle) const;
    /// Returns how the real-time lightmaps of all renderers move.
    LightmapIndexShift RemoveScene(int32_t range);
    /// Makes the first scene's part the second's.
    void GiveSceneTo(int32_t sceneHandle, int32_t newSceneHandle);

    dynamic_array<EnlightenRendererInformation> m_Renderers;
    dynamic_array<EnlightenSystemInformation> m_Systems;
    dynamic_array<Hash128> m_Probesets;
    dynamic_array<EnlightenSystemAtlasInformation> m_SystemAtlases;
    dynamic_array<EnlightenTerrainChunksInformation> m_TerrainChunks;

private:
    struct Part
    {
        int32_t first;
        int32_t count;
    };
    struct SceneParts
    {
        int32_t sceneHandle;
        Part renderers, systems, probesets, atlases, terrains;
    };

    void DropWhatDoesNotFit();
    void RebuildRendererIndex();
    int32_t FindRendererIndex(int32_t rendererID) const;

    dynamic_array<SceneParts> m_SceneRanges;
    dynamic_array<std::pair<int32_t, int32_t>> m_RendererIndex; // instance IDs, ascending, with the place of each
};

/// Where a renderer's texture coordinates lead in its system's lightmap. Some renderers apply a scale and an offset of
/// their own before: those are taken out.
Vector4f GetRealtimeLightmapScaleOffset(const EnlightenRendererInformation& information,
                                        const Vector4f* ownScaleOffset = nullptr);
