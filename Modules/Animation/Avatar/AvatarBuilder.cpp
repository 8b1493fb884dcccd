/*
 * Turns the transforms below a root into an avatar's constant data, and finds the transform that
 * an existing avatar fits. Builder works in two steps: Collect lists the transforms, parents
 * first, and for a human checks them against the description; Build then makes list entry i into
 * skeleton node i. Build may therefore only follow a Collect that returned no error. For a human,
 * HumanMapping ties bone numbers to list indices, HumanParts cuts out the smaller skeleton that
 * the human uses, and SetupAxes prepares its joints. FindAvatarRoot stands apart and compares
 * hashed paths or names.
 */
#include "Modules/Animation/Avatar/AvatarBuilder.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

#include <algorithm>
#include <functional>

namespace
{
struct NamedTransform
{
    const char* GetName() const { return transform->GetName(); }

    const Transform* transform;
    // Build hashes this into the node's ID, so transforms with equal paths get equal IDs.
    core::string path; ///< from below the root
};
using NamedTransforms = dynamic_array<NamedTransform>;

/// All below, parents first, save those that the filter leaves out.
void CollectTransforms(const Transform& transform, const core::string& path,
                       const std::function<bool(const char*)>& isIncluded, NamedTransforms& list)
{
    // The children of a transform that is left out are still visited, and its name stays part of
    // their paths. They can thus be listed without their parent, which CheckParents and
    // RemoveOrphans deal with.
    if (isIncluded(transform.GetName()))
        list.push_back({&transform, path});
    for (Transform& child : transform.GetChildren())
    {
        core::string childPath = path;
        AppendTransformPath(childPath, child.GetName());
        CollectTransforms(child, childPath, isIncluded, list);
    }
}

/// Returns the first one of that name, or -1.
int32_t FindByName(const NamedTransforms& list, const core::string& name, size_t first = 0)
{
    // A later start skips entries on purpose: CheckBones begins behind one hit to look for a
    // second, and PlaceSkeleton begins at 1 to pass over the root.
    for (size_t i = first; i < list.size(); ++i)
        if (name == list[i].GetName())
            return int32_t(i);
    return -1;
}

int32_t FindTransform(const NamedTransforms& list, const Transform* transform)
{
    const auto found = std::find_if(list.begin(), list.end(),
                                    [&](const NamedTransform& entry) { return entry.transform == transform; });
    return found == list.end() ? -1 : int32_t(found - list.begin());
}

/// Tells for each bone of a human which transform of a list stands for it.
struct HumanMapping
{
    // Goes from bone number to bone name, to the description's entry, to its transform name, to a
    // list index; the first match wins in both searches. The pointers lead into the description,
    // which must outlive the mapping, and the indices hold only for the list given here.
    HumanMapping(const HumanDescription& description, const NamedTransforms& list)
    {
        for (int32_t bone = 0; bone < kAllHumanBoneCount; ++bone)
        {
            const core::string name = GetHumanBoneName(bone);
            const auto found = std::find_if(description.m_Human.begin(), description.m_Human.end(),
                                            [&](const HumanBone& human) { return human.m_HumanName == name; });
            bones[bone] = found == description.m_Human.end() ? nullptr : &*found;
            // A -1 can mean that the description lacks the bone or that its transform isn't in the
            // list. CheckBones tells the two apart by the pointer.
            nodes[bone] = bones[bone] ? FindByName(list, bones[bone]->m_BoneName) : -1;
        }
    }

    const HumanBone* bones[kAllHumanBoneCount]; ///< in the description, or null
    int32_t nodes[kAllHumanBoneCount];          ///< in the list, or -1
};

// --- What may be wrong. Each returns a text, or nothing. ---

core::string CheckDescription(const HumanDescription& description)
{
    const dynamic_array<HumanBone>& bones = description.m_Human;
    // Only the body's bones are looked at, so a description without fingers can pass.
    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
    {
        const char* name = BodyBoneName(bone);
        if (IsRequiredBone(bone) &&
            std::none_of(bones.begin(), bones.end(), [&](const HumanBone& human) { return human.m_HumanName == name; }))
            return core::Format("Required human bone '%s' not found", name);
    }
    // Compares each pair of entries once, by the field that is passed in. An entry without a
    // transform name is never the first of a pair, so two blank transform names don't count as a
    // duplicate.
    const auto findPair = [&](core::string HumanBone::*name) -> std::pair<const HumanBone*, const HumanBone*>
    {
        for (size_t i = 0; i < bones.size(); ++i)
            for (size_t j = i + 1; j < bones.size(); ++j)
                if (!bones[i].m_BoneName.empty() && bones[j].*name == bones[i].*name)
                    return {&bones[i], &bones[j]};
        return {};
    };
    if (const auto [first, second] = findPair(&HumanBone::m_HumanName); first)
        return core::Format("Found duplicate human bone '%s' with transform '%s' and '%s'", first->m_HumanName.c_str(),
                            second->m_BoneName.c_str(), first->m_BoneName.c_str());
    if (const auto [first, second] = findPair(&HumanBone::m_BoneName); first)
        return core::Format("Found duplicate transform '%s' for human bone '%s' and '%s'", first->m_BoneName.c_str(),
                            second->m_HumanName.c_str(), first->m_HumanName.c_str());
    return {};
}

/// The ends of branches that stand for no bone don't matter.
void RemoveUnmappedLeaves(NamedTransforms& list, const HumanDescription& description)
{
    core::hash_set<core::string> kept(kMemTempAlloc), bones(kMemTempAlloc);
    for (const HumanBone& bone : description.m_Human)
        bones.insert(bone.m_BoneName);
    // Going backwards meets children before their parents, so one pass settles whole branches. In
    // a chain A, B, C, D where only A and C are bones, D goes, C stays, B stays because of C, and
    // A stays. Erasing shifts only entries that were already visited.
    for (size_t i = list.size(); i-- > 0;)
    {
        const Transform& transform = *list[i].transform;
        bool isKept = bones.contains(transform.GetName());
        // Kept transforms are remembered by name, not by address, so a child counts as kept when
        // any kept transform has its name.
        for (uint32_t child = 0; child < transform.GetChildCount() && !isKept; ++child)
            isKept = kept.contains(transform.GetChild(child).GetName());
        if (isKept)
            kept.insert(core::string(transform.GetName()));
        else
            list.erase(list.begin() + i);
    }
}

/// Removes the transforms that hang on one that was left out, since they have no place in the skeleton.
void RemoveOrphans(NamedTransforms& list)
{
    core::hash_set<const Transform*> kept(kMemTempAlloc);
    NamedTransforms connected(kMemTempAlloc);
    for (const NamedTransform& entry : list)
    {
        // The first entry is let in without a parent. After it, one pass is enough because parents
        // come first: when a transform is dropped, its children don't find it among the kept ones
        // and drop out too.
        if (!kept.empty() && !kept.contains(entry.transform->GetParent()))
            continue;
        kept.insert(entry.transform);
        connected.push_back(entry);
    }
    list = std::move(connected);
}

core::string CheckBones(const HumanMapping& mapping, const NamedTransforms& list)
{
    // Fingers aren't checked here. A finger whose transform is missing keeps index -1, and the
    // human is built without it.
    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
    {
        const HumanBone* human = mapping.bones[bone];
        if (!human)
            continue;
        const int32_t node = mapping.nodes[bone];
        if (node == -1)
            return core::Format("Transform '%s' for human bone '%s' not found", human->m_BoneName.c_str(),
                                human->m_HumanName.c_str());
        // Bones are tied to transforms by name alone, so a second transform of that name would
        // leave the choice to the list's order.
        const int32_t other = FindByName(list, human->m_BoneName, size_t(node) + 1);
        if (other != -1)
            return core::Format("Ambiguous Transform '%s' and '%s' found in hierarchy for human bone '%s'. Transform "
                                "name mapped to a human bone must be unique.",
                                list[node].path.c_str(), list[other].path.c_str(), human->m_HumanName.c_str());
    }
    // HumanParts makes the parent of the hips node 0 of the human's skeleton, so that parent has
    // to exist and be in the list.
    if (const int32_t hips = mapping.nodes[kHips]; hips != -1)
    {
        const Transform* parent = list[hips].transform->GetParent();
        if (!parent)
            return core::Format("Hips bone '%s' must have a parent", list[hips].GetName());
        if (FindTransform(list, parent) == -1)
            return core::Format("Hips bone parent '%s' must be included in the HumanDescription Skeleton",
                                parent->GetName());
    }
    for (int32_t bone = 0; bone < kAllHumanBoneCount; ++bone)
    {
        // Climbs to the nearest required bone, since optional ones in between may have no
        // transform to compare with.
        int32_t parent = BoneParent(bone);
        while (parent != -1 && !IsRequiredBone(parent))
            parent = BoneParent(parent);
        const int32_t node = mapping.nodes[bone], parentNode = parent == -1 ? -1 : mapping.nodes[parent];
        if (node != -1 && parentNode != -1 && !list[node].transform->IsChildOf(*list[parentNode].transform))
            return core::Format("Transform '%s' is not an ancestor of '%s'", list[parentNode].GetName(),
                                list[node].GetName());
    }
    return {};
}

core::string CheckParents(const HumanDescription& description, const NamedTransforms& list, const Transform& root)
{
    for (const NamedTransform& entry : list)
    {
        // A missing root is left to Collect, which has its own message for it; hence the exception
        // for transforms directly below the root.
        const Transform* parent = entry.transform->GetParent();
        if (entry.transform != &root && parent != &root && FindTransform(list, parent) == -1)
            return core::Format("Transform '%s' parent '%s' must be included in the HumanDescription Skeleton",
                                entry.GetName(), parent->GetName());
    }
    // Without stored parent names there is nothing further to compare.
    if (!description.m_SkeletonHasParents)
        return {};
    for (const NamedTransform& entry : list)
    {
        if (entry.transform == &root)
            continue;
        const auto bone = std::find_if(description.m_Skeleton.begin(), description.m_Skeleton.end(),
                                       [&](const SkeletonBone& bone) { return bone.m_Name == entry.GetName(); });
        if (bone == description.m_Skeleton.end())
            return core::Format("Transform '%s' not found in HumanDescription.", entry.GetName());
        // The root may have another name by now.
        const char* parent = entry.transform->GetParent()->GetName();
        // An empty parent name accepts any parent, and so does the name of the skeleton's first
        // entry, which stands for the root. That entry exists, because a bone was just found in
        // the skeleton.
        const core::string& expected = bone->m_ParentName;
        if (!expected.empty() && expected != description.m_Skeleton[0].m_Name && expected != parent)
            return core::Format(
                "Parent for '%s' differs from one found in HumanDescription. '%s' was found instead of '%s'.",
                entry.GetName(), parent, expected.c_str());
    }
    return {};
}

// --- Building ---

class Builder
{
public:
    /// Makes a builder. Whatever a known avatar says of the transforms stays as it is, wherever they are by now.
    Builder(GameObject& root, const HumanDescription& description, bool isHuman, const AvatarConstant* known = nullptr)
        : m_Root(*root.GetTransform()), m_Description(description), m_IsHuman(isHuman), m_Known(known)
    {
    }

    /// Lists the transforms below the root. With the filter, it lists only those that the description's skeleton names.
    core::string Collect(bool usesSkeleton);
    // Returns null when PrepareAvatar refuses the data. What it allocates stays in the caller's
    // allocator, and the paths are added to the table by their hash.
    AvatarConstant* Build(RuntimeAllocator& allocator, Avatar::PathTable& paths);

private:
    void PlaceSkeleton(SkeletonPose& pose) const;
    bool KnowsHuman(const Skeleton& skeleton) const;
    Human* BuildHuman(const Skeleton& skeleton, const SkeletonPose& pose, RuntimeAllocator& allocator) const;

    // The root, the description and the known avatar are not copied, so they have to outlive the
    // builder.
    const Transform& m_Root;
    const HumanDescription& m_Description;
    const bool m_IsHuman;
    // Null when an avatar is built from scratch.
    const AvatarConstant* const m_Known;
    NamedTransforms m_Transforms{kMemTempAlloc};
};

// Appends to the builder's list, so call it once for each builder. On success the root is entry 0,
// since it is visited first and passes both filters.
core::string Builder::Collect(bool usesSkeleton)
{
    const auto all = [](const char*) { return true; };
    // This search needs the list of all transforms, so it comes before any filter is applied. A
    // name that is empty asks for no root motion bone and is not an error.
    const core::string& rootMotion = m_Description.m_RootMotionBoneName;
    CollectTransforms(m_Root, "", all, m_Transforms);
    if (!m_IsHuman && !rootMotion.empty() && FindByName(m_Transforms, rootMotion) == -1)
        return core::Format("Cannot find root motion transform '%s'.", rootMotion.c_str());
    if (usesSkeleton)
    {
        core::hash_set<core::string> names(kMemTempAlloc);
        // The root is let in under its present name, which needn't be the one in the description.
        names.insert(core::string(m_Root.GetName()));
        for (const SkeletonBone& bone : m_Description.m_Skeleton)
            names.insert(bone.m_Name);
        m_Transforms.clear();
        CollectTransforms(
            m_Root, "", [&](const char* name) { return names.contains(name); }, m_Transforms);
    }
    if (!m_IsHuman)
        return {};

    // The checks run on a trimmed copy, so that branches without bones can't fail them. The full
    // list keeps those branches, and they become nodes of the avatar.
    NamedTransforms bones = m_Transforms;
    RemoveUnmappedLeaves(bones, m_Description);
    core::string error = CheckBones(HumanMapping(m_Description, bones), bones);
    if (error.empty())
        error = CheckParents(m_Description, bones, m_Root);
    if (error.empty() && FindByName(bones, m_Root.GetName()) == -1)
        error = core::Format("Root '%s' has not been included in avatar transforms.", m_Root.GetName());
    // Build looks up parents in this list, and an entry without its parent there would become a
    // second node with parent -1.
    RemoveOrphans(m_Transforms);
    return error;
}

AvatarConstant* Builder::Build(RuntimeAllocator& allocator, Avatar::PathTable& paths)
{
    const uint32_t count = uint32_t(m_Transforms.size());
    auto* avatar = allocator.New<AvatarConstant>();
    Skeleton& skeleton = *CreateSkeleton(count, 0, allocator);
    SkeletonPose& defaults = *CreateSkeletonPose(count, allocator);
    SkeletonPose& pose = *CreateSkeletonPose(count, allocator);
    avatar->m_AvatarSkeleton = &skeleton;
    avatar->m_DefaultPose = &defaults;
    avatar->m_AvatarSkeletonPose = &pose;
    avatar->m_SkeletonNameIDArray.Allocate(count, allocator);

    core::hash_map<const Transform*, int32_t> nodes(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
    {
        const NamedTransform& entry = m_Transforms[i];
        // Parents are listed first, so a parent's index is already known when its child comes up.
        // Only the root finds none.
        const auto parent = nodes.find(entry.transform->GetParent());
        skeleton.m_Node[i].m_ParentId = parent == nodes.end() ? -1 : parent->second;
        nodes[entry.transform] = int32_t(i);
        skeleton.m_ID[i] = HashName(entry.path);
        paths.insert(skeleton.m_ID[i], entry.path);
        // The root gets 0 instead of a name hash, which makes the data independent of what the
        // root is called.
        avatar->m_SkeletonNameIDArray[i] = i == 0 ? 0 : HashName(entry.GetName());
        defaults[i] = GetLocalXform(entry.transform->GetTransformAccess());
    }
    // Both poses start from the transforms as they are now. Only this one then takes the
    // description's placement, so the default pose keeps the present one.
    SkeletonPoseCopy(defaults, pose);
    PlaceSkeleton(pose);
    if (m_Known)
    {
        // This comes after PlaceSkeleton so that the known avatar wins over the description. Nodes
        // are matched by path hash, because indices differ once transforms were added or removed.
        SkeletonPoseCopyByID(*m_Known->m_AvatarSkeleton, *m_Known->m_AvatarSkeletonPose, skeleton, pose);
        SkeletonPoseCopyByID(*m_Known->m_AvatarSkeleton, *m_Known->m_DefaultPose, skeleton, defaults);
    }

    // Copying keeps the human as it is, including muscle limits and parameters that scripts have
    // set. Otherwise it is computed anew from the pose, which must be final by now.
    if (m_IsHuman)
        avatar->m_Human =
            KnowsHuman(skeleton) ? CopyHuman(*m_Known->m_Human, allocator) : BuildHuman(skeleton, pose, allocator);
    else if (!m_Description.m_RootMotionBoneName.empty())
        avatar->m_RootMotionBoneIndex = FindByName(m_Transforms, m_Description.m_RootMotionBoneName);
    if (avatar->m_RootMotionBoneIndex != -1)
        avatar->m_RootMotionBoneX.q = ToLanes(m_Transforms[avatar->m_RootMotionBoneIndex].transform->GetRotation());
    return PrepareAvatar(*avatar, allocator) ? avatar : nullptr;
}

/// Places the skeleton as the description has it. Nodes that it doesn't mention stay as they are.
void Builder::PlaceSkeleton(SkeletonPose& pose) const
{
    for (size_t i = 0; i < m_Description.m_Skeleton.size(); ++i)
    {
        const SkeletonBone& bone = m_Description.m_Skeleton[i];
        // The first entry goes to node 0 whatever its name, so a renamed root is still placed. The
        // others are searched from 1, so a bone that shares the root's name can't overwrite it.
        const int32_t node = i == 0 ? 0 : FindByName(m_Transforms, bone.m_Name, 1);
        if (node != -1)
            pose[node] = {ToLanes(bone.m_Position), ToLanes(bone.m_Rotation), ToLanes(bone.m_Scale)};
    }
}

/// Whether the known avatar's human still has all of its bones in this skeleton.
bool Builder::KnowsHuman(const Skeleton& skeleton) const
{
    if (!m_Known)
        return false;
    // These IDs are path hashes, so renaming a bone or moving it below another parent makes this
    // fail. The human exists here, because a known avatar and the human flag come from the same
    // avatar.
    const BlobArray<uint32_t>& ids = m_Known->m_Human->m_Skeleton->m_ID;
    return std::all_of(ids.begin(), ids.end(), [&](uint32_t id) { return SkeletonFindNode(skeleton, id) != -1; });
}

/// The bones of a human, and what lies between them. Node 0 is what carries the hips.
struct HumanParts
{
    HumanParts(const HumanMapping& mapping, const Skeleton& skeleton, RuntimeAllocator& allocator);

    Skeleton* skeleton;
    int32_t nodes[kAllHumanBoneCount]; ///< of each bone; -1: the human doesn't have it
};

// Takes the bones, all nodes between them and the hips, and the parent of the hips. Say nodes 0 to
// 5 form one chain, with bones at 2 (the hips) and 4. Then 2, 3 and 4 are parts, and the new
// skeleton has 3 + 1 nodes: 1 becomes 0, 2 becomes 1, 3 becomes 2 and 4 becomes 3. Nodes 0 and 5
// are left out. The two bones get axes 0 and 1, and node 3 between them gets none.
HumanParts::HumanParts(const HumanMapping& mapping, const Skeleton& whole, RuntimeAllocator& allocator)
{
    const int32_t hips = mapping.nodes[kHips];
    dynamic_array<bool> isBone(whole.GetNodeCount(), false, kMemTempAlloc);
    dynamic_array<bool> isPart(whole.GetNodeCount(), false, kMemTempAlloc);
    for (const int32_t bone : mapping.nodes)
    {
        if (bone == -1)
            continue;
        isBone[bone] = true;
        // Parents have lower indices than their children, so climbing from a bone passes the hips
        // and ends at the first index below them.
        for (int32_t node = bone; node >= hips; node = whole.GetParent(node))
            isPart[node] = true;
    }
    const uint32_t partCount = uint32_t(std::count(isPart.begin(), isPart.end(), true));
    const uint32_t boneCount = uint32_t(std::count(isBone.begin(), isBone.end(), true));
    skeleton = CreateSkeleton(partCount + 1, boneCount, allocator);

    dynamic_array<int32_t> places(whole.GetNodeCount(), -1, kMemTempAlloc);
    int32_t place = 0, axes = 0;
    const auto add = [&](int32_t node)
    {
        const int32_t parent = whole.GetParent(node);
        // The parent's place is known already, because nodes are added in ascending order after
        // the parent of the hips. Place 0 never gets axes, as it only carries the hips.
        skeleton->m_Node[place] = {place == 0 ? -1 : places[parent], isBone[node] && place ? axes++ : -1};
        skeleton->m_ID[place] = whole.m_ID[node];
        places[node] = place++;
    };
    add(whole.GetParent(hips));
    for (uint32_t node = 0; node < isPart.size(); ++node)
        if (isPart[node])
            add(int32_t(node));
    for (int32_t bone = 0; bone < kAllHumanBoneCount; ++bone)
        nodes[bone] = mapping.nodes[bone] == -1 ? -1 : places[mapping.nodes[bone]];
}

/// Joints turn about axes that follow from the posture. Where the root stands, and how large it is, doesn't count.
void SetupAxes(Human& human, const Skeleton& parts, const Skeleton& skeleton, const SkeletonPose& pose,
               RuntimeAllocator& allocator)
{
    SkeletonPose& local = *CreateSkeletonPose(skeleton.GetNodeCount(), allocator);
    SkeletonPose& global = *CreateSkeletonPose(skeleton.GetNodeCount(), allocator);
    SkeletonPose& humanPose = *CreateSkeletonPose(parts.GetNodeCount(), allocator);
    SkeletonPoseCopy(pose, local);
    // Clearing the root before the global pose is computed takes its placement out of every node
    // below it.
    local[0] = {};
    SkeletonPoseComputeGlobal(skeleton, local, global);
    SkeletonPoseCopyByID(skeleton, global, parts, humanPose);
    // Has to follow the copy, which may write node 0. The other nodes keep the values computed
    // with the real carrier of the hips.
    humanPose[0] = {};
    HumanAdjustMass(human);
    HumanSetupAxes(human, humanPose);
    if (human.m_HasLeftHand)
        HandSetupAxes(*human.m_LeftHand, humanPose, parts, true);
    if (human.m_HasRightHand)
        HandSetupAxes(*human.m_RightHand, humanPose, parts, false);
    DestroySkeletonPose(&humanPose, allocator);
    DestroySkeletonPose(&global, allocator);
    DestroySkeletonPose(&local, allocator);
}

Human* Builder::BuildHuman(const Skeleton& skeleton, const SkeletonPose& pose, RuntimeAllocator& allocator) const
{
    // Maps onto the full list, not onto the trimmed copy that Collect checked: the indices must be
    // those of the skeleton's nodes, which were made from this list.
    const HumanMapping mapping(m_Description, m_Transforms);
    const HumanParts parts(mapping, skeleton, allocator);
    Human* human =
        CreateHuman(parts.skeleton, CreateSkeletonPose(parts.skeleton->GetNodeCount(), allocator), allocator);
    std::copy_n(parts.nodes, kHumanBoneCount, human->m_HumanBoneIndex);
    // Both hands are created even when no finger is mapped; the flag alone says whether a hand has
    // bones. The bones of a hand have consecutive numbers from firstBone on.
    const auto makeHand = [&](int32_t firstBone, bool& hasHand)
    {
        auto* hand = allocator.New<Hand>();
        for (int32_t i = 0; i < kHandBoneCount; ++i)
        {
            hand->m_HandBoneIndex[i] = parts.nodes[firstBone + i];
            hasHand |= hand->m_HandBoneIndex[i] != -1;
        }
        return hand;
    };
    human->m_LeftHand = makeHand(kFirstLeftFingerBone, human->m_HasLeftHand);
    human->m_RightHand = makeHand(kFirstRightFingerBone, human->m_HasRightHand);

    human->m_ArmTwist = m_Description.m_ArmTwist;
    human->m_ForeArmTwist = m_Description.m_ForeArmTwist;
    human->m_UpperLegTwist = m_Description.m_UpperLegTwist;
    human->m_LegTwist = m_Description.m_LegTwist;
    human->m_ArmStretch = m_Description.m_ArmStretch;
    human->m_LegStretch = m_Description.m_LegStretch;
    human->m_FeetSpacing = m_Description.m_FeetSpacing;
    human->m_HasTDoF = m_Description.m_HasTranslationDoF;

    SetupAxes(*human, *parts.skeleton, skeleton, pose, allocator);
    // Limits are set after the axes, so that the setup can't overwrite them. A joint implies a
    // mapped bone, so its description is not null. Bones that aren't marked as modified keep what
    // the setup gave them.
    for (int32_t bone = 0; bone < kAllHumanBoneCount; ++bone)
    {
        const HumanBone* description = mapping.bones[bone];
        Axes* joint = parts.nodes[bone] == -1 ? nullptr : parts.skeleton->GetAxes(parts.nodes[bone]);
        if (!joint || !description->m_Limit.m_Modified)
            continue;
        const SkeletonBoneLimit& limit = description->m_Limit;
        // Descriptions hold degrees and joints hold radians: a limit of -90 to 90 becomes about
        // -1.57 to 1.57.
        joint->m_Limit = {ToLanes(limit.m_Min) * kDegreesToRadians, ToLanes(limit.m_Max) * kDegreesToRadians};
    }
    return human;
}
} // namespace

core::string BuildAvatar(Avatar& avatar, GameObject& root, const HumanDescription& description, bool isHuman)
{
    Builder builder(root, description, isHuman);
    core::string error = isHuman ? CheckDescription(description) : core::string();
    // Only a human with a described skeleton is filtered. Otherwise an empty skeleton would filter
    // out everything but the root.
    if (error.empty())
        error = builder.Collect(isHuman && !description.m_Skeleton.empty());
    if (!error.empty())
        return core::Format("AvatarBuilder '%s': %s", root.GetName(), error.c_str());

    // Temporary memory is enough, because the avatar takes copies of the constant and the paths
    // before both go out of scope.
    AnimationBlobAllocator allocator(30720, kMemTempAlloc);
    Avatar::PathTable paths(kMemTempAlloc);
    if (const AvatarConstant* constant = builder.Build(allocator, paths))
        avatar.SetAvatarConstant(*constant, paths, description);
    return {};
}

AvatarConstant* BuildAvatarConstantForHierarchy(const Avatar* avatar, GameObject& root, RuntimeAllocator& allocator)
{
    // Without a usable avatar this goes on with an empty description, and the result is a plain
    // skeleton of all transforms.
    const bool isValid = avatar && avatar->IsValid(), isHuman = isValid && avatar->IsHuman();
    const HumanDescription description = isValid ? avatar->GetHumanDescription() : HumanDescription();
    core::string error;
    if (isHuman)
        error =
            description.m_Human.empty()
                ? core::Format("Avatar '%s' is configured as a Humanoid but his HumanDescription is empty, reimport "
                               "the asset or create a new one.",
                               avatar->GetName())
                : CheckDescription(description);
    const AvatarConstant* known = isValid ? avatar->GetAvatarConstant() : nullptr;
    // An avatar without nodes has no poses to take over, so it counts as unknown.
    Builder builder(root, description, isHuman, known && known->GetNodeCount() ? known : nullptr);
    if (error.empty())
        error = builder.Collect(false);
    if (!error.empty())
    {
        LogErrorObject(root.GetInstanceID(), "%s", error.c_str());
        return nullptr;
    }
    Avatar::PathTable paths(kMemTempAlloc);
    return builder.Build(allocator, paths);
}

// --- Where an avatar fits ---

/// How many of the skeleton's transforms there are below, starting with those on the node.
static uint32_t CountMatches(const Skeleton& skeleton, int32_t node, const Transform& transform,
                             const core::string& path)
{
    uint32_t count = 0;
    for (const Transform& child : transform.GetChildren())
    {
        core::string childPath = path;
        AppendTransformPath(childPath, child.GetName());
        // Paths start at the candidate, which plays the skeleton's node 0. A child that doesn't
        // match ends its branch. With a skeleton of A, B below A, and C, a candidate that has A, B
        // below A, and D scores 2.
        const int32_t childNode = SkeletonFindNode(skeleton, HashName(childPath));
        if (childNode != -1 && skeleton.GetParent(childNode) == node)
            count += 1 + CountMatches(skeleton, childNode, child, childPath);
    }
    return count;
}

static uint32_t CountNameMatches(const BlobArray<uint32_t>& names, const Transform& transform)
{
    uint32_t count = 0;
    // Looks at direct children only and counts each occurrence in the array: if a child's name
    // occurs twice in the avatar, it adds 2.
    for (const Transform& child : transform.GetChildren())
        count += uint32_t(std::count(names.begin(), names.end(), HashName(child.GetName())));
    return count;
}

Transform* FindAvatarRoot(const AvatarConstant& avatar, Transform& root, bool hasTransformHierarchy)
{
    if (avatar.GetNodeCount() == 0)
        return nullptr;
    NamedTransforms transforms(kMemTempAlloc);
    CollectTransforms(
        root, "", [](const char*) { return true; }, transforms);
    const Transform* best = nullptr;
    uint32_t bestCount = 0;
    // Counted by path, a transform can't score more than the number of transforms below it, and
    // those all follow it in the list. With 10 transforms and a best score of 6, the search ends
    // at index 4.
    for (size_t i = 0; i < transforms.size() && transforms.size() - i > bestCount; ++i)
    {
        const Transform& transform = *transforms[i].transform;
        const uint32_t count = hasTransformHierarchy ? CountMatches(*avatar.m_AvatarSkeleton, 0, transform, "")
                                                     : CountNameMatches(avatar.m_SkeletonNameIDArray, transform);
        // On a tie the earlier transform stays, and a score of 0 is never taken, so null remains
        // when nothing matches.
        if (count <= bestCount)
            continue;
        bestCount = count;
        best = &transform;
    }
    // The subtree came in as non-const; only the list made it const.
    return const_cast<Transform*>(best);
}
