/*
 * Gathers what a navigation mesh is built from: colliders or mesh renderers, and then terrains.
 * CollectNavMeshSources sets up a SourceCollector, which first sorts the markups by what they
 * override. Each object found is checked against the layer mask and the ignore marks, and Add then
 * resolves its area and link setting from the same markups. AddTerrains reads the list that
 * AddColliders leaves behind, so in collider mode the order of the two matters.
 */
#include "Modules/AI/Builder/NavMeshBuildSource.h"
#include "Modules/TerrainPhysics/TerrainCollider.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
/// The settings that markups have for one thing, by the instance IDs of transforms.
struct MarkedValues
{
    // A mark on the transform itself wins, whether or not it is inherited. Otherwise the nearest
    // inherited mark above counts, then the default. Say A is marked 3, its child B is marked 5
    // without its children, and C is below B: C gets 3, while B gets 5.
    int32_t Resolve(const Transform& transform, const core::hash_map<int32_t, bool>& isInherited, int32_t defaultValue)
    {
        if (own.empty())
            return defaultValue;
        if (const auto found = own.find(transform.GetInstanceID()); found != own.end())
            return found->second;

        int32_t value = defaultValue;
        dynamic_array<int32_t> visited(kMemTempAlloc);
        visited.push_back(transform.GetInstanceID());
        for (const Transform* parent = transform.GetParent(); parent; parent = parent->GetParent())
        {
            const int32_t id = parent->GetInstanceID();
            // An earlier walk came through here, so the rest of the way up is known. This holds as
            // long as neither the hierarchy nor the marks change during a collection.
            if (const auto found = resolved.find(id); found != resolved.end())
            {
                value = found->second;
                break;
            }
            visited.push_back(id);
            // The second lookup needs no check, as the constructor enters each markup's root in
            // the inherited map too.
            if (const auto found = own.find(id); found != own.end() && isInherited.find(id)->second)
            {
                value = found->second;
                break;
            }
        }
        // Includes parents that have a mark of their own. In the example B is stored with 3, which
        // is right for its children; B itself is answered from its own mark before this map is
        // read.
        for (const int32_t id : visited)
            resolved.insert_or_assign(id, value);
        return value;
    }

    core::hash_map<int32_t, int32_t> own;
    core::hash_map<int32_t, int32_t> resolved; // what those below inherit
};

class SourceCollector
{
public:
    SourceCollector(dynamic_array<NavMeshBuildSource>& sources, const NavMeshSourceSearch& search,
                    const NavMeshBuildMarkup* markups, size_t markupCount)
        : m_Sources(sources), m_Search(search)
    {
        // For a root that occurs twice, the later markup replaces what it overrides and keeps the
        // rest. Whether children are included is stored once per root, so the last markup decides
        // that for area, ignoring and links alike.
        for (size_t i = 0; i < markupCount; ++i)
        {
            const NavMeshBuildMarkup& markup = markups[i];
            if (markup.overrideArea)
                m_Areas.own.insert_or_assign(markup.root, markup.area);
            if (!markup.keepIgnore)
                m_Ignored.own.insert_or_assign(markup.root, markup.ignore != 0);
            if (markup.overrideGenerateLinks)
                m_Links.own.insert_or_assign(markup.root, markup.generateLinks != 0);
            m_IsInherited.insert_or_assign(markup.root, markup.excludesChildren == 0);
        }
    }

    void AddColliders(PhysicsModuleInterface& physics);
    void AddRenderers();
    void AddTerrains(const TerrainModuleInterface& terrains);

private:
    // The layer comes first because it is cheap, while the marks may need a walk up the hierarchy.
    // The shift binds before the mask: layer 8 with a mask of 0x100 gives 1.
    bool IsWanted(const GameObject& gameObject)
    {
        return m_Search.layerMask >> (gameObject.GetLayer() & 31) & 1 &&
               !m_Ignored.Resolve(*gameObject.GetTransform(), m_IsInherited, m_Search.defaultIgnore);
    }
    // Marks are looked up by the component's transform, not by the mesh or terrain data. The
    // object is the instance ID of that data, or 0 for shapes that are described by their size.
    void Add(const Component& component, SourceShape shape, const Matrix4x4f& transform, const Vector3f& size,
             int32_t object)
    {
        const Transform& owner = component.GetTransform();
        m_Sources.push_back({transform, size, shape, m_Areas.Resolve(owner, m_IsInherited, m_Search.defaultArea),
                             object, component.GetInstanceID(),
                             m_Links.Resolve(owner, m_IsInherited, m_Search.defaultGenerateLinks)});
    }
    void AddRenderersBelow(const GameObject& gameObject);
    void AddRenderer(MeshRenderer& renderer);

    // Both references belong to the caller and have to outlive the collector.
    dynamic_array<NavMeshBuildSource>& m_Sources;
    const NavMeshSourceSearch& m_Search;
    dynamic_array<Collider*> m_Colliders{kMemTempAlloc};
    MarkedValues m_Areas;
    MarkedValues m_Ignored;
    MarkedValues m_Links;
    core::hash_map<int32_t, bool> m_IsInherited; // by all markups
};

struct BuildSourceCollector final : ColliderVisitor
{
    explicit BuildSourceCollector(dynamic_array<Collider*>& colliders) : colliders(colliders) {}
    void Visit(Collider& collider) override { colliders.push_back(&collider); }

    dynamic_array<Collider*>& colliders;
};
} // namespace

// Fills m_Colliders by hierarchy if there is a root, otherwise with what overlaps a box. The list
// is kept unfiltered, as AddTerrains searches it later.
void SourceCollector::AddColliders(PhysicsModuleInterface& physics)
{
    if (m_Search.root)
    {
        physics.GetCollidersInChildren(m_Search.root->GetGameObject(), false, false, m_Colliders);
    }
    else
    {
        // The overlap query needs a box in any case, so without bounds it gets one large enough
        // for the whole world.
        constexpr float kEverywhere = 1e10F;
        const AABB everywhere(Vector3f::kZero, Vector3f(kEverywhere, kEverywhere, kEverywhere));
        const AABB& box = m_Search.useBounds ? m_Search.worldBounds : everywhere;
        BuildSourceCollector collector(m_Colliders);
        physics.OverlapBoxVisit(physics.GetDefaultPhysicsScene(), box.GetCenter(), box.GetExtent(),
                                Quaternionf::kIdentity, m_Search.layerMask, kQueryTriggersIgnore, collector);
    }
    for (const Collider* collider : m_Colliders)
    {
        ColliderDescription description;
        // The layer is tested again here because the search below a root was given no mask, and
        // the ignore marks haven't been looked at in either case.
        if (!physics.DescribeCollider(*collider, true, description) || !IsWanted(collider->GetGameObject()))
            continue;
        const bool isMesh = description.kind == ColliderDescription::kMesh;
        Matrix4x4f transform;
        // A mesh takes its scale from the matrix, which is why its size stays zero below. The
        // other shapes get only position and rotation here, and their dimensions from the
        // description.
        if (isMesh)
            transform = collider->GetTransform().GetLocalToWorldMatrix(); // it may be sheared
        else
            transform.SetTR(description.center, description.rotation);
        // Any kind not named here is treated as a box.
        const SourceShape shape = isMesh                                              ? kSourceShapeMesh
                                  : description.kind == ColliderDescription::kSphere  ? kSourceShapeSphere
                                  : description.kind == ColliderDescription::kCapsule ? kSourceShapeCapsule
                                                                                      : kSourceShapeBox;
        Add(*collider, shape, transform, isMesh ? Vector3f::kZero : description.size,
            isMesh ? description.mesh->GetInstanceID() : 0);
    }
}

void SourceCollector::AddRenderers()
{
    UpdateAllRenderers(); // brings their bounds up to date
    if (m_Search.root)
    {
        AddRenderersBelow(m_Search.root->GetGameObject());
        return;
    }
    RendererScene& scene = GetRendererScene();
    for (const SceneNodeList& list : {scene.GetStaticNodes(), scene.GetDynamicNodes()})
        for (size_t i = 0; i < list.count; ++i)
        {
            BaseRenderer* renderer = list.nodes[i].renderer;
            // The type check is what makes the cast valid; other kinds of renderers are left out.
            if (renderer && renderer->GetRendererType() == kRendererMesh)
                AddRenderer(*static_cast<MeshRenderer*>(renderer));
        }
}

// An inactive object ends the walk for everything below it, even for children that are switched on
// themselves.
void SourceCollector::AddRenderersBelow(const GameObject& gameObject)
{
    if (!gameObject.IsActive())
        return;
    for (MeshRenderer& renderer : gameObject.GetComponents<MeshRenderer>())
        AddRenderer(renderer);
    const Transform& transform = *gameObject.GetTransform();
    for (const Transform& child : transform.GetChildren())
        AddRenderersBelow(child.GetGameObject());
}

void SourceCollector::AddRenderer(MeshRenderer& renderer)
{
    // Renderers without a mesh or switched off give no source. Unlike the collider search, this
    // applies the bounds below a root as well.
    const Mesh* mesh = renderer.GetSharedMesh();
    if (mesh && renderer.GetEnabled() && IsWanted(renderer.GetGameObject()) &&
        (!m_Search.useBounds || IntersectAABBAABB(renderer.GetWorldAABB(), m_Search.worldBounds)))
        Add(renderer, kSourceShapeMesh, renderer.GetTransform().GetLocalToWorldMatrix(), Vector3f::kZero,
            mesh->GetInstanceID());
}

void SourceCollector::AddTerrains(const TerrainModuleInterface& terrains)
{
    dynamic_array<Object*> active(kMemTempAlloc);
    terrains.GetActiveTerrains(active);
    for (const Object* object : active)
    {
        const auto& terrain = static_cast<const Component&>(*object);
        const Object* data = terrains.GetTerrainData(terrain);
        const GameObject& gameObject = terrain.GetGameObject();
        const auto isItsCollider = [&](const Collider* collider)
        { return collider->GetGameObjectPtr() == &gameObject && collider->Is<TerrainCollider>(); };
        // In collider mode a terrain counts only if its own TerrainCollider was found before,
        // which also ties it to the box of that search. In renderer mode there is no such
        // condition. Root, marks and bounds are tested in both.
        if (!data ||
            (m_Search.geometry == kCollectColliders &&
             std::none_of(m_Colliders.begin(), m_Colliders.end(), isItsCollider)) ||
            (m_Search.root && !gameObject.GetTransform()->IsChildOf(*m_Search.root)) || !IsWanted(gameObject) ||
            (m_Search.useBounds && !IntersectAABBAABB(terrains.GetTerrainWorldBounds(terrain), m_Search.worldBounds)))
            continue;
        // Only the position is used; a rotation or scale on the terrain's transform has no effect
        // on the source.
        Matrix4x4f transform;
        transform.SetTranslate(terrains.GetTerrainPosition(terrain));
        Add(terrain, kSourceShapeTerrain, transform, Vector3f::kZero, data->GetInstanceID());
    }
}

void CollectNavMeshSources(dynamic_array<NavMeshBuildSource>& sources, const NavMeshSourceSearch& search,
                           const NavMeshBuildMarkup* markups, size_t markupCount)
{
    // What the caller had in the list is dropped, even if nothing is found.
    sources.clear();
    SourceCollector collector(sources, search, markups, markupCount);
    if (search.geometry == kCollectColliders)
    {
        PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
        // Without physics the result stays empty, terrains included, since those depend on the
        // colliders in this mode.
        if (!physics)
            return;
        collector.AddColliders(*physics);
    }
    else
    {
        collector.AddRenderers();
    }
    if (const TerrainModuleInterface* terrains = GetTerrainModuleInterface())
        collector.AddTerrains(*terrains);
}
