#include "Modules/Animation/Animator/HierarchyOptimization.h"

#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

#include <algorithm>

// Scripts hear when a transform gets another parent, and may destroy whatever they like: hence the PPtrs.

using Transforms = dynamic_array<PPtr<Transform>>;

/// Returns null unless its hierarchy is as the caller expects it.
static Animator* FindAnimator(const GameObject& gameObject, bool hasTransformHierarchy)
{
    auto* animator = gameObject.GetComponent<Animator>();
    return animator && animator->HasTransformHierarchy() == hasTransformHierarchy && animator->GetAvatarConstant() &&
                   animator->GetAvatarConstant()->GetNodeCount()
               ? animator
               : nullptr;
}

static Transforms GetChildren(const Transform& transform)
{
    Transforms children(kMemTempAlloc);
    for (Transform& child : transform.GetChildren())
        children.push_back(PPtr<Transform>(&child));
    return children;
}

template <class Function>
static void ForEachSkinnedMesh(const Transform& root, Function function)
{
    dynamic_array<Component*> renderers(kMemTempAlloc);
    GetComponentsInChildren(root.GetGameObject(), SkinnedMeshRenderer::GetClassType(), renderers);
    for (Component* renderer : renderers)
        function(static_cast<SkinnedMeshRenderer&>(*renderer));
}

// --- Away with them ---

/// Meshes that scripts make don't know the names by which the animator will have their bones.
static void NameBones(const SkinnedMeshRenderer& renderer, const Transform& root)
{
    Mesh* const mesh = renderer.GetMesh();
    const size_t count = mesh ? mesh->GetSharedMeshData().bindPoses.size() : 0;
    if (count == 0 || renderer.GetBones().size() < count)
        return;
    const dynamic_array<uint32_t>& known = mesh->GetBoneNameHashes();
    if (known.size() == count && !contains(known, 0U))
        return;
    const auto getName = [&](const Transform* bone)
    { return bone ? HashName(CalculateTransformPath(*bone, &root)) : 0; };
    dynamic_array<uint32_t> names(kMemTempAlloc);
    for (size_t i = 0; i < count; ++i)
        names.push_back(getName(renderer.GetBones()[i]));
    mesh->SetBoneNameHashes(names, getName(renderer.GetRootBone()));
}

/// The renderer goes where its root bone is, which may not be there for long.
static void ReplaceRootBone(SkinnedMeshRenderer& renderer, const Transform& rootBone)
{
    const TransformAccess bone = rootBone.GetTransformAccess();
    Transform& transform = renderer.GetTransform();
    if (SetWorldPoseOfTransformAccess(transform.GetTransformAccess(), bone.GetPosition(), bone.GetRotation(),
                                      bone.GetWorldScale()))
        transform.PrepareHierarchyForChanges();
    renderer.SetRootBone(nullptr);
}

/// Collects transforms that aren't part of the skeleton, but nothing below them, which stays with them.
static void CollectOthers(const Transform& transform, const core::string& path, const Skeleton& skeleton,
                          core::hash_set<int32_t>& others)
{
    if (SkeletonFindNode(skeleton, HashName(path)) == -1)
    {
        others.insert(transform.GetInstanceID());
        return;
    }
    for (const Transform& child : transform.GetChildren())
    {
        core::string childPath = path;
        AppendTransformPath(childPath, child.GetName());
        CollectOthers(child, childPath, skeleton, others);
    }
}

static void FlattenBelow(const Transform& transform, PPtr<Transform> root, const core::hash_set<int32_t>& others)
{
    for (const PPtr<Transform>& reference : GetChildren(transform))
    {
        Transform* child = reference;
        if (!child || others.contains(reference.GetInstanceID()))
            continue;
        child->SetParent(root);
        if (const Transform* moved = reference)
            FlattenBelow(*moved, root, others);
    }
}

/// Removes all transforms except those that are exposed, have other components, or have such transforms below them.
static void RemoveUnnecessaryTransforms(Transform& root, std::span<const core::string> exposedNames)
{
    const dynamic_array<GameObject*> subtree = GetSubtree(root.GetGameObject());
    core::hash_set<const Transform*> kept(kMemTempAlloc);
    for (const core::string& name : exposedNames)
    {
        if (const Transform* exposed = FindRelativeTransformWithPath(root, name))
            kept.insert(exposed);
        else
            LogWarning("Unable to optimize missing transform on GameObject '%s'", root.GetName());
    }
    dynamic_array<PPtr<GameObject>> removed(kMemTempAlloc); // children first
    for (size_t i = subtree.size(); i-- > 1;)
    {
        const Transform& transform = *subtree[i]->GetTransform();
        if (subtree[i]->GetComponentCount() > 1 || kept.contains(&transform))
            kept.insert(transform.GetParent());
        else
            removed.push_back(PPtr<GameObject>(subtree[i]));
    }
    for (const PPtr<GameObject>& gameObject : removed)
        DestroyObjectImmediate(gameObject);
}

void OptimizeTransformHierarchy(GameObject& gameObject, std::span<const core::string> exposedPaths)
{
    Animator* animator = FindAnimator(gameObject, true);
    if (!animator)
        return;
    const PPtr<Animator> animatorReference(animator);
    Transform& root = animator->GetAvatarRoot();
    const PPtr<Transform> rootReference(&root);
    ForEachSkinnedMesh(root,
                       [&](SkinnedMeshRenderer& renderer)
                       {
                           NameBones(renderer, root);
                           const Transform* rootBone = renderer.GetRootBone();
                           const auto isExposed = [&](const core::string& path)
                           { return CalculateTransformPath(*rootBone, gameObject.GetTransform()) == path; };
                           if (!rootBone)
                               renderer.SetRootBone(nullptr);
                           else if (std::none_of(exposedPaths.begin(), exposedPaths.end(), isExposed))
                               ReplaceRootBone(renderer, *rootBone);
                           renderer.SetBones({});
                       });

    core::hash_set<int32_t> others(kMemTempAlloc);
    CollectOthers(root, "", *animator->GetAvatarConstant()->m_AvatarSkeleton, others);
    for (const PPtr<Transform>& reference : GetChildren(root))
        if (const Transform* child = reference)
            FlattenBelow(*child, rootReference, others);

    dynamic_array<core::string> names(kMemTempAlloc);
    for (const core::string& path : exposedPaths)
        names.push_back(path.substr(path.rfind('/') + 1)); // all of it when there is none
    if (Transform* flattened = rootReference)
        RemoveUnnecessaryTransforms(*flattened, names);
    if (Animator* optimized = animatorReference)
        optimized->SetHasTransformHierarchy(false);
}

// --- Back again ---

/// The first one below the root that has the name and no node yet, or a new one.
static Transform& TakeTransform(const Transform& root, const core::string& name, const Transforms& taken)
{
    for (const GameObject* gameObject : GetSubtree(root.GetGameObject()))
    {
        Transform* transform = gameObject->GetTransform();
        if (transform != &root && name == gameObject->GetName() && !contains(taken, PPtr<Transform>(transform)))
            return *transform;
    }
    return *CreateActiveGameObjectWithComponents(name.c_str(), {"Transform"})->GetTransform();
}

/// Finds or makes a transform for each node of the skeleton. An entry is null where the avatar has no name for the
/// node. The list ends early when a script destroys the root or the avatar.
static Transforms RestoreTransforms(PPtr<Transform> rootReference, PPtr<Avatar> avatarReference)
{
    Transforms transforms(kMemTempAlloc);
    transforms.push_back(rootReference);
    for (;;)
    {
        Transform* const root = rootReference;
        const Avatar* const avatar = avatarReference;
        const AvatarConstant* const constant = avatar ? avatar->GetAvatarConstant() : nullptr;
        const size_t node = transforms.size();
        if (!root || !constant || node >= constant->GetNodeCount())
            return transforms;
        const Skeleton& skeleton = *constant->m_AvatarSkeleton;
        const auto path = avatar->GetTOS().find(skeleton.m_ID[node]);
        if (path == avatar->GetTOS().end())
        {
            transforms.push_back({});
            continue;
        }
        Transform& transform = TakeTransform(*root, path->second.substr(path->second.rfind('/') + 1), transforms);
        const PPtr<Transform> reference(&transform);
        transforms.push_back(reference);
        const xform x = (*constant->m_DefaultPose)[node];
        Transform* const parent = transforms[skeleton.GetParent(int32_t(node))];
        transform.SetParent(parent ? parent : root);
        if (Transform* moved = reference)
        {
            moved->SetLocalPositionAndRotation(ToVector(x.t), ToQuaternion(QuatNormalizeSafe(x.q)));
            moved->SetLocalScale(ToVector(x.s));
        }
    }
}

static void RestoreBones(SkinnedMeshRenderer& renderer, const Skeleton& skeleton, const Transforms& transforms)
{
    const Mesh* mesh = renderer.GetMesh();
    if (!mesh || mesh->GetRootBoneNameHash() == 0)
        renderer.SetRootBone(nullptr);
    if (!mesh)
        return;
    const int32_t root = SkeletonFindNode(skeleton, mesh->GetRootBoneNameHash());
    if (mesh->GetRootBoneNameHash() != 0 && root != -1 &&
        transforms[root] != PPtr<Transform>(renderer.GetGameObject().GetTransform()))
        renderer.SetRootBone(transforms[root]);

    Transforms bones(kMemTempAlloc);
    for (const uint32_t name : mesh->GetBoneNameHashes())
        if (const int32_t node = SkeletonFindNode(skeleton, name); node != -1)
            bones.push_back(transforms[node]);
    if (bones.size() == mesh->GetBoneNameHashes().size())
        renderer.SetBones(bones);
}

void DeoptimizeTransformHierarchy(GameObject& gameObject)
{
    Animator* animator = FindAnimator(gameObject, false);
    if (!animator)
        return;
    const PPtr<Animator> animatorReference(animator);
    const PPtr<Transform> root(&animator->GetAvatarRoot());
    const Transforms transforms = RestoreTransforms(root, animator->GetAvatar());
    Animator* restored = animatorReference;
    const AvatarConstant* constant = restored ? restored->GetAvatarConstant() : nullptr;
    if (!root || !constant || constant->GetNodeCount() != transforms.size())
        return;
    const Skeleton& skeleton = *constant->m_AvatarSkeleton;
    ForEachSkinnedMesh(*root, [&](SkinnedMeshRenderer& renderer) { RestoreBones(renderer, skeleton, transforms); });
    restored->SetHasTransformHierarchy(true);
}

// --- Scripts ---

void BindHierarchyOptimizationCalls()
{
    BindInternalCall("QuarnEngine.AnimatorUtility::OptimizeTransformHierarchy",
                     [](GameObject& gameObject, ScriptingArrayPtr exposedTransforms)
                     {
                         dynamic_array<core::string> paths(kMemTempAlloc);
                         ScriptingStringArrayToStrings(paths, exposedTransforms);
                         OptimizeTransformHierarchy(gameObject, paths);
                     });
    BindInternalCall<&DeoptimizeTransformHierarchy>("QuarnEngine.AnimatorUtility::DeoptimizeTransformHierarchy");
}
