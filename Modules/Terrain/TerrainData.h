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
    /// Makes the engine's half of a script's object. Its ground is flat, and the smallest that there is.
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

    /// Finds a shader by its name. One that the asset brings along comes before those of the game. Returns null when
    /// there is none.
    Shader* FindShader(core::string_ref name) const;

    /// A factor by which patches seem larger to cameras, for shaders that move the ground.
    const Vector3f& GetPatchBoundsMultiplier() const { return m_PatchBoundsMultiplier; }
    void SetPatchBoundsMultiplier(const Vector3f& multiplier);

    // --- Who uses the data: active terrains, in the order in which they came ---

    const dynamic_array<Terrain*>& GetUsers() const { return m_Users; }
    // These return false when there is nothing to change.
    bool AddUser(Terrain& terrain);
    bool RemoveUser(Terrain& terrain);

    // Scripts run in all of these, and may destroy the data.

    /// Tells of a change. `flags` are TerrainChangedFlags. Terrains hear of it first, then the components beside them.
    /// `ground` has the samples where heights or holes have changed; null stands for all.
    void NotifyUsers(uint32_t flags, const RectInt* ground = nullptr);
    /// Called when a tree was replaced by another one at the same place.
    void NotifyTreeInstanceChanged(int32_t index);
    /// Tells terrains of a change, but no scripts: one of them is in the middle of a change.
    void TellTerrains(uint32_t flags);

    /// Tells scripts that know the data where it has changed, and whether the heights in memory are up to date.
    void InvokeHeightmapChangedCallback(const RectInt& samples, bool synched);
    void InvokeTextureChangedCallback(const char* texture, const RectInt& texels, bool synched);

    /// Ends every change of the ground. Nobody may destroy the data meanwhile.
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
