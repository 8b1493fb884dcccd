#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Modules/Terrain/Trees/TreeDatabase.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/RectInt.h"

#include <optional>

class Shader;
class Vector2f;

/// The meaning of the numbers in detail patches.
enum DetailScatterMode : int32_t
{
    kDetailScatterCoverage,      ///< how much of the ground is covered, up to 255
    kDetailScatterInstanceCount, ///< how many there are, up to 16
};

enum DetailRenderMode : int32_t
{
    kDetailGrassBillboard, ///< turns to the camera
    kDetailVertexLit,
    kDetailGrass,
};

/// The amounts of each kind of detail in one square of the terrain.
struct DetailPatch
{
    static const char* GetTypeString() { return "DetailPatch"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool isDirty = false;                             ///< renderers have not seen the last changes
    uint32_t groundVersion = 0;                       ///< another number: other heights or holes under it
    dynamic_array<uint8_t> layerIndices{kMemTerrain}; ///< the prototypes that there are
    dynamic_array<uint8_t> coverage{kMemTerrain};     ///< the samples of the first of them, row after row, then others
};

/// A kind of grass, or of small things.
struct DetailPrototype
{
    static const char* GetTypeString() { return "DetailPrototype"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<GameObject> prototype;
    PPtr<Texture2D> prototypeTexture;
    float minWidth = 1, maxWidth = 2;
    float minHeight = 1, maxHeight = 2;
    int32_t noiseSeed = 0;
    float noiseSpread = 0.1F;
    float density = 1;
    float holeTestRadius = 0;
    ColorRGBAf healthyColor = {67 / 255.0F, 249 / 255.0F, 42 / 255.0F, 1};
    ColorRGBAf dryColor = {205 / 255.0F, 188 / 255.0F, 26 / 255.0F, 1};
    DetailRenderMode renderMode = kDetailGrass;
    int32_t usePrototypeMesh = 0;
    int32_t useInstancing = 0;
    int32_t useDensityScaling = 1;
    float alignToGround = 0;
    float positionJitter = 0.33F;
    float targetCoverage = 1;

    // The geometry for those who draw it: a card with the texture, or the prototype's mesh.
    dynamic_array<Vector3f> vertices{kMemTerrain};
    dynamic_array<Vector3f> normals{kMemTerrain};
    dynamic_array<Vector2f> uvs{kMemTerrain};
    dynamic_array<ColorRGBA32> colors{kMemTerrain};
    dynamic_array<uint16_t> triangles{kMemTerrain};
    MinMaxAABB bounds; ///< empty when it can't be drawn

    void ClearGeometry();
    /// How far a thing one metre wide keeps away from holes, in metres.
    float GetHoleReach() const;
};

/// Whether details of this kind can be drawn. If they can't, the message says why.
bool ValidateDetailPrototype(const DetailPrototype& prototype, core::string& message);

/// The place of a detail in the form that scripts have.
struct DetailInstanceTransform
{
    Vector3f position;
    float horizontalScale;
    float verticalScale;
    float rotation; ///< about the y axis, in radians
};

/// What grows on a terrain, and lies around there: a square grid of patches, each of which has a square grid of samples
/// for every kind of detail in it.
///
///     details.SetDetailPrototypes(kinds);
///     details.SetDetailResolution(32, 16);
///     details.SetLayers({0, 0, 512, 512}, 0, amounts);
///
/// Rectangles count samples, across all patches; what lies outside is left out. All textures of details are in one
/// atlas. Changes tell those who use the terrain data, and may run scripts. Main thread only.
struct DetailDatabase
{
    DetailDatabase(TerrainData& owner, TreeDatabase& trees) : m_Owner(owner), m_TreeDatabase(trees) {}

    static const char* GetTypeString() { return "DetailDatabase"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    void AwakeFromLoad() { RefreshPrototypes(); }
    void MainThreadCleanup() { m_AtlasTexture.Reset(); }
    /// Repairs stored data. Patches that don't fit become empty, and details without a prototype go.
    void CheckConsistency();

    // --- Where there is how much ---

    int32_t GetResolution() const { return m_PatchCount * m_PatchSamples; } ///< samples along each side
    int32_t GetLargestAmount() const { return m_DetailScatterMode == kDetailScatterCoverage ? 255 : 16; }
    /// These remove all details, unless the mode is the one that there is already.
    void SetDetailResolution(int32_t patchCount, int32_t patchSamples);
    void SetDetailScatterMode(DetailScatterMode mode);

    /// Lists the prototypes that there are in the rectangle, lowest first.
    dynamic_array<int32_t> GetSupportedLayers(const RectInt& samples) const;
    /// Reads the amounts of a prototype, row after row. Where there is nothing of it, `amounts` stay as they are.
    void GetLayer(const RectInt& samples, int32_t prototype, int32_t* amounts) const;
    void SetLayers(const RectInt& samples, int32_t prototype, const int32_t* amounts);
    void ResetDirtyDetails();
    /// Makes renderers rebuild the patches on these samples of the heightmap. Null stands for all patches.
    void GroundChanged(const RectInt* samples);

    /// Computes the places at which details are drawn, over the terrain's origin. Returns the box around them.
    AABB ComputeDetailInstanceTransforms(int32_t patchX, int32_t patchY, int32_t prototype, float density,
                                         dynamic_array<DetailInstanceTransform>& transforms) const;
    /// The number of details on ground that is fully covered.
    float ComputeDetailCoverage(int32_t prototype) const;

    // --- Their kinds ---

    void SetDetailPrototypes(const dynamic_array<DetailPrototype>& prototypes);
    void RemoveDetailPrototype(int32_t index); ///< games can't
    /// Called when prefabs and textures may have changed.
    void RefreshPrototypes();
    void RefreshPrototypesIfDirty()
    {
        if (m_PrototypesDirty)
            RefreshPrototypes();
    }
    /// The time by which the wind has moved on, for all cameras. It follows the game's time, however often it is
    /// updated.
    double GetWavingTime() const { return m_WavingTime; }
    void UpdateWavingTime();
    Texture2D* GetAtlasTexture() const { return m_AtlasTexture; }
    Shader* GetDefaultShader(DetailRenderMode mode) const;

    TerrainData& m_Owner;
    TreeDatabase& m_TreeDatabase; ///< stored here
    dynamic_array<DetailPatch> m_Patches{kMemTerrain};
    dynamic_array<DetailPrototype> m_DetailPrototypes{kMemTerrain};
    int32_t m_PatchCount = 0;    ///< along each side of the terrain
    int32_t m_PatchSamples = 32; ///< along each side of a patch
    DetailScatterMode m_DetailScatterMode = kDetailScatterCoverage;
    ColorRGBAf m_WavingGrassTint = {0.7F, 0.6F, 0.5F, 0};
    float m_WavingGrassStrength = 0.5F;
    float m_WavingGrassAmount = 0.5F;
    float m_WavingGrassSpeed = 0.5F;
    dynamic_array<PPtr<Texture2D>> m_PreloadTextureAtlasData{kMemTerrain}; ///< one for each prototype, until it awakes
    PPtr<Shader> m_DefaultShaders[3];                                      ///< by DetailRenderMode

private:
    template <class Function>
    void ForEachPatch(const RectInt& samples, Function function) const;
    void ClearPatches();
    dynamic_array<Texture2D*> SetupPrototypeGeometry();

    OwnedObject<Texture2D> m_AtlasTexture;
    bool m_PrototypesDirty = true;
    double m_WavingTime = 0;
    std::optional<double> m_LastTime; // the game's time at the last update
};
