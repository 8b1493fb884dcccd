/*
 * Maps human bones to the nodes of a skeleton and measures the body from that map. Setup runs in
 * order: bones are assigned, HumanAdjustMass moves the shares of missing ones, then HumanSetupAxes
 * stores the reference root, scale, local pose and joint axes. The mass centre and root rotation
 * used there also serve for later global poses, where the rotation comes out relative to the
 * stored m_RootX. Both index the pose by node, so the bones they read must be assigned.
 */
#include "Modules/Animation/Human/Human.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/MuscleSpace.h"

#include <initializer_list>

Human::Human()
{
    constexpr float kTotalMass = 82.49999F; // not quite: the shares that avatars store add up to a little more than 1
    std::fill_n(m_HumanBoneIndex, kHumanBoneCount, -1);
    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
        m_HumanBoneMass[bone] = DefaultBoneMass(bone) / kTotalMass;
}

int32_t Human::FindNode(int32_t bone) const
{
    if (bone < 0 || bone >= kAllHumanBoneCount)
        return -1;
    if (bone < kHumanBoneCount)
        return m_HumanBoneIndex[bone];
    // Finger bones are numbered after those of the body, first the left hand's, then the right's.
    // The flag decides alone, so a set flag needs a hand behind it; IsValidHuman checks that.
    if (bone < kFirstRightFingerBone)
        return m_HasLeftHand ? m_LeftHand->m_HandBoneIndex[bone - kFirstLeftFingerBone] : -1;
    return m_HasRightHand ? m_RightHand->m_HandBoneIndex[bone - kFirstRightFingerBone] : -1;
}

// The human takes over the skeleton and the pose: DestroyHuman destroys both along with it. Hands
// are left out until someone adds them and sets their flags.
Human* CreateHuman(Skeleton* skeleton, SkeletonPose* pose, RuntimeAllocator& allocator)
{
    auto* human = allocator.New<Human>();
    human->m_Skeleton = skeleton;
    human->m_SkeletonPose = pose;
    return human;
}

void DestroyHuman(Human* human, RuntimeAllocator& allocator)
{
    if (!human)
        return;
    DestroySkeleton(human->m_Skeleton, allocator);
    DestroySkeletonPose(human->m_SkeletonPose, allocator);
    allocator.Delete(human->m_LeftHand);
    allocator.Delete(human->m_RightHand);
    allocator.Delete(human);
}

bool IsValidHuman(const Human& human)
{
    // The skeleton is dereferenced at once, so IsHuman has to hold before this is called.
    const Skeleton& skeleton = *human.m_Skeleton;
    const int32_t nodeCount = int32_t(skeleton.GetNodeCount());
    if (!human.m_SkeletonPose || int32_t(human.m_SkeletonPose->size()) != nodeCount)
        return false;
    if (nodeCount < 2) // the root, and what hangs on it
        return false;
    // A joint needs axes as well as a node in range, because Human::GetAxes dereferences them.
    // Negative nodes don't get here: HasBone sorts them out.
    const auto isJoint = [&](int32_t node) { return node < nodeCount && skeleton.GetAxes(node); };
    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
        if (human.HasBone(bone) ? !isJoint(human.GetNode(bone)) : IsRequiredBone(bone))
            return false;
    for (const auto& [hand, hasHand] :
         {std::pair(&human.m_LeftHand, human.m_HasLeftHand), {&human.m_RightHand, human.m_HasRightHand}})
    {
        if (!hasHand)
            continue;
        if (!*hand)
            return false;
        // Negative entries pass, as they stand for finger bones that the skeleton lacks.
        for (const int32_t node : (*hand)->m_HandBoneIndex)
            if (node >= nodeCount)
                return false;
    }
    return true;
}

// --- Setup ---

void HumanAdjustMass(Human& human)
{
    // The order matters, since a share can travel several steps. Without neck and upper chest, the
    // neck's share goes to the upper chest first and then on to the chest with the upper chest's
    // own. The exchange leaves 0 behind, so a second call moves nothing more.
    constexpr HumanBoneIndex kHeirs[][2] = {
        {kNeck, kUpperChest}, {kLeftShoulder, kUpperChest}, {kRightShoulder, kUpperChest}, {kUpperChest, kChest},
        {kChest, kSpine},     {kLeftToes, kLeftFoot},       {kRightToes, kRightFoot}};
    for (const auto [bone, heir] : kHeirs)
        if (!human.HasBone(bone))
            human.m_HumanBoneMass[heir] += std::exchange(human.m_HumanBoneMass[bone], 0.0F);
}

namespace
{
/// Where a bone ends: at which other bone, and by which factor it counts as longer than the way there.
struct BoneEnd
{
    int32_t bone;
    // A negative factor points away from the other bone.
    float lengthFactor = 1;
};

BoneEnd GetBoneEnd(const Human& human, int32_t bone)
{
    // Returns the first bone that exists, but the last of the list without a test. A spine with
    // neither chest nor upper chest ends at the neck, or else at the head.
    const auto firstOf = [&](std::initializer_list<int32_t> bones)
    { return *std::find_if(bones.begin(), bones.end() - 1, [&](int32_t end) { return human.HasBone(end); }); };
    switch (bone)
    {
    case kHips:
        return {kSpine};
    case kLeftUpperLeg:
    case kRightUpperLeg:
    case kLeftLowerLeg:
    case kRightLowerLeg:
    case kLeftShoulder:
    case kRightShoulder:
    case kLeftUpperArm:
    case kRightUpperArm:
    case kLeftLowerArm:
    case kRightLowerArm:
        return {bone + 2}; // left and right alternate
    case kSpine:
        return {firstOf({kChest, kUpperChest, kNeck, kHead})};
    case kChest:
        return {firstOf({kUpperChest, kNeck, kHead})};
    case kUpperChest:
        return {firstOf({kNeck, kHead})};
    case kNeck:
        return {kHead};
    case kHead: // away from what is below it
    {
        const int32_t below = firstOf({kNeck, kChest, kSpine});
        return {below, below == kNeck ? -1.0F : below == kChest ? -0.5F : -0.25F};
    }
    case kLeftHand:
    case kRightHand:
        return {bone - 2, -0.5F};
    case kLeftToes:
        return {kLeftFoot, 0.5F};
    case kRightToes:
        return {kRightFoot, 0.5F};
    default:
        return {-1, 0.1F};
    }
}
} // namespace

void HumanSetupAxes(Human& human, const SkeletonPose& global)
{
    // HumanComputeRootRotation takes the stored root rotation out of its result. It must be the
    // identity here, or a second setup would measure against the old reference.
    human.m_RootX = {};
    const Float4 center = HumanGetMassCenter(human, global);
    human.m_RootX = {center, HumanComputeRootRotation(human, global)};
    // Heights count from y = 0, so the pose has to stand on that plane: a centre at (0, 0.98,
    // 0.02) gives a scale of 0.98.
    human.m_Scale = center[1];
    SkeletonPoseComputeLocal(*human.m_Skeleton, global, *human.m_SkeletonPose);

    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
    {
        if (!human.HasBone(bone))
            continue;
        const int32_t node = human.GetNode(bone);
        BoneEnd end = GetBoneEnd(human, bone);
        if (bone == kLeftFoot || bone == kRightFoot)
            end = {-1, -global[node].t[1]}; // the height of the ankle
        SetupAxes(*human.m_Skeleton, global, BodyBoneAxesDefault(bone), node,
                  end.bone == -1 ? -1 : human.GetNode(end.bone), true, end.lengthFactor);
    }
}

void HandSetupAxes(const Hand& hand, const SkeletonPose& global, const Skeleton& skeleton, bool isLeft)
{
    for (int32_t i = 0; i < kHandBoneCount; ++i)
    {
        // Neighbours in the array are neighbours in the finger. The tests on the phalange keep
        // node[1] and node[-1] within the same finger, and so within the array. A phalange without
        // a next one is measured from the previous one instead, pointing away from it at 0.75 of
        // that length; one with neither gets -1.
        const int32_t* node = &hand.m_HandBoneIndex[i];
        if (*node < 0)
            continue;
        const int32_t phalange = i % kPhalangeCount;
        const int32_t next = phalange == kPhalangeCount - 1 ? -1 : std::max(node[1], -1);
        const int32_t previous = phalange == 0 || next != -1 ? -1 : std::max(node[-1], -1);
        SetupAxes(skeleton, global, HandBoneAxesDefault(i), *node, next != -1 ? next : previous, isLeft,
                  previous != -1 ? -0.75F : 1);
    }
}

// --- The body ---

Float4 HumanGetBoneCenter(const Human& human, const SkeletonPose& global, int32_t bone)
{
    const auto place = [&](int32_t other) { return global[human.GetNode(other)].t; };
    const auto middle = [&](int32_t other) { return (place(bone) + place(other)) * 0.5F; };
    const auto chestCenter = [&]
    {
        if (human.HasBone(kNeck) && human.HasBone(kLeftShoulder) && human.HasBone(kRightShoulder))
            return (place(bone) + place(kNeck) + place(kLeftShoulder) + place(kRightShoulder)) * 0.25F;
        return (place(bone) + place(kLeftUpperArm) + place(kRightUpperArm)) * 0.33333334F;
    };
    switch (bone)
    {
    case kHips:
        return (place(kLeftUpperLeg) + place(kRightUpperLeg) + place(kSpine)) * 0.33333334F;
    case kSpine:
        // Without a chest the spine stands for the whole trunk, so nine tenths of the weight go to
        // the middle between the upper arms: a spine at height 1 and arms at 1.4 give 1.36.
        return human.HasBone(kChest) ? middle(kChest)
                                     : place(kSpine) * 0.1F + (place(kLeftUpperArm) + place(kRightUpperArm)) * 0.45F;
    case kChest:
        return human.HasBone(kUpperChest) ? middle(kUpperChest) : chestCenter();
    case kUpperChest:
        return chestCenter();
    case kNeck:
        return middle(kHead);
    case kLeftLowerArm: // Unlike on the right. Avatars and clips are made with it.
        return (place(kLeftUpperArm) + place(kLeftHand)) * 0.5F;
    case kLeftUpperLeg:
    case kRightUpperLeg:
    case kLeftLowerLeg:
    case kRightLowerLeg:
    case kLeftShoulder:
    case kRightShoulder:
    case kLeftUpperArm:
    case kRightUpperArm:
    case kRightLowerArm:
        return middle(bone + 2);
    default:
        return place(bone);
    }
}

Float4 HumanGetMassCenter(const Human& human, const SkeletonPose& global)
{
    Float4 sum{};
    float mass = 0;
    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
    {
        if (!human.HasBone(bone))
            continue;
        sum += human.m_HumanBoneMass[bone] * HumanGetBoneCenter(human, global, bone);
        mass += human.m_HumanBoneMass[bone];
    }
    // Dividing by the mass that was found keeps the centre right when the shares don't add up to
    // 1: 0.2 at height 1 and 0.3 at height 1.5 give 0.65 / 0.5 = 1.3. At least one bone must have
    // mass.
    sum /= mass;
    sum[3] = 0;
    return sum;
}

Float4 HumanComputeRootRotation(const Human& human, const SkeletonPose& global)
{
    const auto place = [&](int32_t bone) { return global[human.GetNode(bone)].t; };
    const auto normalize = [](Float4 v)
    {
        v[3] = 0;
        return QuatNormalizeFast(v);
    };
    const Float4 leftHip = place(kLeftUpperLeg), rightHip = place(kRightUpperLeg);
    const Float4 leftArm = place(kLeftUpperArm), rightArm = place(kRightUpperArm);
    const Float4 up = normalize((leftArm + rightArm) * 0.5F - (leftHip + rightHip) * 0.5F);
    // Shoulders and hips are added before normalizing, so the wider pair counts for more, and a
    // twist between them is shared out.
    const Float4 right = normalize((rightArm - leftArm) + (rightHip - leftHip));
    const Float4 forward = TransformMath::Cross(right, up);
    // The right direction need not be square to up, so the x axis is made anew from up and
    // forward, and up stays as measured. The conjugate on the right removes the reference: in the
    // reference pose itself the result is the identity.
    return QuatNormalizeFast(
        QuatMul(QuatFromAxes(TransformMath::Cross(up, forward), up, forward), QuatConjugate(human.m_RootX.q)));
}
