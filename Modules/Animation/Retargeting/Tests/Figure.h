#pragma once

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/Human.h"

#include <memory>
#include <random>

/// A human that stands with its arms stretched out, looking along z. With a seed, its bones are turned at random: that
/// changes nothing of what one sees.
struct Figure
{
    /// Node 0 is the body as a whole. As many do, it has two joints that are no bones of a human: a second one in its
    /// neck, and one on which the eyes hang.
    static constexpr uint32_t kNodeCount = kHumanBoneCount + 3, kUpperNeck = kHead + 1, kFace = kHead + 3;

    explicit Figure(float height = 1, uint32_t seed = 0, bool hasUpperNeck = true)
    {
        Skeleton& skeleton = *CreateSkeleton(kNodeCount, kHumanBoneCount, allocator);
        human = CreateHuman(&skeleton, MakePose(), allocator);
        for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
            human->m_HumanBoneIndex[bone] = bone + 1 + (bone >= kHead) + (bone > kHead);
        for (int32_t bone = 1; bone < kHumanBoneCount; ++bone)
            skeleton.m_Node[human->GetNode(bone)] = {human->GetNode(BoneParent(bone)), bone};
        skeleton.m_Node[human->GetNode(kHips)] = {0, kHips};
        skeleton.m_Node[kUpperNeck] = {human->GetNode(kNeck), -1};
        if (hasUpperNeck)
            skeleton.m_Node[human->GetNode(kHead)].m_ParentId = kUpperNeck;
        skeleton.m_Node[kFace] = {human->GetNode(kHead), -1};
        for (const HumanBoneIndex eye : {kLeftEye, kRightEye})
            skeleton.m_Node[human->GetNode(eye)].m_ParentId = kFace;

        std::mt19937 random(seed);
        std::normal_distribution<float> any;
        SkeletonPose& pose = *MakePose();
        pose[kUpperNeck].t = Splat(height) * Float4{0, 1.55F, 0.01F};
        pose[kFace].t = Splat(height) * Float4{0, 1.65F, 0.08F};
        for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
        {
            xform& x = pose[human->GetNode(bone)];
            x.t = Splat(height) * GetPlace(bone);
            if (seed)
                x.q = QuatNormalizeSafe(Float4{any(random), any(random), any(random), any(random)});
        }
        HumanAdjustMass(*human);
        HumanSetupAxes(*human, pose);
    }

    SkeletonPose* MakePose() { return CreateSkeletonPose(kNodeCount, allocator); }

    static Float4 GetPlace(int32_t bone)
    {
        constexpr Float4 kPlaces[] = {{0, 1, 0},
                                      {-0.1F, 0.92F},
                                      {-0.1F, 0.5F, 0.01F},
                                      {-0.1F, 0.08F},
                                      {0, 1.1F},
                                      {0, 1.25F},
                                      {0, 1.38F},
                                      {0, 1.5F},
                                      {0, 1.6F, 0.02F},
                                      {-0.05F, 1.45F},
                                      {-0.18F, 1.45F},
                                      {-0.45F, 1.45F, -0.01F},
                                      {-0.7F, 1.45F},
                                      {-0.1F, 0.02F, 0.12F},
                                      {-0.03F, 1.68F, 0.1F},
                                      {0, 1.62F, 0.07F}};
        constexpr int8_t kIndex[kHumanBoneCount] = {0,  1,  -1,  2,  -2,  3,  -3,  4,  5,   6,  7,   8, 9,
                                                    -9, 10, -10, 11, -11, 12, -12, 13, -13, 14, -14, 15};
        const int32_t index = kIndex[bone];
        return index < 0 ? kPlaces[-index] * Float4{-1, 1, 1, 0} : kPlaces[index]; // right is the mirrored left
    }

    std::unique_ptr<char[]> memory = std::make_unique<char[]>(1 << 17);
    BlockLinearAllocator allocator{memory.get(), 1 << 17};
    Human* human;
};
