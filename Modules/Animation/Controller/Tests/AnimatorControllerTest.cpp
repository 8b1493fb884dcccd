/*
 * Checks how animator controllers read, write and refuse stored data, and how override controllers
 * swap the clips of the controller beneath them. MakeStoredController builds the stored object;
 * tests read it as it is, or alter it first through GetState, GetNode and ForEachOfType, and then
 * compare what a fresh engine object made of it. Later expectations count on the node order and
 * clip indices chosen there, so a change to that tree touches several tests. The override test is
 * one sequence, in which steps start from what earlier ones left behind.
 */
#include "Modules/Animation/Controller/AnimatorController.h"
#include "GameData/AnimatorController.h"
#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Controller/AnimatorOverrideController.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/Scripting.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredObjects.h"

#include <functional>
#include <gmock/gmock.h>
#include <vector>

using GameData::Field;
using GameData::StoredObject;

/// Makes a controller with one of everything.
static StoredObject MakeStoredController(const std::vector<GameData::ObjectRef>& clips = {{}, {}, {}})
{
    // One transition serves the state, the any-state list and the selector. Its destination 30000
    // is accepted, while 30001 is among the faults that RefusesNumbersThatLeadNowhere tries.
    const GameData::AnimatorTransition transition = {
        .destination = 30000, .conditions = {{"speed", GameData::AnimatorCondition::kGreater, 0.5F}}, .exitTime = 0.5F};
    // Children are indices into this same list: node 0 blends 1 and 2, node 2 blends 3 and 4, and
    // node 4 has only 5. The leaves 1, 3 and 5 use clips 0, 1 and 2, so `clips` should have at
    // least three entries.
    const std::vector<GameData::BlendTreeNode> tree = {
        {.parameter = "speed", .children = {1, 2}, .thresholds = {0, 1}},
        {.clip = 0},
        {.type = GameData::BlendTreeNode::kFreeformDirectional,
         .parameter = "speed",
         .parameterY = "speed",
         .children = {3, 4},
         .positions = {{0, 1}, {1, 0}}},
        {.clip = 1},
        {.type = GameData::BlendTreeNode::kDirect, .children = {5}, .childParameters = {"speed"}},
        {.clip = 2}};
    return GameData::AnimatorController(
        {.name = "Person",
         .parameters = {{"speed", GameData::AnimatorParameter::kFloat, 0.25F},
                        {"lives", GameData::AnimatorParameter::kInt, 3},
                        {"jump", GameData::AnimatorParameter::kTrigger, 1}},
         .stateMachines = {{.states = {{.name = "Move", .motions = {tree, {}}, .transitions = {transition}}},
                            .anyStateTransitions = {transition},
                            .selectors = {{.name = "Fight", .choices = {transition}}}}},
         .layers = {{}, {.name = "Arms", .slot = 1, .weight = 0.25F, .isAdditive = true}},
         .clips = clips});
}

// Leads to the only state, "Move". The result refers into the controller, so assigning to it
// changes the stored object itself. The steps named "data" are there because stored data holds the
// target of an OffsetPtr in its place, under that name.
static Field& GetState(StoredObject& controller)
{
    return controller["m_Controller"]["m_StateMachineArray"][0]["data"]["m_StateConstantArray"][0]["data"];
}
// The index is the position in the `tree` list of MakeStoredController.
static Field& GetNode(StoredObject& controller, size_t index)
{
    return GetState(controller)["m_BlendTreeConstantArray"][0]["data"]["m_NodeArray"][index]["data"];
}

/// Calls the function for all fields of that type, including those in the layout of arrays.
static void ForEachOfType(Field& field, std::string_view type, const std::function<void(Field&)>& change)
{
    // Goes down before it changes the field itself, so `change` may append children without
    // disturbing the loops over them, and what it appends is not visited.
    for (std::vector<Field>* fields : {&field.children, &field.elements})
        for (Field& child : *fields)
            ForEachOfType(child, type, change);
    if (field.type == type)
        change(field);
}

struct AnimatorControllerTest : testing::Test, AnimationSystem
{
    static AnimationClip& MakeClip(const char* name)
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        clip->SetName(name);
        return *clip;
    }
};

TEST_F(AnimatorControllerTest, IsStoredAsGamesExpectIt)
{
    StoredObject stored = MakeStoredController();
    stored["m_TOS"].children[0].elements.resize(1); // more have no order
    auto* controller = CreateEngineObject<AnimatorController>();
    EXPECT_FALSE(controller->GetAsset());
    // Compared before anything is read: an empty controller must describe the same layout as a
    // filled one.
    EXPECT_EQ(DescribeLayout(*controller), DescribeLayout(stored));
    ReadStored(*controller, stored);
    EXPECT_TRUE(controller->GetAsset());
    EXPECT_EQ(WriteStored(*controller), StoredBytes(stored));
    EXPECT_EQ(controller->StringFromID(GameData::NameID("speed")), "speed");
    EXPECT_EQ(controller->StringFromID(1), "");

    auto* overrides = CreateEngineObject<AnimatorOverrideController>();
    EXPECT_EQ(DescribeLayout(*overrides), DescribeLayout(GameData::AnimatorOverrideController("", {}, {})));
}

TEST_F(AnimatorControllerTest, ReadsOldLayouts)
{
    StoredObject stored = MakeStoredController();
    const auto changeAll = [&](const char* type, const std::function<void(Field&)>& change)
    {
        for (Field& field : stored.fields)
            ForEachOfType(field, type, change);
    };
    // Thresholds lay in the nodes.
    changeAll("BlendTreeNodeConstant",
              [](Field& node)
              {
                  Field& thresholds = node["m_Blend1dData"]["data"]["m_ChildThresholdArray"];
                  // The copy has to be taken before `Clear`, or an empty array would move to the
                  // node. The array layouts are changed along with the elements, so that the type
                  // tree still fits the data.
                  const Field old = thresholds;
                  thresholds.Clear();
                  node.version = 1;
                  node.children.push_back(old);
              });
    // Clips had names, and one of the states' IDs was called otherwise.
    const auto describeLeaf = [](const std::pair<std::vector<uint32_t>, uint32_t>& leaf)
    {
        return GameData::Struct(
            "data", "LeafInfoConstant",
            {GameData::BlobUInts("m_IDArray", leaf.first), GameData::UInt("m_IndexOffset", leaf.second)});
    };
    const std::vector<std::pair<std::vector<uint32_t>, uint32_t>> leaves = {{{111, 222}, 4}};
    // This node now knows its clip by ID. 222 is at index 1 of the leaf's IDs, and the leaf's
    // offset is 4, so it must be read as clip 1 + 4 = 5. Node 3 holds 1, which no leaf lists, and
    // keeps it.
    GetNode(stored, 5)["m_ClipID"] = 222;
    changeAll("StateConstant",
              [&](Field& state)
              {
                  state["m_PathID"].name = "m_ID";
                  state.version = 2;
                  state.children.push_back(GameData::BlobVector("m_LeafInfoArray", leaves, describeLeaf));
              });

    auto* controller = CreateEngineObject<AnimatorController>();
    // The fields now have other names and places than the class gives them, so the data must be
    // read by the layout stored with it.
    ReadStoredWithTypeTree(*controller, stored);
    ASSERT_TRUE(controller->GetAsset());
    const StateConstant& read = *controller->GetAsset()->m_StateMachineArray[0]->m_StateConstantArray[0];
    EXPECT_EQ(read.m_PathID, GameData::NameID("path of Move"));
    const auto& nodes = read.GetBlendTree(0)->m_NodeArray;
    const BlobArray<float>& thresholds = nodes[0]->m_Blend1dData->m_ChildThresholdArray;
    EXPECT_EQ(std::vector(thresholds.begin(), thresholds.end()), std::vector<float>({0, 1}));
    EXPECT_EQ(nodes[5]->m_ClipID, 5);
    EXPECT_EQ(nodes[3]->m_ClipID, 1) << "has no name";
}

TEST_F(AnimatorControllerTest, RefusesNumbersThatLeadNowhere)
{
    // Each entry breaks one number in a controller that is otherwise valid. Most go one past the
    // end: state machine 1 where there is only 0, or child 6 where the nodes are 0 to 5. Node 2 as
    // its own child would make a walk through the tree endless, and the two cleared arrays leave
    // children without a threshold or position.
    const std::function<void(StoredObject&)> faults[] = {
        [](StoredObject& c) { c["m_Controller"]["m_LayerArray"][0]["data"]["m_StateMachineIndex"] = 1; },
        [](StoredObject& c) { c["m_Controller"]["m_StateMachineArray"][0]["data"]["m_DefaultState"] = 1; },
        [](StoredObject& c) { GetState(c)["m_TransitionConstantArray"][0]["data"]["m_DestinationState"] = 30001; },
        [](StoredObject& c) { GetState(c)["m_BlendTreeConstantIndexArray"][0] = 1; },
        [](StoredObject& c) { GetNode(c, 2)["m_ChildIndices"][0] = 2; },
        [](StoredObject& c) { GetNode(c, 0)["m_ChildIndices"][1] = 6; },
        [](StoredObject& c) { GetNode(c, 0)["m_Blend1dData"]["data"]["m_ChildThresholdArray"].Clear(); },
        [](StoredObject& c) { GetNode(c, 2)["m_Blend2dData"]["data"]["m_ChildPairVectorArray"].Clear(); },
        [](StoredObject& c) { c["m_Controller"]["m_Values"]["data"]["m_ValueArray"][0]["m_Index"] = 1; },
    };
    for (size_t i = 0; i < std::size(faults); ++i)
    {
        // Made anew each time, so that a refusal can only come from this one fault.
        StoredObject stored = MakeStoredController();
        faults[i](stored);
        auto* controller = CreateEngineObject<AnimatorController>();
        ReadStored(*controller, stored);
        EXPECT_FALSE(controller->GetAsset()) << "fault " << i;
        EXPECT_FALSE(controller->GetAnimationSetBindings());
    }
}

TEST_F(AnimatorControllerTest, OverridesReplaceClips)
{
    AnimationClip &walk = MakeClip("walk"), &run = MakeClip("run"), &limp = MakeClip("limp");
    const GameData::ObjectRef walkRef = {walk.GetInstanceID()}, runRef = {run.GetInstanceID()};
    auto* person = CreateEngineObject<AnimatorController>();
    // Walk is there twice and the last clip is none, to show that the bindings keep a slot for
    // each entry, whereas the original clips are listed without repeats.
    ReadStored(*person, MakeStoredController({walkRef, runRef, walkRef, {}}));
    person->AwakeFromLoad(kAwakeFromFile);
    ASSERT_EQ(person->GetAnimationSetBindings()->clips.size(), 4);

    auto* injured = CreateEngineObject<AnimatorOverrideController>();
    auto* other = CreateEngineObject<AnimatorOverrideController>();
    // Asks the controller again at each call, so it shows the overrides of that moment.
    const auto getClips = [&]
    {
        std::vector<AnimationClip*> clips;
        for (AnimationClip* clip : injured->GetAnimationClips())
            clips.push_back(clip);
        return clips;
    };
    EXPECT_FALSE(injured->GetAsset());
    EXPECT_TRUE(injured->GetOriginalClips().empty());
    injured->SetController(person);
    // The override controller has no asset of its own: it is the same pointer.
    EXPECT_EQ(injured->GetAsset(), person->GetAsset());
    EXPECT_EQ(injured->FindOriginalClipByName("run"), &run);
    EXPECT_EQ(injured->GetOriginalClips().size(), 3) << "each once, and none";

    int changes = 0;
    AssetChangeListener listener;
    listener.Connect(
        injured->GetChangeListeners(), [](void* count, AssetChange) { ++*static_cast<int*>(count); }, &changes);
    injured->SetClip(&walk, &limp, true);
    // Checked right here, because the listener stays connected and later changes may count as
    // well.
    EXPECT_EQ(changes, 1);
    // One override fills both slots of walk, 0 and 2, while run and the empty slot stay as they
    // were.
    EXPECT_THAT(getClips(), testing::ElementsAre(&limp, &run, &limp, nullptr));
    EXPECT_EQ(injured->GetAnimationSetBindings()->clips[0].clip, &limp);
    injured->SetClip(&limp, &run, true); // is none of the other's clips
    EXPECT_EQ(injured->GetClip(&limp, true), nullptr);

    // None is not the same as never set.
    injured->SetClip(&run, {}, true);
    // With true, the original stands in for an override that is none; with false, the bare
    // override is returned.
    EXPECT_EQ(injured->GetClip(&run, true), &run);
    EXPECT_EQ(injured->GetClip(&run, false), nullptr);

    // What goes away is replaced by the original.
    injured->GetAnimationSetBindings(); // hears of its clips from now on
    DestroyObjectHighLevel(&limp);
    // Run still has none as its override, and still appears as itself.
    EXPECT_THAT(getClips(), testing::ElementsAre(&walk, &run, &walk, nullptr));
    EXPECT_EQ(injured->GetAnimationSetBindings()->clips[0].clip, &walk);

    CapturedLog log;
    // The names appear in the expected message, so they are set before the refused call.
    other->SetName("other");
    injured->SetName("injured");
    other->SetController(injured);
    EXPECT_EQ(log.GetText(), "Cannot nest AnimatorOverrideController 'injured' with 'other'.\n");
    // The refusal leaves `injured` on its own controller.
    EXPECT_EQ(GetBaseAnimatorController(injured), person);

    // Goes last, since without its controller `injured` has neither asset nor clips to check.
    DestroyObjectHighLevel(person);
    EXPECT_FALSE(injured->GetAsset());
    EXPECT_TRUE(injured->GetAnimationClips().empty());
}
