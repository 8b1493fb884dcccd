#pragma once

#include "Modules/Terrain/Trees/PreparedTreePrototype.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector3f.h"

#include <span>

class TerrainData;
class Vector2f;

/// A tree of a terrain. Scripts have the same struct.
struct TreeInstance
{
    static const char* GetTypeString() { return "TreeInstance"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    Vector3f position = Vector3f::kZero; ///< from 0 to 1, over the terrain and its height
    float widthScale = 0;
    float heightScale = 0;
    float rotation = 0; ///< about the y axis, in radians
    ColorRGBA32 color;
    ColorRGBA32 lightmapColor;
    int32_t index = 0; ///< of its prototype, if there is one
    uint32_t runtimeWord = 0;
};
static_assert(sizeof(TreeInstance) == 40);

/// A kind of tree in the form in which scripts choose it.
struct TreePrototype
{
    static const char* GetTypeString() { return "TreePrototype"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<GameObject> prefab;
    float bendFactor = 1;
    int32_t navMeshLod = INT32_MAX;
};

/// Whether trees of this kind can be drawn. If they can't, the message says why; there may also be a message when they
/// can.
bool ValidateTreePrototype(const TreePrototype& prototype, core::string& message);

/// The trees of a terrain, and their kinds. Trees stand on the ground; those over holes are removed.
///
///     trees.SetPrototypes(prototypes);
///     trees.AddTree(tree);
///
/// Everyone may read the lists. Changes through the operations tell those who use the terrain data, and may run
/// scripts. Main thread only.
struct TreeDatabase
{
    explicit TreeDatabase(TerrainData& owner) : m_Owner(owner) {}

    /// Transfers the trees, which are stored among the details of the terrain, without a record of their own.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    // --- Trees ---

    /// Adds a tree. Returns false over a hole, and for a kind that doesn't exist.
    bool AddTree(const TreeInstance& tree);
    /// Removes trees of one kind, or with -1 of all kinds. Place and radius go from 0 to 1, over the terrain. Returns
    /// how many there were.
    int32_t RemoveTrees(const Vector2f& center, float radius, int32_t prototypeIndex);
    void SetTreeInstances(std::span<const TreeInstance> trees, bool snapsToHeightmap);
    /// Replaces a tree by another one of the same kind at the same place. Returns null, or the reason for a refusal.
    /// The index must be valid.
    const char* SetTreeInstance(int32_t index, const TreeInstance& tree);

    /// Removes invalid trees: those over holes, and those of no kind.
    void ValidateTrees();
    /// Called when the ground has changed. Returns false when there are no trees in that place.
    bool SnapTreesToHeightmap();

    // --- Their kinds ---

    void SetPrototypes(const dynamic_array<TreePrototype>& prototypes);
    void RemoveTreePrototype(int32_t index); ///< games can't
    /// Called when prefabs may have changed.
    void RefreshPrototypes();
    /// Prepares the trees again when a head-mounted display has been put on or taken off, since they differ there.
    void FollowDisplay();
    void DestroyMaterialCopies();
    /// Whether the scales of prefabs would make a difference. They didn't count when the data was stored.
    bool NeedUpgradeScaledTreePrototypes() const;
    void UpgradeScaledTreePrototype();

    TerrainData& m_Owner;
    dynamic_array<TreePrototype> m_TreePrototypes;
    dynamic_array<TreeInstance> m_TreeInstances;
    dynamic_array<PreparedTreePrototype> m_PreparedPrototypes; ///< in the same order; not stored
    bool m_StandUpright = false;                               ///< these do, for such a display: see TreeImposter
    bool m_IsLegacy = false;                                   ///< the scales of prefabs don't count

private:
    void SnapTree(TreeInstance& tree) const;
    void PreparePrototype(const TreePrototype& prototype, PreparedTreePrototype& prepared) const;
};
