/*
 * Checks that a skinned figure looks the same once the transforms of its bones are optimized away,
 * and again when they are brought back. The fixture builds two equal puppets that share one mesh
 * and one clip; the tests rearrange the one called optimized, while kept serves as the measure.
 * ExpectSamePictures runs frames and compares the baked corners of both meshes and the place of
 * one object in the world. As optimizing puts objects below other parents, callers pass the path
 * by which that object is found at the moment.
 */
#include "Modules/Animation/Animator/HierarchyOptimization.h"

#include "GameData/Mesh.h"
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Transform/Tests/Meddler.h"
#include "Runtime/Transform/TransformPath.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

namespace
{
// Each path is the parent of the next. The position in this list is also the bone's index in the
// renderer, the weights and the bind poses, so the order matters.
constexpr const char* kBones[] = {"hips", "hips/spine", "hips/spine/hand"};

struct HierarchyOptimizationTest : testing::Test, AnimatorSystem
{
    // Runs after the members below are made, so the puppets already exist when the quality
    // settings are put in place.
    HierarchyOptimizationTest()
    {
        SetManagerPtrInContext(kQualitySettings, MakeObject<QualitySettings>()); // how many bones move a vertex
        GetQualitySettings().Reset();
    }

    /// Makes one of two puppets that do the same. It swings its spine, and holds a sword in its hand.
    GameObject& MakePuppet(const char* name)
    {
        GameObject& puppet = MakeGameObject(name, Vector3f(0, 0, 3));
        puppet.GetTransform()->SetLocalRotation(EulerToQuaternion(Vector3f(0, 0.5F, 0)));
        Transform& body = MakeChild(puppet, "body");
        dynamic_array<PPtr<Transform>> bones;
        GameObject* parent = &puppet;
        for (const char* path : kBones)
        {
            // Takes what follows the last slash: "hips/spine/hand" has it at 10, which leaves
            // "hand". For "hips" nothing is found, and adding 1 to npos wraps to 0, so the whole
            // name is kept.
            Transform& bone = MakeChild(*parent, std::string(path).substr(std::string(path).rfind('/') + 1).c_str());
            bone.SetLocalPosition(Vector3f(0, 1, 0));
            bones.push_back(PPtr<Transform>(&bone));
            parent = &bone.GetGameObject();
        }

        auto& renderer = Add<SkinnedMeshRenderer>(body.GetGameObject());
        renderer.SetMesh(PPtr<Mesh>(&mesh));
        renderer.SetBones(bones);
        renderer.SetRootBone(bones[0]);

        // The avatar has to be built before the sword is added, as it is made from the objects
        // that exist at this moment.
        auto* avatar = CreateEngineObject<Avatar>();
        EXPECT_EQ(BuildAvatar(*avatar, puppet, {}, false), "");
        Transform& sword = MakeChild(*parent, "sword"); // which the avatar doesn't know
        sword.SetLocalPosition(Vector3f(0.5F, 0, 0));
        Add<MeshRenderer>(sword.GetGameObject());
        MakeChild(*parent, "nothing");
        auto& animator = Add<Animator>(puppet);
        animator.SetAvatar(avatar);
        PlayableGraph& graph = MakeGraph();
        auto& output = graph.CreateOutput<AnimationPlayableOutput>();
        output.SetTarget(&animator);
        output.SetSourcePlayable(&MakePlayable(graph, clip), 0);
        return puppet;
    }

    /// A triangle, with a corner for each bone.
    static Mesh& MakeMesh()
    {
        // The three vertices are equal; the weights and bind poses below are what sets the corners
        // apart.
        GameData::StoredObject stored =
            GameData::Mesh({.vertices = std::vector<GameData::MeshVertex>(3), .subMeshes = {{0, 1, 2}}});
        // The hashes are of whole paths from the puppet down, not of bare names.
        std::vector<uint32_t> names;
        for (const char* bone : kBones)
            names.push_back(HashName(bone));
        stored["m_BoneNameHashes"] = names;
        stored["m_RootBoneNameHash"] = names[0];
        auto* mesh = CreateEngineObject<Mesh>();
        ReadStored(*mesh, stored);
        mesh->AwakeFromLoad(kAwakeInstantiated);
        // Corner i hangs on bone i alone, with a weight of 1, so a wrong pose of one bone shows in
        // its own corner.
        const BoneWeights4 weights[] = {{{1}, {0}}, {{1}, {1}}, {{1}, {2}}};
        mesh->SetBoneWeights4(weights, 3);
        Matrix4x4f poses[3];
        // Shifts of 0, 1 and 2 along x put the equal vertices at different places relative to
        // their bones, so a bone's turn can show in its corner, and not only its position.
        for (int i = 0; i < 3; ++i)
            poses[i].SetTranslate(Vector3f(float(i), 0, 0));
        mesh->SetBindposes(poses, 3);
        return *mesh;
    }

    static AnimationClip& MakeSwing()
    {
        AnimationClip& clip = MakeClip("swing", "hips", 0, 2);
        AnimationCurveQuat turn;
        turn.AddKey({0, Quaternionf::kIdentity});
        turn.AddKey({1, EulerToQuaternion(Vector3f(0, 0, 1.5F))});
        // Only the spine gets this turn; the hand and the sword are carried along as its children.
        clip.AddRotationCurve(turn, "hips/spine");
        clip.GenerateMuscleClip();
        return clip;
    }

    /// The corners of the skinned mesh in the world.
    static std::vector<Vector3f> GetCorners(GameObject& puppet)
    {
        GameObject& body = FindRelativeTransformWithPath(*puppet.GetTransform(), "body")->GetGameObject();
        auto* baked = CreateEngineObject<Mesh>();
        // The bake gives points relative to the body, so they are brought into the world below
        // before two puppets are compared.
        body.GetComponent<SkinnedMeshRenderer>()->BakeMesh(*baked, true);
        std::vector<Vector3f> corners(baked->GetVertexCount());
        baked->ExtractChannelToArray(kChannelPosition, kVertexFloat, 3, corners.data());
        for (Vector3f& corner : corners)
            corner = body.GetTransform()->TransformPoint(corner);
        return corners;
    }

    static Vector3f GetPlace(GameObject& puppet, const char* path)
    {
        const Transform* transform = FindRelativeTransformWithPath(*puppet.GetTransform(), path);
        // A missing path gives a point away from the figures, so the comparison fails instead of
        // reading through a null pointer.
        return transform ? transform->GetPosition() : Vector3f(-1, -1, -1);
    }

    void ExpectSamePictures(const char* sword, const char* keptSword = "hips/spine/hand/sword")
    {
        // The second frame checks that the figures still agree as time goes on, not just right
        // after a change.
        for (int frame = 0; frame < 2; ++frame)
        {
            RunFrame();
            const std::vector<Vector3f> expected = GetCorners(kept), corners = GetCorners(optimized);
            // The loop below indexes both lists by this size. A failure leaves only this function,
            // and the calling test goes on.
            ASSERT_EQ(corners.size(), 3);
            for (size_t i = 0; i < 3; ++i)
                EXPECT_LT(Magnitude(corners[i] - expected[i]), 1e-4F) << i;
            // Two figures that had both collapsed into a point would agree as well; this makes
            // sure that the mesh is really spread out.
            EXPECT_GT(Magnitude(corners[2] - corners[0]), 1);
            EXPECT_LT(Magnitude(GetPlace(optimized, sword) - GetPlace(kept, keptSword)), 1e-4F);
        }
    }

    // The order of these members matters: MakePuppet uses the mesh and the clip, so both must
    // exist first. The log comes last and starts after the puppets are made.
    Mesh& mesh = MakeMesh();
    AnimationClip& clip = MakeSwing();
    GameObject& kept = MakePuppet("kept");
    GameObject& optimized = MakePuppet("optimized");
    CapturedLog log;
};
} // namespace

TEST_F(HierarchyOptimizationTest, FiguresLookTheSameWithoutTheirTransforms)
{
    ExpectSamePictures("hips/spine/hand/sword");
    // The puppets have no tail, which brings the message expected below.
    const core::string exposed[] = {"hips/spine", "hips/tail"};
    for (int i = 0; i < 2; ++i) // the second time nothing happens
        OptimizeTransformHierarchy(optimized, exposed);
    // Taking the text also empties the log, so the check at the end sees only what came later.
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Unable to optimize missing transform on GameObject 'optimized'"));
    std::vector<std::string> left;
    for (const Transform& child : optimized.GetTransform()->GetChildren())
        left.push_back(child.GetName());
    // The hips are gone. The spine stays because it was exposed, and the hand because it carries
    // the sword; both now sit right below the puppet.
    EXPECT_THAT(left, testing::UnorderedElementsAre("body", "spine", "hand"));
    ExpectSamePictures("hand/sword");
    EXPECT_LT(Magnitude(GetPlace(optimized, "spine") - GetPlace(kept, "hips/spine")), 1e-4F);

    for (int i = 0; i < 2; ++i)
        DeoptimizeTransformHierarchy(optimized);
    ExpectSamePictures("hips/spine/hand/sword");
    EXPECT_EQ(log.TakeText(), "");
}

/// Limbs that turn below a squashed bone are skewed, as they are below a transform.
TEST_F(HierarchyOptimizationTest, SquashedFiguresLookTheSame)
{
    // The scale is uneven, up to 3 in x and 0.2 in y, which is what skews the turning spine; an
    // even one would only resize it.
    AnimationCurveVec3 squash;
    squash.AddKey({0, Vector3f(1, 1, 1)});
    squash.AddKey({1, Vector3f(3, 0.2F, 1)});
    clip.AddScaleCurve(squash, "hips");
    // The clip was generated before this curve was added, so it is done again. Both puppets play
    // the same clip, so kept is squashed, too.
    clip.GenerateMuscleClip();
    OptimizeTransformHierarchy(optimized, {});
    // A transform holds position, rotation and scale but no skew, so the hand itself is compared
    // here and not the sword below it.
    ExpectSamePictures("hand", "hips/spine/hand");
    const auto getScale = [](GameObject& puppet, const char* path)
    { return FindRelativeTransformWithPath(*puppet.GetTransform(), path)->GetWorldScaleLossy(); };
    EXPECT_LT(Magnitude(getScale(optimized, "hand") - getScale(kept, "hips/spine/hand")), 1e-4F);
}

/// Scripts that merge clothes have no way to name the bones.
TEST_F(HierarchyOptimizationTest, MeshesLearnTheNamesOfTheirBones)
{
    // Without the hashes the mesh can't tell which bone is which, so the names have to be found
    // before the bones' transforms are gone.
    mesh.SetBoneNameHashes({}, 0);
    OptimizeTransformHierarchy(optimized, {});
    ExpectSamePictures("hand/sword");
    DeoptimizeTransformHierarchy(optimized);
    ExpectSamePictures("hips/spine/hand/sword");
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(HierarchyOptimizationTest, ClothesFollowWhoeverWearsThem)
{
    GameObject& other = MakePuppet("other");
    // Nine units away, so a body that still followed its former wearer would land in the wrong
    // place.
    other.GetTransform()->SetPosition(Vector3f(9, 0, 0));
    Transform* clothes[2];
    for (GameObject* puppet : {&optimized, &other})
    {
        OptimizeTransformHierarchy(*puppet, {});
        // The comparison serves as the index: 0 for optimized, 1 for other. Both bodies are looked
        // up before the swap, since halfway through it two children of other are called "body".
        clothes[puppet == &other] = FindRelativeTransformWithPath(*puppet->GetTransform(), "body");
    }
    ExpectSamePictures("hand/sword");
    // The corners aren't needed; the call bakes this body once with its first wearer, as the check
    // above did for the optimized one.
    GetCorners(other);
    clothes[0]->SetParent(other.GetTransform(), Transform::kKeepLocalPose);
    clothes[1]->SetParent(optimized.GetTransform(), Transform::kKeepLocalPose);
    ExpectSamePictures("hand/sword");
}

TEST_F(HierarchyOptimizationTest, FiguresMayGoWhileTheirTransformsComeBack)
{
    RunFrame();
    OptimizeTransformHierarchy(optimized, {});
    // Kept because the puppet is gone after the call below, when the reference must no longer be
    // used.
    const int32_t id = optimized.GetInstanceID();
    Meddler::AddTo(*optimized.GetTransform());
    // Bringing back the transforms changes the puppet's children, and the answer to that message
    // destroys the very puppet being worked on.
    Meddler::s_Message = &kOnTransformChildrenChanged;
    Meddler::s_Victim = &optimized;
    DeoptimizeTransformHierarchy(optimized);
    EXPECT_EQ(Object::FindLoaded(id), nullptr);
    RunFrame();
    EXPECT_EQ(log.TakeText(), "");
}
