#include "Modules/TerrainPhysics/TerrainCollider.h"

#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Terrain/TerrainChangedFlags.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>
#include <xxhash.h>

REGISTER_NATIVE_CLASS(TerrainCollider, "TerrainPhysics", {.initialize = &TerrainCollider::InitializeClass})

void TerrainCollider::InitializeClass()
{
    GetMessageHandler().Register<TerrainCollider, &TerrainCollider::OnTerrainChanged>(kOnTerrainChanged);
}

template <class TransferFunction>
void TerrainCollider::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Align();
    transfer.Transfer(m_TerrainData, "m_TerrainData");
    transfer.Transfer(m_EnableTreeColliders, "m_EnableTreeColliders");
}
IMPLEMENT_OBJECT_TRANSFER(TerrainCollider)

void TerrainCollider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    const bool hadShape = m_Shape;
    Super::AwakeFromLoad(mode);
    if (hadShape && m_Shape) // its terrain data may have been replaced
        Create(nullptr);
}

void TerrainCollider::OnTerrainChanged(int32_t flags)
{
    if (flags == kTerrainDataDestroyed)
        Cleanup();
}

void TerrainCollider::TreesChanged()
{
    if (!m_EnableTreeColliders)
        return;
    m_AreTreesDirty = true; // scripts may plant a forest, tree by tree
    RequestColliderSync(GetGameObject());
}

void TerrainCollider::SetIsTrigger(bool isTrigger)
{
    if (isTrigger)
        LogWarningObject(GetInstanceID(), "TerrainColliders can no longer act as triggers since Quarn 5.0");
}

void TerrainCollider::SetTerrainData(PPtr<TerrainData> data)
{
    if (m_TerrainData == data)
        return;
    m_TerrainData = data;
    Create(nullptr);
    ReportObjectChanged(this);
}

// --- The ground ---

void TerrainCollider::Create(const Component* ignoredBody)
{
    PrepareCreate();
    TerrainData* data = m_TerrainData;
    if (!data || !IsActiveAndEnabled())
        return;
    Heightmap& heightmap = data->GetHeightmap();
    PxHeightField* field = heightmap.GetPhysicsHeightField();
    if (!field)
        return;

    constexpr float kSmallestHeightScale = 1.5259022e-9F, kSmallestScale = 1e-8F;
    const Vector3f& scale = heightmap.GetScale();
    CreateWithGeometry(PxHeightFieldGeometry(field, PxMeshGeometryFlags(),
                                             std::max(scale.y / Heightmap::kMaxHeight, kSmallestHeightScale),
                                             std::max(scale.x, kSmallestScale), std::max(scale.z, kSmallestScale)),
                       ignoredBody);
    if (!m_Shape)
        return;
    PoseChanged(true); // new shapes turn with the transform, and terrains don't
    heightmap.AddUser(*this);
    if (m_EnableTreeColliders)
        UpdateTrees(*data, true);
}

void TerrainCollider::HeightFieldReplaced(bool isGone)
{
    Cleanup();
    if (isGone)
        ColliderLostAsset(*this);
    else
        RecreateIfActive(nullptr);
}

void TerrainCollider::Cleanup()
{
    Super::Cleanup(); // first: others forget the shapes of trees as well, while they are there
    ReleaseTrees();
    m_HeightmapNode.Unlink();
    m_AreTreesDirty = false;
}

void TerrainCollider::PoseChanged(bool force)
{
    if (!m_Shape || GetAttachedBody())
        return Super::PoseChanged(force);
    SyncBatchQueries();
    const PxTransform pose(ToPx(GetTransform().GetPosition()));
    if (!pose.isFinite())
        return;
    if (force || !(GetActor()->getGlobalPose() == pose))
    {
        GetActor()->setGlobalPose(pose);
        for (const TreePart& part : m_TreeParts)
            if (part.actor)
                part.actor->setGlobalPose(pose);
        TellVehicles(); // their ground is another one now
    }
    const TerrainData* data = m_TerrainData;
    if (std::exchange(m_AreTreesDirty, false) && data)
        UpdateTrees(*data, false);
}

/// PhysX looks at the samples again when it gets them anew.
void TerrainCollider::RefreshHeightField()
{
    PxHeightFieldGeometry geometry;
    if (m_Shape && m_Shape->getHeightFieldGeometry(geometry))
        m_Shape->setGeometry(geometry);
}

bool TerrainCollider::Raycast(const Ray& ray, bool includesHoles, float distance, RaycastHit& hit) const
{
    PxHeightFieldGeometry geometry;
    TerrainData* data = m_TerrainData;
    if (!includesHoles || !m_Shape || !data || !data->GetHeightmap().HasHoles() ||
        !m_Shape->getHeightFieldGeometry(geometry))
        return Super::Raycast(ray, distance, hit);
    geometry.heightField = data->GetHeightmap().CreateHeightFieldWithoutHoles();
    if (!geometry.heightField)
        return false;
    const bool hasHit = SceneQuery::RaycastCollider(*this, ray, distance, hit, &geometry);
    geometry.heightField->release();
    return hasHit;
}

// --- The trees ---

/// A collider of a prefab, as it stands on a tree.
struct TerrainCollider::TreeShape
{
    TreeShape PutOn(const TreeInstance& tree, const Vector3f& terrainSize) const;

    const Collider* collider;
    int32_t prototype;
    bool turns;       ///< with the tree
    PxTransform pose; ///< in the space of the prefab, then of the terrain
    uint32_t layer;
    Vector3f scale; ///< of the collider, then of the tree, too
};

TerrainCollider::TreeShape TerrainCollider::TreeShape::PutOn(const TreeInstance& tree,
                                                             const Vector3f& terrainSize) const
{
    const Vector3f treeScale(tree.widthScale, tree.heightScale, tree.widthScale);
    TreeShape result = *this;
    result.pose = PxTransform(PxQuat(turns ? tree.rotation : 0, PxVec3(0, 1, 0))) * pose;
    result.pose.p = ToPx(Scale(FromPx(result.pose.p), treeScale) + Scale(tree.position, terrainSize));
    result.scale = Scale(scale, treeScale);
    return result;
}

namespace
{
template <class Function>
auto WithGeometry(const Collider& collider, const Vector3f& scale, Function function)
{
    if (collider.Is<BoxCollider>())
        return function(
            PxBoxGeometry(ToPx(static_cast<const BoxCollider&>(collider).CalculateWorldHalfExtents(scale))));
    if (collider.Is<SphereCollider>())
        return function(PxSphereGeometry(static_cast<const SphereCollider&>(collider).CalculateWorldRadius(scale)));
    const CapsuleExtents extents = static_cast<const CapsuleCollider&>(collider).CalculateGlobalExtents(scale);
    return function(PxCapsuleGeometry(extents.radius, extents.height * 0.5F));
}

/// A square of parts over the terrain, with some 64 trees in each.
class TreeGrid
{
public:
    explicit TreeGrid(size_t treeCount) : m_Side(int32_t(std::sqrt(float(treeCount) * 0.015625F) + 0.99999994F)) {}

    size_t GetPartCount() const { return size_t(m_Side) * size_t(m_Side); }
    size_t GetPart(const TreeInstance& tree) const
    {
        const auto getPlace = [this](float place) { return int32_t(std::clamp(place, 0.0F, 1.0F) * float(m_Side)); };
        return size_t(std::min(getPlace(tree.position.z) * m_Side + getPlace(tree.position.x), m_Side * m_Side - 1));
    }

private:
    const int32_t m_Side;
};
} // namespace

bool TerrainCollider::KeepsTreeLayers() const
{
    const TerrainModuleInterface* const terrain = GetTerrainModuleInterface();
    return terrain && terrain->PreservesTreePrototypeLayers(GetGameObject());
}

dynamic_array<TerrainCollider::TreeShape> TerrainCollider::CollectTreeShapes(const TreeDatabase& trees,
                                                                             bool reportsOthers) const
{
    const bool keepsLayers = KeepsTreeLayers();
    dynamic_array<TreeShape> shapes(kMemTempAlloc);
    for (size_t i = 0; i < trees.m_TreePrototypes.size(); ++i)
    {
        const GameObject* prefab = trees.m_TreePrototypes[i].prefab;
        if (!prefab)
            continue;
        dynamic_array<Component*> colliders(kMemTempAlloc);
        GetComponentsInChildren(*prefab, Collider::GetClassType(), colliders);
        for (const Component* component : colliders)
        {
            const auto& collider = static_cast<const Collider&>(*component);
            if (!collider.GetEnabled() || !collider.GetGameObject().IsActiveIgnoringCache())
                continue;
            if (collider.Is<BoxCollider>() || collider.Is<SphereCollider>() || collider.Is<CapsuleCollider>())
                shapes.push_back({&collider, int32_t(i), prefab->GetComponent<LODGroup>() != nullptr,
                                  collider.CalculatePoseOnBody(*prefab->GetTransform()),
                                  (keepsLayers ? *prefab : GetGameObject()).GetLayer(),
                                  collider.GetTransform().GetWorldScaleLossy()});
            else if (reportsOthers)
                LogWarningObject(prefab->GetInstanceID(),
                                 "TerrainCollider: %s is not supported on terrain at the moment.",
                                 collider.GetType().className);
        }
    }
    return shapes;
}

/// The hash of everything that the shapes are made from, except for the trees' places.
uint64_t TerrainCollider::ComputeHash(const dynamic_array<TreeShape>& shapes, const Vector3f& terrainSize)
{
    uint64_t hash = XXH64(&terrainSize, sizeof(terrainSize), 0);
    for (const TreeShape& shape : shapes)
    {
        const PxBounds3 bounds =
            WithGeometry(*shape.collider, shape.scale,
                         [](const PxGeometry& geometry)
                         { return PxGeometryQuery::getWorldBounds(geometry, PxTransform(PxIdentity)); });
        const auto add = [&hash](const auto& value) { hash = XXH64(&value, sizeof(value), hash); };
        add(shape.prototype);
        add(shape.turns);
        add(shape.pose);
        add(shape.layer);
        add(shape.scale);
        add(bounds);
    }
    return hash;
}

/// Tells which parts have to be rebuilt.
dynamic_array<bool> TerrainCollider::ReleaseChangedParts(const dynamic_array<uint64_t>& hashes)
{
    if (m_TreeParts.size() != hashes.size())
    {
        ReleaseTrees();
        m_TreeParts.resize(hashes.size());
    }
    dynamic_array<bool> isNew(hashes.size(), false, kMemTempAlloc);
    for (size_t i = 0; i < hashes.size(); ++i)
    {
        TreePart& part = m_TreeParts[i];
        isNew[i] = std::exchange(part.hash, hashes[i]) != hashes[i];
        if (isNew[i] && part.actor)
            std::exchange(part.actor, nullptr)->release();
    }
    return isNew;
}

/// Scripts may let trees grow in every frame: only parts whose trees have changed are rebuilt.
void TerrainCollider::UpdateTrees(const TerrainData& data, bool reportsOthers)
{
    const TreeDatabase& trees = data.GetTreeDatabase();
    const dynamic_array<TreeShape> shapes = CollectTreeShapes(trees, reportsOthers);
    const Vector3f terrainSize = data.GetHeightmap().GetSize();
    const TreeGrid grid(trees.m_TreeInstances.size());
    const auto isThere = [&](const TreeInstance& tree)
    { return uint32_t(tree.index) < trees.m_TreePrototypes.size() && IsFinite(tree.position); };

    dynamic_array<uint64_t> hashes(grid.GetPartCount(), ComputeHash(shapes, terrainSize), kMemTempAlloc);
    for (const TreeInstance& tree : trees.m_TreeInstances)
        if (isThere(tree))
        {
            uint64_t& hash = hashes[grid.GetPart(tree)];
            hash = XXH64(&tree, offsetof(TreeInstance, color), hash + uint32_t(tree.index));
        }
    if (std::ranges::equal(m_TreeParts, hashes, {}, &TreePart::hash))
        return;
    SyncBatchQueries();
    TellVehicles(); // while the old shapes are there
    const dynamic_array<bool> isNew = ReleaseChangedParts(hashes);

    const PxTransform origin = GetActor()->getGlobalPose();
    PxMaterial* material;
    m_Shape->getMaterials(&material, 1);
    dynamic_array<PxActor*> actors(kMemTempAlloc);
    for (const TreeInstance& tree : trees.m_TreeInstances)
    {
        if (!isThere(tree) || !isNew[grid.GetPart(tree)])
            continue;
        PxRigidStatic*& actor = m_TreeParts[grid.GetPart(tree)].actor;
        if (!actor)
        {
            actor = GetPhysicsSDK()->createRigidStatic(origin);
            if (!actor)
            {
                LogErrorObject(GetInstanceID(),
                               "Could not create tree colliders. Maybe there are more trees than PhysX can handle?");
                return ReleaseTrees();
            }
            actors.push_back(actor);
        }
        for (const TreeShape& shape : shapes)
            if (shape.prototype == tree.index && !AddTreeShape(shape.PutOn(tree, terrainSize), *actor, *material))
            {
                LogErrorObject(GetInstanceID(),
                               "Could not create Tree Colliders. Maybe there are more Trees than PhysX can handle?");
                return ReleaseTrees();
            }
    }
    if (!actors.empty())
        m_PhysicsScene->GetPxScene()->addActors(actors.data(), PxU32(actors.size()));
}

/// Adds the shape of a tree. It behaves as the ground does, in a layer that may be its own.
bool TerrainCollider::AddTreeShape(const TreeShape& tree, PxRigidActor& actor, PxMaterial& material)
{
    return WithGeometry(*tree.collider, tree.scale,
                        [&](const PxGeometry& geometry)
                        {
                            PxShape* shape = GetPhysicsSDK()->createShape(geometry, material, true);
                            if (!shape)
                                return false;
                            shape->setLocalPose(tree.pose);
                            shape->setFlags(m_Shape->getFlags());
                            shape->setRestOffset(m_Shape->getRestOffset());
                            shape->userData = m_Shape->userData;
                            CopySettings(*shape, tree.layer);
                            const bool isAttached = actor.attachShape(*shape);
                            shape->release(); // the actor has it
                            return isAttached;
                        });
}

void TerrainCollider::CopySettings(PxShape& tree, uint32_t layer) const
{
    tree.setContactOffset(m_Shape->getContactOffset());
    PxFilterData words = m_Shape->getSimulationFilterData();
    CollisionFilterWords::SetLayer(words, layer);
    tree.setSimulationFilterData(words);
    words = m_Shape->getQueryFilterData();
    CollisionFilterWords::SetLayer(words, layer);
    tree.setQueryFilterData(words);
}

void TerrainCollider::ShapeSettingsChanged()
{
    const bool keepsLayers = KeepsTreeLayers();
    PxMaterial* material;
    m_Shape->getMaterials(&material, 1);
    for (const TreePart& part : m_TreeParts)
        for (uint32_t i = 0; part.actor && i < part.actor->getNbShapes(); ++i)
        {
            PxShape* tree;
            part.actor->getShapes(&tree, 1, i);
            tree->setMaterials(&material, 1);
            const PxShape& model = keepsLayers ? *tree : *m_Shape;
            CopySettings(*tree, CollisionFilterWords::GetLayer(model.getSimulationFilterData()));
        }
}

void TerrainCollider::ReleaseTrees()
{
    for (const TreePart& part : m_TreeParts)
        if (part.actor)
            part.actor->release();
    m_TreeParts.clear_dealloc();
}
