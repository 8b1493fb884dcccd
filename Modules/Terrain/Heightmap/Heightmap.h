#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Modules/Terrain/Patches/PatchTree.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/StrideIterator.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/RectInt.h"

#include <span>

class RenderTexture;
class TerrainData;
class TerrainRenderer;
class Texture2D;
class Vector2f;
namespace physx
{
class PxHeightField;
struct PxHeightFieldSample;
} // namespace physx

/// Somebody who builds on the physics' height field of a terrain: a TerrainCollider.
class HeightmapUser
{
public:
    virtual void HeightFieldReplaced(bool isGone) = 0; ///< there is another one, or none. The user has left the list
    virtual void RefreshHeightField() = 0;             ///< its samples have changed
    virtual void TreesChanged() = 0;                   ///< the trees that stand on the terrain have changed

protected:
    ~HeightmapUser() = default;

    ListNode<HeightmapUser> m_HeightmapNode{this};

private:
    friend class Heightmap;
};

/// The ground of a terrain: a square grid of heights, some of whose cells may be holes.
///
///     heightmap.SetResolution(513);
///     heightmap.SetSize({1000, 600, 1000});
///     heightmap.SetHeights({0, 0, 513, 513}, heights, false);
///     heightmap.GetInterpolatedHeight(0.5F, 0.5F);
///
/// x runs along the columns, z (or y, where there are two) along the rows. Samples and cells are counted; interpolated
/// places go from 0 to 1 across the whole grid. Rectangles must lie inside the grid, where nothing else is said.
///
/// Three others have a picture of the ground, which follows each change: cameras draw it in patches (PatchTree), the
/// graphics card has it as textures, and the physics as a height field, which it gets when the first collider asks.
/// Scripts may paint on the textures: heights and holes here follow when they are synchronized.
///
/// Main thread only. Jobs may ask for heights, normals and holes while nobody changes them.
class Heightmap
{
public:
    static constexpr int32_t kMaxHeight = 32766; ///< stored; as high as the scale says

    explicit Heightmap(TerrainData& owner) : m_Owner(owner) {}
    Heightmap(const Heightmap&) = delete;
    ~Heightmap();

    static const char* GetTypeString() { return "Heightmap"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    void CheckConsistency();
    void AwakeFromLoad();
    /// Throws textures and the height field away. Their users hear of it.
    void MainThreadCleanup();

    // --- Size ---

    int32_t GetResolution() const { return m_Resolution; } ///< samples along each side
    /// The way from sample to sample, and as y the height of the highest possible one.
    const Vector3f& GetScale() const { return m_Scale; }
    Vector3f GetSize() const;
    void SetSize(const Vector3f& size);
    /// Finds the resolution that is nearest to what was asked for: 33, 65, 129 and so on.
    static int32_t GetAdjustedSize(int32_t resolution);
    /// Changes the resolution. All becomes flat; holes stay as far as they fit.
    void SetResolution(int32_t resolution);

    // --- Heights, over the terrain's origin. Outside, the border goes on. ---

    std::span<const int16_t> GetSamples() const { return m_Heights; } ///< row after row
    float GetHeight(int32_t x, int32_t y) const;
    float GetInterpolatedHeight(float x, float y) const; ///< on the triangles that are drawn
    /// Reads heights at `origin` and at a place every `step` from there. Rows begin `stride` apart. Bilinear.
    void GetInterpolatedHeights(float* heights, int32_t stride, int32_t columns, int32_t rows, const Vector2f& origin,
                                const Vector2f& step) const;
    Vector3f CalculateNormalSobel(int32_t x, int32_t y) const;
    Vector3f GetInterpolatedNormal(float x, float y) const;
    float GetSteepness(float x, float y) const; ///< in degrees

    /// Sets heights from 0 to 1, row after row. With `delayLOD`, patches are looked at again by SyncHeightmap.
    void SetHeights(const RectInt& samples, const float* heights, bool delayLOD);

    // --- Patches ---

    PatchTree GetPatches() const { return PatchTree(m_Levels); }
    /// The largest distance between the patch and the true heights, as a part of the full height. Infinite when it is
    /// not known yet.
    float GetPatchError(const PatchPlace& patch) const;
    AABB GetPatchBounds(const PatchPlace& patch) const; ///< local
    AABB GetBounds() const { return GetPatchBounds(GetPatches().GetRoot()); }
    std::span<const float> GetMaximumHeightErrors() const { return m_PrecomputedError; }
    std::span<const float> GetMinMaxPatchHeights() const ///< pairs
    {
        return m_MinMaxPatchHeights;
    }

    // These replace the computed values until the resolution changes. A wrong number of them is refused with an error.
    void OverrideMaximumHeightError(std::span<const float> errors);
    void OverrideMinMaxPatchHeights(std::span<const float> heights); ///< pairs

    /// The 17 by 17 corners of a patch, row after row.
    struct PatchVertices
    {
        StrideIterator<Vector3f> positions; ///< local
        StrideIterator<Vector3f> normals;
        StrideIterator<Vector2f> uvs; ///< across the whole terrain
    };
    /// Fills in the vertices of a patch. Normals depend on the terrains around the renderer's, if there is one. The
    /// patch may come from an earlier, larger grid.
    void FillPatchVertices(const PatchVertices& vertices, const PatchPlace& patch,
                           const TerrainRenderer* context) const;

    // --- Holes. Cells count, of which there is one less along each side than samples. ---

    enum HoleSummary : uint8_t
    {
        kHolesDirty = 0, ///< SyncHoles finds out
        kAllHoles = 1,
        kNoHoles = 2,
        kSomeHoles = 3
    };
    bool HasHoles() const;
    bool IsHole(int32_t x, int32_t z) const { return !m_Holes.empty() && m_Holes[GetCellIndex(x, z)] == 0; }
    /// Whether the cell at this place, from 0 to 1, is a hole.
    bool IsHoleAt(float x, float z) const;
    HoleSummary GetHolesLODValue(const PatchPlace& patch) const;
    int32_t CountSolidCellsInPatch(int32_t x, int32_t y) const; ///< of the finest level
    void SetHoles(const RectInt& cells, const bool* solid, bool delayLOD);

    // --- Textures. Made when they are asked for; null when the graphics card can't have them. ---

    enum SyncControl : int32_t
    {
        kSyncNothing, ///< what was painted stays on the texture alone
        kSyncHeightsOnly,
        kSyncHeightsAndLOD
    };
    static GraphicsFormat GetHeightmapFormat();
    static GraphicsFormat GetHolesFormat();
    static constexpr GraphicsFormat GetCompressedHolesFormat() { return kFormatBC3_UNorm; }

    RenderTexture* GetHeightmapTexture();
    void CopyActiveRenderTextureToHeightmap(const RectInt& source, int32_t x, int32_t y, SyncControl sync);
    /// Called when somebody has painted on the heights.
    void DirtyHeightmapRegion(const RectInt& samples, SyncControl sync);
    void SyncHeightmap();

    Texture2D* GetCompressedHolesTexture();
    RenderTexture* GetHolesTexture();
    bool IsHolesTextureCompressed() const { return m_IsHolesTextureCompressed; } ///< which of the two is up to date
    bool GetEnableHolesTextureCompression() const { return m_EnableHolesTextureCompression; }
    void SetHolesTextureCompression(bool enable);
    void CopyActiveRenderTextureToHoles(const RectInt& source, int32_t x, int32_t z, bool delayed);
    void DirtyHolesRegion(const RectInt& cells, bool delayed);
    void SyncHoles();

    // --- Physics ---

    /// The height field of the physics, which is made when it is asked for. Null without physics, and when the stored
    /// data makes no ground.
    physx::PxHeightField* GetPhysicsHeightField();
    /// Makes another height field, whose holes are closed. The caller releases it.
    physx::PxHeightField* CreateHeightFieldWithoutHoles() const { return CreateHeightField(false); }
    void AddUser(HeightmapUser& user) { m_Users.PushBack(user.m_HeightmapNode); }
    void TellUsersOfTrees();

private:
    /// Patches whose errors must be computed again, and the ground under the finest of them.
    struct DirtyPatches
    {
        dynamic_array<PatchPlace> places{kMemTempAlloc}; // children before their parents
        RectInt area;
    };
    template <class Function>
    DirtyPatches CollectPatches(int32_t areaSize, Function isDirty) const;
    DirtyPatches GetPatchesWithoutError() const;
    DirtyPatches GetPatchesWithDirtyHoles() const;

    void SetLevels(int32_t levels);
    void TransposeHeights();
    int16_t GetClampedSample(int32_t x, int32_t y) const;
    size_t GetSampleIndex(int32_t x, int32_t y) const { return size_t(y) * size_t(m_Resolution) + size_t(x); }
    size_t GetCellIndex(int32_t x, int32_t z) const { return size_t(z) * size_t(m_Resolution - 1) + size_t(x); }

    float ComputeMaximumHeightError(const PatchPlace& patch) const;
    void UpdatePatchMinMax(const PatchPlace& patch);
    void UpdatePatchErrors(const RectInt& samples, bool delayLOD);
    void ForgetPatchErrors(const RectInt& samples);
    void Override(dynamic_array<float>& table, const dynamic_array<float>& original, std::span<const float> values,
                  const char* refusal);
    template <class Function>
    void ForEachTouchedPatch(const RectInt& samples, Function function) const;
    float GetHeightWithNeighbors(int32_t x, int32_t z, const TerrainRenderer* context) const;
    Vector3f ComputeSampleNormalWithNeighbors(int32_t x, int32_t z, const TerrainRenderer* context) const;
    void ReadPendingHeights(const RectInt& samples);

    void EnsureHoles();
    void ResizeHoles(int32_t oldCells);
    void DropHoles();
    HoleSummary ComputeHoleSummary(const PatchPlace& patch) const;
    void UpdateHolesLOD(const RectInt& cells);
    void MarkHolesDirty(const RectInt& cells);
    template <class Function>
    void ForEachPatchWithCells(const RectInt& cells, Function function) const;
    void ReadPendingHoles(const RectInt& cells);

    void DestroyTextures();
    void DestroyHeightmapTexture();
    void DestroyHolesTextures();
    void RequestCompressedHoles(bool report);
    Texture2D* CreateHolesImage(int32_t size, GraphicsFormat format) const;
    void ReadbackHeightmapRegion(const RectInt& samples);
    void ReadbackHolesRegion(const RectInt& cells);

    physx::PxHeightFieldSample GetPhysicsSample(int32_t x, int32_t z, bool withHoles) const;
    physx::PxHeightField* CreateHeightField(bool withHoles) const;
    /// Deletes the physics' height field. It is made again when somebody asks for it.
    void ReplacePhysicsHeightField(bool isGone);
    void UpdatePhysicsRegion(const RectInt& samples);

    TerrainData& m_Owner;

    // These are stored. Rows run along x.
    dynamic_array<int16_t> m_Heights{kMemTerrain};
    dynamic_array<uint8_t> m_Holes{kMemTerrain};    // a cell each, 0 for a hole; or none at all
    dynamic_array<uint8_t> m_HolesLOD{kMemTerrain}; // a patch each: HoleSummary, whose bits add up
    bool m_EnableHolesTextureCompression = true;
    dynamic_array<float> m_PrecomputedError{kMemTerrain};   // a patch each
    dynamic_array<float> m_MinMaxPatchHeights{kMemTerrain}; // two for each patch
    int32_t m_Resolution = 0;                               // 16 * 2^levels + 1
    int32_t m_Levels = 0;
    Vector3f m_Scale = Vector3f::kOne;

    dynamic_array<float> m_ErrorOverride{kMemTerrain}; // or empty, as the next one
    dynamic_array<float> m_MinMaxOverride{kMemTerrain};

    OwnedObject<RenderTexture> m_HeightmapTexture;
    OwnedObject<RenderTexture> m_HolesTexture;
    OwnedObject<Texture2D> m_CompressedHolesTexture;
    bool m_AreHeightsAwaitingReadback = false; // the texture has newer ones
    bool m_AreHolesAwaitingReadback = false;
    bool m_IsHolesTextureCompressed = false;

    IntrusiveList<HeightmapUser> m_Users;
    physx::PxHeightField* m_PhysicsHeightField = nullptr;
};
