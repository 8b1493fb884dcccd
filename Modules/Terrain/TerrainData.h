#pragma once

#include "Modules/Terrain/Details/DetailDatabase.h"
#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/Splats/SplatDatabase.h"
#include "Modules/Terrain/TerrainChangedFlags.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <optional>

class Terrain;

/// All that a terrain is made of: its ground, how that is painted, and what stands on it. An asset, which several
/// Terrain components may show.
///
/// Every change ends with a notice to those who use the data, and to scripts. Main thread only.
class TerrainData final : public NamedObject
{
    DECLARE_NATIVE_CLASS(TerrainData, NamedObject, 156)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    static void InitializeClass();
    static void CleanupClass();
    /// The engine's half of what a script has made: the smallest ground there is, and flat.
    static void CreateForScript(ScriptingObjectPtr wrapper);

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;
    void CheckConsistency() override;

    Heightmap& GetHeightmap() { return m_Heightmap; }
    const Heightmap& GetHeightmap() const { return m_Heightmap; }
    SplatDatabase& GetSplatDatabase() { return m_SplatDatabase; }
    DetailDatabase& GetDetailDatabase() { return m_DetailDatabase; }
    const DetailDatabase& GetDetailDatabase() const { return m_DetailDatabase; }
    TreeDatabase& GetTreeDatabase() { return m_TreeDatabase; }
    const TreeDatabase& GetTreeDatabase() const { return m_TreeDatabase; }

    /// Finds a shader by its name: one that the asset brings along, else any that the game has. Null when there is
    /// none.
    Shader* FindShader(core::string_ref name) const;

    /// Patches seem that much larger to cameras, for shaders that move the ground.
    const Vector3f& GetPatchBoundsMultiplier() const { return m_PatchBoundsMultiplier; }
    void SetPatchBoundsMultiplier(const Vector3f& multiplier);

    // --- Who uses the data: active terrains, in the order in which they came ---

    const dynamic_array<Terrain*>& GetUsers() const { return m_Users; }
    // False: it was one already, or none.
    bool AddUser(Terrain& terrain);
    bool RemoveUser(Terrain& terrain);

    // Scripts run in all that follows, and may destroy the data.

    /// `flags` are TerrainChangedFlags. Terrains hear of it first, then the components beside them. `ground` has the
    /// samples where heights or holes are others. Null: all.
    void NotifyUsers(uint32_t flags, const RectInt* ground = nullptr);
    /// The tree is another one, at the same place.
    void NotifyTreeInstanceChanged(int32_t index);
    /// Terrains alone: a script is in the middle of a change.
    void TellTerrains(uint32_t flags);

    /// Tells scripts of a change, besides, if they know the data: where it was, and whether what is in memory is up to
    /// date.
    void InvokeHeightmapChangedCallback(const RectInt& samples, bool synched);
    void InvokeTextureChangedCallback(const char* texture, const RectInt& texels, bool synched);

    /// The end of every change of the ground. Nobody may destroy the data meanwhile.
    struct GroundChange
    {
        uint32_t flags;
        std::optional<RectInt> heights;
        std::optional<RectInt> holes;
        bool isSynched = true;
    };
    void AnnounceGroundChange(const GroundChange& change);

private:
    class KeepAlive;

    ~TerrainData() override = default;

    template <class Function>
    void ForEachUser(Function function);

    SplatDatabase m_SplatDatabase{*this};
    TreeDatabase m_TreeDatabase{*this};
    DetailDatabase m_DetailDatabase{*this, m_TreeDatabase};
    Heightmap m_Heightmap{*this};
    dynamic_array<PPtr<Shader>> m_PreloadShaders;
    dynamic_array<Terrain*> m_Users;
    Vector3f m_PatchBoundsMultiplier = Vector3f::kOne;
};
