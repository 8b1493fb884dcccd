#include "GameData/Avatar.h"

#include "GameData/AnimationRecords.h"
#include "GameData/AnimatorController.h"

namespace GameData
{

Field Float3(std::string name, std::array<float, 3> value)
{
    Field field = Vector3(std::move(name), value);
    field.type = "float3";
    return field;
}
Field Float4(std::string name, std::array<float, 4> value)
{
    Field field = Vector4(std::move(name), value);
    field.type = "float4";
    return field;
}
Field Xform(std::string name, std::array<float, 3> position)
{
    return Struct(std::move(name), "xform", {Float3("t", position), Float4("q", {0, 0, 0, 1}), Float3("s", {1, 1, 1})});
}

static Field Skeleton(std::string name, const std::vector<AvatarNode>& nodes)
{
    const Field axes = Struct("data", "Axes",
                              {Float4("m_PreQ", {}), Float4("m_PostQ", {}), Float3("m_Sgn", {}),
                               Struct("m_Limit", "Limit", {Float3("m_Min", {}), Float3("m_Max", {})}),
                               Float("m_Length", 0), UInt("m_Type", 0)});
    std::vector<uint32_t> ids;
    for (const AvatarNode& node : nodes)
        ids.push_back(NameID(node.path));
    const auto describeNode = [](const AvatarNode& node) {
        return Struct("data", "Node", {Int("m_ParentId", node.parent), Int("m_AxesId", -1)});
    };
    return OffsetPtr(std::move(name), Struct("data", "Skeleton",
                                             {BlobVector("m_Node", nodes, describeNode), BlobUInts("m_ID", ids),
                                              BlobVector("m_AxesArray", axes, {})}));
}

static Field Pose(std::string name, const std::vector<AvatarNode>& nodes)
{
    const auto describe = [](const AvatarNode& node) { return Xform("data", node.position); };
    return OffsetPtr(std::move(name), Struct("data", "SkeletonPose", {BlobVector("m_X", nodes, describe)}));
}

static Field BlobInts(std::string name, const std::vector<int32_t>& values)
{
    return BlobVector(std::move(name), values, [](int32_t value) { return Int("data", value); });
}

static Field NoHuman()
{
    const auto fixed = [](std::string name, const auto& values, auto describe)
    {
        Field field = BlobVector(std::move(name), values, describe);
        field.type = "staticvector";
        return field;
    };
    const auto describeInt = [](int32_t value) { return Int("data", value); };
    const auto hand = [&](std::string name)
    {
        return OffsetPtr(std::move(name),
                         Struct("data", "Hand", {fixed("m_HandBoneIndex", std::vector<int32_t>(15, -1), describeInt)}));
    };
    // Together 82.5, in the order of the bones.
    std::vector<float> masses = {12,   10, 10, 4,    4,    0.8F, 0.8F, 2.5F, 12,   12, 1, 4, 0.5F,
                                 0.5F, 2,  2,  1.5F, 1.5F, 0.5F, 0.5F, 0.2F, 0.2F, 0,  0, 0};
    for (float& mass : masses)
        mass /= 82.49999F;
    return OffsetPtr(
        "m_Human", Struct("data", "Human",
                          {Xform("m_RootX"), Skeleton("m_Skeleton", {}), Pose("m_SkeletonPose", {}), hand("m_LeftHand"),
                           hand("m_RightHand"), fixed("m_HumanBoneIndex", std::vector<int32_t>(25, -1), describeInt),
                           fixed("m_HumanBoneMass", masses, [](float mass) { return Float("data", mass); }),
                           Float("m_Scale", 1), Float("m_ArmTwist", 0.5F), Float("m_ForeArmTwist", 0.5F),
                           Float("m_UpperLegTwist", 0.5F), Float("m_LegTwist", 0.5F), Float("m_ArmStretch", 0.05F),
                           Float("m_LegStretch", 0.05F), Float("m_FeetSpacing", 0), Bool("m_HasLeftHand", false),
                           Bool("m_HasRightHand", false), Bool("m_HasTDoF", false).Align()})
                       .Version(2));
}

static Field NoHumanDescription()
{
    const Field limit = Struct("m_Limit", "SkeletonBoneLimit",
                               {Vector3("m_Min", {}), Vector3("m_Max", {}), Vector3("m_Value", {}),
                                Float("m_Length", 0), Bool("m_Modified", false).Align()});
    const Field bone = Struct("data", "HumanBone", {String("m_BoneName", ""), String("m_HumanName", ""), limit});
    const Field skeletonBone = Struct("data", "SkeletonBone",
                                      {String("m_Name", ""), String("m_ParentName", ""), Vector3("m_Position", {}),
                                       Quaternion("m_Rotation", {}), Vector3("m_Scale", {})});
    return Struct("m_HumanDescription", "HumanDescription",
                  {Sequence("m_Human", "vector", bone, {}), Sequence("m_Skeleton", "vector", skeletonBone, {}),
                   Float("m_ArmTwist", 0.5F), Float("m_ForeArmTwist", 0.5F), Float("m_UpperLegTwist", 0.5F),
                   Float("m_LegTwist", 0.5F), Float("m_ArmStretch", 0.05F), Float("m_LegStretch", 0.05F),
                   Float("m_FeetSpacing", 0), Float("m_GlobalScale", 1), String("m_RootMotionBoneName", ""),
                   Bool("m_HasTranslationDoF", false), Bool("m_HasExtraRoot", false),
                   Bool("m_SkeletonHasParents", true).Align()})
        .Version(3);
}

StoredObject Avatar(const std::string& name, const std::vector<AvatarNode>& nodes, int32_t rootMotionNode)
{
    std::vector<uint32_t> nameIDs;
    std::vector<std::pair<uint32_t, std::string>> paths;
    std::vector<AvatarNode> chain; // from the root down to the one that leads the motion
    std::vector<int32_t> chainNodes;
    for (const AvatarNode& node : nodes)
    {
        nameIDs.push_back(NameID(std::string_view(node.path).substr(node.path.rfind('/') + 1)));
        paths.emplace_back(NameID(node.path), node.path);
    }
    for (int32_t node = rootMotionNode; node != -1; node = nodes[size_t(node)].parent)
    {
        chain.insert(chain.begin(), nodes[size_t(node)]);
        chainNodes.insert(chainNodes.begin(), node);
    }
    for (size_t i = 0; i < chain.size(); ++i)
        chain[i].parent = int32_t(i) - 1;

    return {
        .classID = 90,
        .className = "Avatar",
        .fields = {String("m_Name", name, 0x80001), UInt("m_AvatarSize", 0),
                   Struct("m_Avatar", "AvatarConstant",
                          {Skeleton("m_AvatarSkeleton", nodes), Pose("m_AvatarSkeletonPose", nodes),
                           Pose("m_DefaultPose", nodes), BlobUInts("m_SkeletonNameIDArray", nameIDs), NoHuman(),
                           BlobInts("m_HumanSkeletonIndexArray", {}), BlobInts("m_HumanSkeletonReverseIndexArray", {}),
                           Int("m_RootMotionBoneIndex", rootMotionNode), Xform("m_RootMotionBoneX"),
                           Skeleton("m_RootMotionSkeleton", chain), Pose("m_RootMotionSkeletonPose", {}),
                           BlobInts("m_RootMotionSkeletonIndexArray", chainNodes).Align()})
                       .Version(3),
                   Map(
                       "m_TOS", paths, [](uint32_t id) { return UInt("first", id); },
                       [](const std::string& path) { return String("second", path); }),
                   NoHumanDescription()}};
}

} // namespace GameData
