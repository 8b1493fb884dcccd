#pragma once

#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Animator/Tests/StoryFigure.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"

class AnimatorController;
class Avatar;
namespace GameData
{
struct AnimatorLayer;
struct AnimatorTransition;
struct BlendTreeNode;
} // namespace GameData

/// What animators play in a story: clips, and a controller with states in layers. Different in each.
class Play
{
public:
    static constexpr int kClipCount = 5, kStateCount = 4;
    static const std::string kStates[kStateCount];

    explicit Play(ToldStory& story);
    ~Play();

    AnimatorController* controller;
    AnimationClip* clips[kClipCount];
    Avatar* avatar = nullptr; ///< null for figures that are no humans
    bool writesDefaults;
    bool movesRoot;
    bool appliesRootMotion;   ///< else the root is where clips say, as everything else
    bool animatesTint;        ///< all clips do: what none animates any more is lost when the puppet is switched off
    bool drivesSpeed = false; ///< some clip drives the parameter "speed"
    bool feetStand = false;   ///< feet are kept in place: then a step depends on where they stood before

private:
    void MakeAvatar();
    AnimationClip* MakeClip(ToldStory& story, int number);
    void MaskLayer(GameData::AnimatorLayer& layer, ToldStory& story) const;
    GameData::AnimatorTransition MakeTransition(ToldStory& story);
    std::vector<GameData::BlendTreeNode> MakeMotion(ToldStory& story, bool mayBeNone);

    Mesh* m_Meshes[3];
};

/// Who plays it. It has a mesh, a number that clips drive, and hears their events.
struct Puppet : StoryFigure
{
    explicit Puppet(GameObject& root);
    explicit Puppet(const Play& play);

    /// Knows nothing of the controller yet.
    static GameObject& Make(const Play& play);

    AnimatorControllerPlayable& GetPlayable() const { return *animator.GetOwnControllerPlayable(); }
    template <class Test>
    bool HasMachineThat(Test test) const
    {
        const dynamic_array<StateMachineMemory>& machines = GetPlayable().GetControllerMemory()->stateMachines;
        return std::any_of(machines.begin(), machines.end(), test);
    }
    /// Whether it fades from a pose: no clip leads back to that.
    bool HasFrozenPose() const
    {
        return HasMachineThat([](const StateMachineMemory& machine) { return machine.hasFrozenSource; });
    }
    bool IsInTransition() const
    {
        return HasMachineThat([](const StateMachineMemory& machine) { return machine.isInTransition; });
    }
    /// Takes over the state of another puppet that plays the same.
    void TakeState(const Puppet& other) const;

    Animator& animator;
    MeshFilter& filter;
    float& angle;    // of a dial, which clips turn
    int64_t& heard;  // the numbers of all events, in their order
    bool& isAwaited; // the next event, by a test: see Game.ClipListener
};

/// All that one sees of a puppet.
struct Pose : StoryPose
{
    static constexpr char kOtherMesh[] = "shows another mesh";

    explicit Pose(const Puppet& puppet);

    void ApplyTo(const Puppet& puppet) const;
    std::string Compare(const Pose& other) const;

    PPtr<Mesh> mesh;
    float angle;
    float tint;  // of its material
    bool hasLeg; // switched on
};
