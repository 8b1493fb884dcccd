/*
 * Turns the tree prefabs of a terrain into prepared prototypes, which hold what drawing needs: an
 * LOD group, or a mesh with its measures and copies of its materials. RefreshPrototypes drives
 * this: it checks each prefab, reports what is wrong, fills the entry of the same index and then
 * notifies the owner's users. Checking and preparing share FindTreeParts, so both agree on what
 * makes a tree. The material copies are the database's to destroy, and they depend on whether a
 * head-mounted display is active, which is why FollowDisplay rebuilds them when that changes. The
 * matrices at the end place single trees with the prepared scale.
 */
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

// --- What a prefab is made of ---

namespace
{
/// What draws the tree: an LOD group and its billboard, or a mesh and its renderer.
struct TreeParts
{
    // When this is set, FindTreeParts leaves mesh and renderer null; code below tells the two
    // kinds of tree apart by that.
    LODGroup* lodGroup = nullptr;
    BillboardRenderer* billboard = nullptr;
    MinMaxAABB bounds; // of the group

    Mesh* mesh = nullptr;
    Renderer* renderer = nullptr;
};

// Decides where FindLODGroupParts sends faults of materials: kValidate hands them back in the
// message, kPrepare logs them at once and leaves the message alone.
enum Purpose
{
    kValidate,
    kPrepare, ///< faults were reported by kValidate, except those of materials
};

core::string Refuse(const GameObject& prefab, const char* reason)
{
    return core::Format("The tree %s couldn't be instanced because %s", prefab.GetName(), reason);
}

// Stops at the first fault and leaves the message untouched on success. Later code dereferences
// FindMaterial(i) without a test and relies on this check.
bool CheckTreeMaterials(const Renderer& renderer, const GameObject& prefab, core::string& message)
{
    if (renderer.GetMaterialCount() == 0)
    {
        message = Refuse(prefab, "it has no material.");
        return false;
    }
    for (int32_t i = 0; i < renderer.GetMaterialCount(); ++i)
        if (!renderer.FindMaterial(i))
        {
            message = Refuse(prefab, "one of the materials is missing.");
            return false;
        }
    return true;
}

bool CheckTreeRendererMaterials(const Renderer& renderer, const GameObject& prefab)
{
    core::string message;
    if (CheckTreeMaterials(renderer, prefab, message))
        return true;
    LogWarningObject(prefab.GetInstanceID(), "%s", message.c_str());
    return false;
}

bool FindLODGroupParts(const GameObject& prefab, Purpose purpose, TreeParts& parts, core::string& message)
{
    const dynamic_array<LOD>& lods = parts.lodGroup->GetLODs();
    for (const LOD& lod : lods)
        for (Renderer* renderer : lod.renderers)
        {
            if (dynamic_object_cast<MeshRenderer>(renderer))
            {
                if (purpose == kPrepare ? !CheckTreeRendererMaterials(*renderer, prefab)
                                        : !CheckTreeMaterials(*renderer, prefab, message))
                    return false;
                continue;
            }
            // Whatever is no MeshRenderer must be a billboard; a failed cast leaves null, which
            // the next test turns into a refusal.
            parts.billboard = dynamic_object_cast<BillboardRenderer>(renderer);
            if (!parts.billboard)
                message = Refuse(prefab, "one of its LODs contains renderer of type other than MeshRenderer and "
                                         "BillboardRenderer.");
            else if (&lod != &lods.back())
                message = Refuse(prefab, "billboard can only appear as the last LOD.");
            else
                continue;
            return false;
        }
    // An empty box is refused, because the prepared bounds of the tree are made from it.
    parts.bounds = parts.lodGroup->CalculateLocalBoundsFromAssets();
    if (parts.bounds.IsEmpty())
        message = Refuse(prefab, "bounds could not be determined.");
    return !parts.bounds.IsEmpty();
}

bool FindMeshParts(const GameObject& prefab, TreeParts& parts, core::string& message)
{
    const auto* filter = prefab.GetComponent<MeshFilter>();
    // A prefab without a filter ends up with a null mesh and is refused below, together with one
    // that has no renderer.
    parts.mesh = filter ? static_cast<Mesh*>(filter->GetSharedMesh()) : nullptr;
    parts.renderer = prefab.GetComponent<Renderer>();
    if (!parts.mesh || !parts.renderer)
        message = Refuse(prefab, "the prefab contains no valid mesh renderer.");
    else if (!CheckTreeRendererMaterials(*parts.renderer, prefab))
        message = Refuse(prefab, "the mesh renderer material is null.");
    else
        return true;
    return false;
}

/// Returns false, and why, when the prefab makes no tree.
bool FindTreeParts(const GameObject& prefab, Purpose purpose, TreeParts& parts, core::string& message)
{
    // An LOD group takes precedence: a mesh on the same object is then not looked at.
    parts.lodGroup = prefab.GetComponent<LODGroup>();
    return parts.lodGroup ? FindLODGroupParts(prefab, purpose, parts, message) : FindMeshParts(prefab, parts, message);
}

// Null when the material has no shader or its shader names no dependency for billboards.
Shader* FindBillboardShader(const Material& material)
{
    Shader* shader = material.GetShader();
    return shader ? shader->GetDependency("BillboardShader") : nullptr;
}
} // namespace

// Can return true and still fill the message: a material without a billboard shader is worth a
// warning, but the tree can be used. A null prefab gives false and no message.
bool ValidateTreePrototype(const TreePrototype& prototype, core::string& message)
{
    const GameObject* prefab = prototype.prefab;
    TreeParts parts;
    if (!prefab || !FindTreeParts(*prefab, kValidate, parts, message))
        return false;
    // With an LOD group the mesh is null, so the loop doesn't run.
    for (int32_t i = 0; parts.mesh && i < parts.renderer->GetMaterialCount(); ++i)
        if (!FindBillboardShader(*parts.renderer->FindMaterial(i)))
            message = core::Format("The tree %s must use the Nature/Soft Occlusion shader. Otherwise "
                                   "billboarding/lighting will not work correctly.",
                                   prefab->GetName());
    return true;
}

// --- Getting prototypes ready ---

static void DestroyMaterial(PPtr<Material>& material)
{
    DeleteObjectInternal(Object::FindLoaded(material.GetInstanceID()));
    material = {};
}

static FastPropertyName s_Color("_Color");
static FastPropertyName s_Cutoff("_Cutoff");
static FastPropertyName s_HalfOverCutoff("_HalfOverCutoff");
static FastPropertyName s_BendTree("_TerrainEngineBendTree");

static PreparedTreePrototype::MaterialSlot CopyTreeMaterial(const Material& material, bool standsUpright)
{
    PreparedTreePrototype::MaterialSlot slot;
    // A property that the material lacks leaves the slot's initial value.
    if (material.HasProperty(s_Color))
        slot.color = material.GetColor(s_Color);
    // A cutoff of 0.5 gives 1, one of 0.25 gives 2.
    if (material.HasProperty(s_Cutoff))
        slot.halfOverCutoff = 0.5F / material.GetFloat(s_Cutoff);

    Material* meshMaterial = Material::CreateMaterialCopy(material, kHiddenAndNeverSaved);
    if (standsUpright)
        meshMaterial->EnableKeyword("BILLBOARD_FACE_CAMERA_POS");
    slot.meshMaterial = meshMaterial;

    Material* billboardMaterial = Material::CreateMaterialCopy(material, kHiddenAndNeverSaved);
    slot.billboardMaterial = billboardMaterial;
    // Without a billboard shader the copy keeps the shader of its source, and none of these
    // properties are set.
    if (Shader* shader = FindBillboardShader(material))
    {
        billboardMaterial->SetShader(shader);
        billboardMaterial->SetColor(s_Color, slot.color);
        billboardMaterial->SetFloat(s_HalfOverCutoff, slot.halfOverCutoff);
        // Pictures don't bend with the wind, unlike near meshes, which get a matrix each in
        // TreeRenderer::DrawNearTrees.
        billboardMaterial->SetMatrix(s_BendTree, Matrix4x4f::identity);
    }
    return slot;
}

// Needs a prefab that isn't null. When the parts are refused, only the prefab and navMeshLod are
// filled in, and the rest of the entry stays as it was made.
void TreeDatabase::PreparePrototype(const TreePrototype& prototype, PreparedTreePrototype& prepared) const
{
    const GameObject& prefab = *prototype.prefab;
    prepared.prefab = prototype.prefab;
    prepared.navMeshLod = prototype.navMeshLod;
    TreeParts parts;
    core::string ignoredMessage;
    if (!FindTreeParts(prefab, kPrepare, parts, ignoredMessage))
        return;
    if (parts.lodGroup)
    {
        prepared.kind = kTreeLODGroup;
        prepared.lodGroup = parts.lodGroup;
        prepared.billboardRenderer = parts.billboard;
        prepared.bounds = parts.bounds.ToAABB();
    }
    else
    {
        prepared.kind = kTreeMesh;
        prepared.mesh = parts.mesh;
        for (int32_t i = 0; i < parts.renderer->GetMaterialCount(); ++i)
            prepared.materials.push_back(CopyTreeMaterial(*parts.renderer->FindMaterial(i), m_StandUpright));
        prepared.bounds = parts.mesh->GetLocalBounds();
        // Height, top and width are taken in the mesh's own units, so this has to come before the
        // bounds are scaled at the end.
        const Vector3f min = prepared.bounds.GetMin(), max = prepared.bounds.GetMax();
        constexpr float kWidthPerReach = 1.9F;
        prepared.meshHeight = 2 * prepared.bounds.GetExtent().y;
        prepared.meshTop = max.y;
        // The farthest reach from the mesh's y axis counts, not the size of the box: with x from
        // -2 to 1.5 and z from -1 to 1 the reach is 2 and the width 3.8.
        prepared.treeWidth =
            kWidthPerReach * std::max({std::fabs(min.x), std::fabs(max.x), std::fabs(min.z), std::fabs(max.z)});
        prepared.treeAspect = prepared.treeWidth / prepared.meshHeight;
        prepared.bendFactor = prototype.bendFactor;
    }
    // Legacy data ignores the scale of the prefab, so the prepared scale keeps its initial value.
    if (!m_IsLegacy)
        prepared.scale = prefab.GetTransform()->GetWorldScaleLossy();
    Matrix4x4f scale;
    scale.SetScale(prepared.scale);
    prepared.bounds = TransformAABB(prepared.bounds, scale);
}

static bool IsDisplayWorn()
{
    // There may be no VR module at all, which counts as no display.
    VRDeviceInterface* const device = GetVRDeviceInterface();
    return device && device->IsDeviceActive();
}

// Rebuilds only when the state differs from the one that the material copies were made for.
void TreeDatabase::FollowDisplay()
{
    if (IsDisplayWorn() != m_StandUpright)
        RefreshPrototypes();
}

void TreeDatabase::RefreshPrototypes()
{
    // Must be set before the loop, since PreparePrototype passes it on to CopyTreeMaterial.
    m_StandUpright = IsDisplayWorn();
    // Has to precede the clear, which drops the references that the copies are found by.
    DestroyMaterialCopies();
    m_PreparedPrototypes.clear();
    // Each prototype gets an entry, even one whose prefab is missing, so that the index of a tree
    // fits both lists.
    m_PreparedPrototypes.resize(m_TreePrototypes.size());
    for (size_t i = 0; i < m_TreePrototypes.size(); ++i)
    {
        const TreePrototype& prototype = m_TreePrototypes[i];
        const GameObject* prefab = prototype.prefab;
        if (!prefab)
        {
            LogErrorObject(m_Owner.GetInstanceID(), "Tree prefab at index %d is missing.", int32_t(i));
            continue;
        }
        core::string message;
        ValidateTreePrototype(prototype, message);
        // The message decides, not the result: it may hold a warning about a tree that is valid.
        if (!message.empty())
            LogWarningObject(prefab->GetInstanceID(), "%s", message.c_str());
        PreparePrototype(prototype, m_PreparedPrototypes[i]);
    }
    m_Owner.NotifyUsers(kEverythingChanged);
}

void TreeDatabase::DestroyMaterialCopies()
{
    for (PreparedTreePrototype& prototype : m_PreparedPrototypes)
        for (PreparedTreePrototype::MaterialSlot& slot : prototype.materials)
        {
            DestroyMaterial(slot.billboardMaterial);
            DestroyMaterial(slot.meshMaterial);
        }
}

// --- Changing them ---

void TreeDatabase::SetPrototypes(const dynamic_array<TreePrototype>& prototypes)
{
    m_TreePrototypes = prototypes;
    ValidateTrees();
    ReportObjectChanged(&m_Owner);
    RefreshPrototypes(); // last: scripts run
}

void TreeDatabase::RemoveTreePrototype(int32_t)
{
    LogError("only implemented in editor");
}

// Only legacy data can need this, because it ignores the prefab's scale. Squares are compared to
// spare the root: a scale of (1, 1.1, 1) is off by 0.01 squared, far above 1e-10.
bool TreeDatabase::NeedUpgradeScaledTreePrototypes() const
{
    constexpr float kTolerance = 1e-5F;
    return m_IsLegacy && std::any_of(m_TreePrototypes.begin(), m_TreePrototypes.end(),
                                     [](const TreePrototype& prototype)
                                     {
                                         const GameObject* prefab = prototype.prefab;
                                         return prefab && SqrMagnitude(prefab->GetTransform()->GetWorldScaleLossy() -
                                                                       Vector3f::kOne) > kTolerance * kTolerance;
                                     });
}

void TreeDatabase::UpgradeScaledTreePrototype()
{
    m_IsLegacy = false;
    ReportObjectChanged(&m_Owner);
}

// --- Trees of a prototype ---

static Matrix4x4f MakeTreeMatrix(const PreparedTreePrototype& prototype, const Vector3f& position,
                                 const TreeInstance& tree, const Quaternionf& rotation)
{
    // The scales multiply by component: a prototype scale of 2 and a widthScale of 1.5 make 3
    // along x and z, while the height has its own factor.
    Matrix4x4f matrix;
    matrix.SetTRS(position, rotation, Scale(prototype.scale, {tree.widthScale, tree.heightScale, tree.widthScale}));
    return matrix;
}

Matrix4x4f PreparedTreePrototype::GetInstanceMatrix(const Vector3f& position, const TreeInstance& tree) const
{
    if (kind != kTreeLODGroup)
        return GetUnrotatedInstanceMatrix(position, tree);
    // A quaternion about the y axis takes half the angle, in radians: a rotation of pi gives (0,
    // 1, 0, 0).
    const float half = tree.rotation * 0.5F;
    return MakeTreeMatrix(*this, position, tree, {0, std::sin(half), 0, std::cos(half)});
}

Matrix4x4f PreparedTreePrototype::GetUnrotatedInstanceMatrix(const Vector3f& position, const TreeInstance& tree) const
{
    return MakeTreeMatrix(*this, position, tree, {0, 0, 0, 1});
}
