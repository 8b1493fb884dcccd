/*
 * Changes the list of trees while keeping its rules: positions lie from 0 to 1, prototypes exist,
 * and no tree stands over a hole. Operations that scripts call report the change of the terrain
 * data first and notify its users last, when the list is complete. ValidateTrees and
 * SnapTreesToHeightmap tell nobody, so their callers have to.
 */
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>

/// Moves a position into the terrain. Invalid numbers count as 0.
static void ClampToTerrain(Vector3f& position)
{
    // Written as "greater than 0" because that is false for what isn't a number.
    for (int i = 0; i < 3; ++i)
        position[i] = position[i] > 0 ? std::min(position[i], 1.0F) : 0;
}

void TreeDatabase::SnapTree(TreeInstance& tree) const
{
    const Heightmap& ground = m_Owner.GetHeightmap();
    const float height = ground.GetScale().y;
    // Heights are stored as parts of the terrain's height: 30 on a terrain of 120 gives 0.25. A
    // terrain without height would divide by 0.
    tree.position.y = height != 0 ? ground.GetInterpolatedHeight(tree.position.x, tree.position.z) / height : 0;
}

bool TreeDatabase::AddTree(const TreeInstance& tree)
{
    // As an unsigned number, a negative index is huge, so one comparison refuses both ends.
    if (uint32_t(tree.index) >= m_TreePrototypes.size())
    {
        LogError("Cannot add tree instance: invalid prototype index %d", tree.index);
        return false;
    }
    if (m_Owner.GetHeightmap().IsHoleAt(tree.position.x, tree.position.z))
        return false;
    TreeInstance& added = m_TreeInstances.emplace_back(tree);
    // Comes before SnapTree, which reads the ground at x and z.
    ClampToTerrain(added.position);
    SnapTree(added);
    ReportObjectChanged(&m_Owner);
    m_Owner.NotifyUsers(kTreeInstancesChanged);
    return true;
}

int32_t TreeDatabase::RemoveTrees(const Vector2f& center, float radius, int32_t prototypeIndex)
{
    constexpr int32_t kAll = -1;
    const auto isRemoved = [&](const TreeInstance& tree)
    {
        const float x = tree.position.x - center.x, z = tree.position.z - center.y;
        // Trees exactly on the circle are removed, too, as are those whose distance isn't a
        // number.
        return (prototypeIndex == kAll || tree.index == prototypeIndex) && !(x * x + z * z > radius * radius);
    };
    const auto count = int32_t(erase_if(m_TreeInstances, isRemoved));
    if (count == 0)
        return 0;
    ReportObjectChanged(&m_Owner);
    m_Owner.NotifyUsers(kTreeInstancesChanged);
    return count;
}

void TreeDatabase::SetTreeInstances(std::span<const TreeInstance> trees, bool snapsToHeightmap)
{
    m_TreeInstances.assign(trees.data(), trees.data() + trees.size());
    if (snapsToHeightmap)
        for (TreeInstance& tree : m_TreeInstances)
            SnapTree(tree);
    // Heights that weren't snapped stay as given, apart from being clamped.
    ValidateTrees();
    ReportObjectChanged(&m_Owner);
    m_Owner.NotifyUsers(kTreeInstancesChanged);
}

const char* TreeDatabase::SetTreeInstance(int32_t index, const TreeInstance& tree)
{
    TreeInstance& stored = m_TreeInstances[size_t(index)];
    if (tree.index != stored.index)
        return "Cannot change the tree prototype.";
    if (tree.position != stored.position)
        return "Cannot change the tree position.";
    stored = tree;
    ReportObjectChanged(&m_Owner);
    // Kind and place are the same as before, so users hear of this one tree only, not of a new
    // list.
    m_Owner.NotifyTreeInstanceChanged(index);
    return nullptr;
}

void TreeDatabase::ValidateTrees()
{
    for (TreeInstance& tree : m_TreeInstances)
        ClampToTerrain(tree.position);
    dynamic_array<int32_t> missing(kMemTempAlloc);
    const auto isInvalid = [&](const TreeInstance& tree)
    {
        if (uint32_t(tree.index) < m_TreePrototypes.size())
            return m_Owner.GetHeightmap().IsHoleAt(tree.position.x, tree.position.z);
        // Collected for the messages below, which come once for each kind: 7, -1, 7 and 5 give
        // errors for 5 and 7. Trees with a negative index go silently.
        missing.push_back(tree.index);
        return true;
    };
    erase_if(m_TreeInstances, isInvalid);

    std::sort(missing.begin(), missing.end());
    missing.erase(std::unique(missing.begin(), missing.end()), missing.end());
    for (const int32_t index : missing)
        if (index >= 0)
            LogErrorObject(m_Owner.GetInstanceID(), "Tree removed: invalid prototype %d", index);
}

bool TreeDatabase::SnapTreesToHeightmap()
{
    const size_t count = m_TreeInstances.size();
    bool haveMoved = false;
    for (TreeInstance& tree : m_TreeInstances)
    {
        const float before = tree.position.y;
        SnapTree(tree);
        haveMoved |= tree.position.y != before;
    }
    ValidateTrees();
    // A tree removed over a new hole counts as a change, even if no other tree has moved.
    return haveMoved || m_TreeInstances.size() != count;
}
