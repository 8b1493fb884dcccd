/*
 * Turns the description of an animator controller into the tree of fields in which it is stored.
 * The description is checked first; then each kind of part, from the layer down to the condition,
 * becomes a struct through a function of its own, and most lists of structs are put behind
 * pointers. The structs hold hashes in place of names, and a table beside them leads from the
 * hashes of parameters and layers back to the text. Parts refer to each other by their position in
 * a list, so the order within the description matters. Override controllers are written directly,
 * without a check.
 */
#include "GameData/AnimatorController.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>

namespace GameData
{

// Feeds the bits of each byte in from the lowest up, with the reflected polynomial. Starting from
// all ones and inverting at the end gives the common CRC-32: "123456789" yields 0xCBF43926. For an
// empty name the loop does not run and the two inversions cancel out. Both ends of a reference by
// name have to be hashed here, or they no longer meet.
uint32_t NameID(std::string_view name)
{
    uint32_t crc = ~0U;
    for (const char c : name)
    {
        // Where char is signed, a byte from 0x80 on would be widened with ones and disturb the
        // upper 24 bits. The cast keeps it to 8 bits, so that names with UTF-8 text get the same
        // hash on each platform.
        crc ^= uint8_t(c);
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

// The element is a pattern that gives the type of the list's members. It is needed even if there
// are no elements, as the layout has to be known for an empty list too.
Field BlobVector(std::string name, Field element, std::vector<Field> elements)
{
    Field vector = Sequence(std::move(name), "vector", std::move(element), std::move(elements));
    // Child 0 is the array inside the vector. Its alignment is switched off here, so a caller
    // whose elements do not fill whole words asks for padding itself with Align(), as the list of
    // bools in Parameters() does.
    vector.children[0].aligned = false;
    return vector;
}

Field BlobFloats(std::string name, const std::vector<float>& values)
{
    return BlobVector(std::move(name), values, [](float value) { return Float("data", value); });
}

Field BlobUInts(std::string name, const std::vector<uint32_t>& values)
{
    return BlobVector(std::move(name), values, [](uint32_t value) { return UInt("data", value); });
}

Field OffsetPtr(std::string name, Field target)
{
    return Struct(std::move(name), "OffsetPtr", {std::move(target)});
}

// The describing function is also called once with a default-constructed value, to get the pattern
// of the elements. So each function passed here has to cope with an empty description: a machine
// without states, a blend without positions, a name of no characters.
template <class Value, class Describe>
static Field PointerVector(std::string name, const std::vector<Value>& values, Describe describe)
{
    return BlobVector(std::move(name), values, [&](const Value& value) { return OffsetPtr("data", describe(value)); });
}

// The parameter is stored as its hash alone, which has to equal the m_ID that Parameters() writes
// for it. The threshold is written for each mode, also for those that only ask whether a parameter
// is set.
static Field Conditions(const std::vector<AnimatorCondition>& conditions)
{
    return PointerVector("m_ConditionConstantArray", conditions,
                         [](const AnimatorCondition& condition)
                         {
                             return Struct("data", "ConditionConstant",
                                           {UInt("m_ConditionMode", condition.mode),
                                            UInt("m_EventID", NameID(condition.parameter)),
                                            Float("m_EventThreshold", condition.threshold), Float("m_ExitTime", 0)});
                         });
}

// Serves the transitions of a state as well as those from any state. The destination goes out
// unchanged, so selectors keep their numbers from 30000 on.
static Field Transitions(std::string name, const std::vector<AnimatorTransition>& transitions)
{
    return PointerVector(
        std::move(name), transitions,
        [](const AnimatorTransition& transition)
        {
            // A negative time means none. The flag then says so, and 0.9 is stored merely to fill
            // the field. An exit time of 0 is a real one.
            const bool hasExitTime = transition.exitTime >= 0;
            return Struct(
                "data", "TransitionConstant",
                {Conditions(transition.conditions), UInt("m_DestinationState", transition.destination),
                 UInt("m_FullPathID", 0), UInt("m_ID", 0), UInt("m_UserID", 0),
                 Float("m_TransitionDuration", transition.duration), Float("m_TransitionOffset", transition.offset),
                 Float("m_ExitTime", hasExitTime ? transition.exitTime : 0.9F), Bool("m_HasExitTime", hasExitTime),
                 Bool("m_HasFixedDuration", transition.hasFixedDuration).Align(),
                 Int("m_InterruptionSource", transition.interruptionSource),
                 Bool("m_OrderedInterruption", transition.isOrdered),
                 Bool("m_CanTransitionToSelf", transition.canTransitionToSelf).Align()});
        });
}

// Writes the data for each type of blend, whatever the node's own type is; the lists that the type
// has no use for are just empty. For blends over positions it also works out in advance how each
// child lies to each other one.
static Field BlendTreeNodeConstant(const BlendTreeNode& node)
{
    // A missing parameter is stored here as all ones, not as the 0 that NameID() gives for an
    // empty name and that State() stores for its parameters.
    const auto id = [](const std::string& parameter) { return parameter.empty() ? ~0U : NameID(parameter); };
    const size_t count = node.positions.size();
    std::vector<uint32_t> parameters;
    for (const std::string& parameter : node.childParameters)
        parameters.push_back(id(parameter));

    // Each child is a neighbour of all others.
    std::vector<float> magnitudes, weights(count * count);
    // Square tables, kept as flat lists of count * count entries. A child is not paired with
    // itself, so the entries on the diagonal stay 0.
    std::vector<std::array<float, 2>> pairs(count * count);
    std::vector<std::vector<uint32_t>> neighbours(count);
    const auto magnitude = [&](size_t i) { return std::hypot(node.positions[i][0], node.positions[i][1]); };
    for (size_t i = 0; i < count; ++i)
    {
        magnitudes.push_back(magnitude(i));
        for (size_t j = 0; j < count; ++j)
        {
            if (i == j)
                continue;
            neighbours[i].push_back(uint32_t(j));
            const auto &from = node.positions[i], &to = node.positions[j];
            // The pair that leads from child i to child j lies in row j, column i. With three
            // children, the one from 0 to 2 is at 3 * 2 + 0 = 6. The opposite direction has an
            // entry of its own, as the signs differ.
            auto& [x, y] = pairs[count * j + i];
            float& weight = weights[count * j + i];
            constexpr uint32_t kFreeformDirectional = 2;
            if (node.type == kFreeformDirectional)
            {
                // Here a pair is an angle and a relative difference in length. From (0, 1) to (2,
                // 0) the lengths are 1 and 2 and their average is 1.5, so x is -pi/2, y is 1 / 1.5
                // = 0.67 and the weight is 0.67 as well.
                const float average = (magnitude(i) + magnitude(j)) / 2;
                // A child in the centre has no direction, so its angle to the others counts as 0
                // and only the lengths tell them apart.
                const bool hasDirections = magnitude(i) > 0 && magnitude(j) > 0;
                // The arguments are the cross product and the dot product, which gives the signed
                // angle between -pi and pi without normalizing either vector. It is positive
                // counterclockwise.
                x = hasDirections ? std::atan2(from[0] * to[1] - from[1] * to[0], from[0] * to[0] + from[1] * to[1])
                                  : 0;
                y = (magnitude(j) - magnitude(i)) / average;
                weight = 1 / average;
            }
            else
            {
                // For the other types a pair is the plain difference, and its weight is one over
                // the squared distance: from (0, 0) to (3, 4) they are (3, 4) and 1 / 25 = 0.04.
                x = to[0] - from[0];
                y = to[1] - from[1];
                weight = 1 / (x * x + y * y);
            }
        }
    }
    const auto describePoint = [](const std::array<float, 2>& point) { return Vector2("data", point); };
    const auto describeNeighbours = [](const std::vector<uint32_t>& list)
    { return Struct("data", "MotionNeighborList", {BlobUInts("m_NeighborArray", list)}); };
    return Struct("data", "BlendTreeNodeConstant",
                  {UInt("m_BlendType", node.type), UInt("m_BlendEventID", id(node.parameter)),
                   UInt("m_BlendEventYID", id(node.parameterY)), BlobUInts("m_ChildIndices", node.children),
                   OffsetPtr("m_Blend1dData", Struct("data", "Blend1dDataConstant",
                                                     {BlobFloats("m_ChildThresholdArray", node.thresholds)})),
                   OffsetPtr("m_Blend2dData",
                             Struct("data", "Blend2dDataConstant",
                                    {BlobVector("m_ChildPositionArray", node.positions, describePoint),
                                     BlobFloats("m_ChildMagnitudeArray", magnitudes),
                                     BlobVector("m_ChildPairVectorArray", pairs, describePoint),
                                     BlobFloats("m_ChildPairAvgMagInvArray", weights),
                                     BlobVector("m_ChildNeighborListArray", neighbours, describeNeighbours)})),
                   OffsetPtr("m_BlendDirectData", Struct("data", "BlendDirectDataConstant",
                                                         {BlobUInts("m_ChildBlendEventIDArray", parameters),
                                                          Bool("m_NormalizedBlendValues", node.isNormalized).Align()})),
                   UInt("m_ClipID", node.clip), Float("m_Duration", node.duration), Float("m_CycleOffset", 0),
                   Bool("m_Mirror", false).Align()})
        .Version(2);
}

// Writes a state with a blend tree for each motion that it has. Its transitions, speed and flags
// are shared by the layers that play it; only the motion differs between them.
static Field State(const AnimatorState& state)
{
    std::vector<std::vector<BlendTreeNode>> trees;
    std::vector<int32_t> indices;
    for (const std::vector<BlendTreeNode>& motion : state.motions)
    {
        // The list of indices has an entry for each slot, the list of trees only for those with a
        // motion. A walk, nothing and a wave give the indices 0, -1, 1 and two trees. The index
        // has to be taken before the tree is added, while the size is still the number of the next
        // one.
        indices.push_back(motion.empty() ? -1 : int32_t(trees.size()));
        if (!motion.empty())
            trees.push_back(motion);
    }
    const auto describeTree = [](const std::vector<BlendTreeNode>& nodes)
    { return Struct("data", "BlendTreeConstant", {PointerVector("m_NodeArray", nodes, &BlendTreeNodeConstant)}); };
    // The full path starts with "Base Layer." whatever the layer is called, and Behaviours()
    // hashes the same text to find the state. Change both together, or scripts lose their states.
    return Struct("data", "StateConstant",
                  {Transitions("m_TransitionConstantArray", state.transitions),
                   BlobVector("m_BlendTreeConstantIndexArray", indices, [](int32_t i) { return Int("data", i); }),
                   PointerVector("m_BlendTreeConstantArray", trees, describeTree), UInt("m_NameID", NameID(state.name)),
                   UInt("m_PathID", NameID("path of " + state.name)),
                   UInt("m_FullPathID", NameID("Base Layer." + state.name)), UInt("m_TagID", 0),
                   UInt("m_SpeedParamID", NameID(state.speedParameter)), UInt("m_MirrorParamID", 0),
                   UInt("m_CycleOffsetParamID", 0), UInt("m_TimeParamID", NameID(state.timeParameter)),
                   Float("m_Speed", state.speed), Float("m_CycleOffset", 0), Bool("m_IKOnFeet", state.keepsFeetInPlace),
                   Bool("m_WriteDefaultValues", state.writesDefaults), Bool("m_Loop", true),
                   Bool("m_Mirror", state.isMirrored).Align()})
        .Version(3);
}

// Of each choice only the destination and the conditions are stored. Durations, offsets and exit
// times that a caller sets there have no effect.
static Field Selector(const AnimatorSelector& selector)
{
    const auto describeChoice = [](const AnimatorTransition& choice)
    {
        return Struct("data", "SelectorTransitionConstant",
                      {UInt("m_Destination", choice.destination), Conditions(choice.conditions)});
    };
    return Struct("data", "SelectorStateConstant",
                  {PointerVector("m_TransitionConstantArray", selector.choices, describeChoice),
                   UInt("m_FullPathID", NameID(selector.name)), Bool("m_IsEntry", selector.isEntry).Align()});
}

static Field StateMachine(const AnimatorStateMachine& machine)
{
    // The machine needs as many slots as its state with the most motions: states with 1, 3 and 0
    // motions give 3. It starts at 1, so even a machine without motions has a slot for its first
    // layer.
    size_t slotCount = 1;
    for (const AnimatorState& state : machine.states)
        slotCount = std::max(slotCount, state.motions.size());
    return Struct("data", "StateMachineConstant",
                  {PointerVector("m_StateConstantArray", machine.states, &State),
                   Transitions("m_AnyStateTransitionConstantArray", machine.anyStateTransitions),
                   PointerVector("m_SelectorStateConstantArray", machine.selectors, &Selector),
                   UInt("m_DefaultState", machine.defaultState),
                   UInt("m_SynchronizedLayerCount", uint32_t(slotCount))});
}

// Several layers may name the same machine and differ in the slot, which picks one of the motions
// of each state. The name's hash is the one that AnimatorController() puts into the table of
// names.
static Field Layer(const AnimatorLayer& layer)
{
    const auto describeElement = [](const std::string& path) {
        return Struct("data", "SkeletonMaskElement", {UInt("m_PathHash", NameID(path)), Float("m_Weight", 1)});
    };
    const auto& [word0, word1, word2] = layer.humanMask;
    // Additive blending is stored as 1 and overriding as 0, straight from the bool. The
    // parentheses and the ampersand are part of that field's name and have to stay.
    return Struct(
        "data", "LayerConstant",
        {UInt("m_StateMachineIndex", layer.stateMachine), UInt("m_StateMachineSynchronizedLayerIndex", layer.slot),
         Struct("m_BodyMask", "HumanPoseMask", {UInt("word0", word0), UInt("word1", word1), UInt("word2", word2)}),
         OffsetPtr("m_SkeletonMask",
                   Struct("data", "SkeletonMask", {BlobVector("m_Data", layer.transforms, describeElement)})),
         UInt("m_Binding", NameID(layer.name)), Int("(int&)m_LayerBlendingMode", layer.isAdditive),
         Float("m_DefaultWeight", layer.weight), Bool("m_IKPass", layer.asksForGoals),
         Bool("m_SyncedLayerAffectsTiming", layer.affectsTiming).Align()});
}

/// The layout of the parameters, then their values.
static std::pair<Field, Field> Parameters(const std::vector<AnimatorParameter>& parameters)
{
    std::vector<float> floats;
    std::vector<int32_t> ints;
    std::vector<bool> bools;
    // Appends a value and returns where it went, which is the index that the layout has to store.
    const auto add = [](auto& values, auto value)
    {
        values.push_back(value);
        return uint32_t(values.size() - 1);
    };
    std::vector<Field> constants;
    const auto describe = [](uint32_t id, uint32_t type, uint32_t index) {
        return Struct("data", "ValueConstant", {UInt("m_ID", id), UInt("m_Type", type), UInt("m_Index", index)});
    };
    for (const AnimatorParameter& parameter : parameters)
    {
        // The index counts within the list for the type, not among all parameters. A float, a
        // bool, an int and a trigger get 0, 0, 0 and 1, as triggers share the list of bools.
        // Values for ints lose their fraction, and those for bools are true unless 0.
        const uint32_t index = parameter.type == AnimatorParameter::kFloat ? add(floats, parameter.value)
                               : parameter.type == AnimatorParameter::kInt ? add(ints, int32_t(parameter.value))
                                                                           : add(bools, parameter.value != 0);
        constants.push_back(describe(NameID(parameter.name), parameter.type, index));
    }
    const auto none = [](std::string name, Field element)
    { return BlobVector(std::move(name), std::move(element), {}); };
    const auto float4 = [](std::string name) { return Vector4(std::move(name), {}); };
    // These lists stay empty, but their element types are still part of the layout. The types are
    // renamed because they are stored here as float3 and float4.
    Field quaternion = float4("data"), vector = Vector3("data", {});
    quaternion.type = "float4";
    vector.type = "float3";
    return {Struct("data", "ValueArrayConstant", {BlobVector("m_ValueArray", describe(0, 0, 0), std::move(constants))}),
            Struct("data", "ValueArray",
                   {none("m_PositionValues", vector), none("m_QuaternionValues", quaternion),
                    none("m_ScaleValues", vector), BlobFloats("m_FloatValues", floats),
                    BlobVector("m_IntValues", ints, [](int32_t value) { return Int("data", value); }),
                    BlobVector("m_BoolValues", bools, [](bool value) { return Bool("data", value); }).Align()})};
}

/// Tells which scripts belong to which state, and lists them.
static std::pair<Field, Field> Behaviours(const std::vector<AnimatorBehaviours>& behaviours)
{
    const auto describe = [](uint32_t state, int32_t layer, uint32_t first, uint32_t count)
    {
        return Struct("data", "pair",
                      {Struct("first", "StateKey", {UInt("m_StateID", state), Int("m_LayerIndex", layer)}),
                       Struct("second", "StateRange", {UInt("m_StartIndex", first), UInt("m_Count", count)})});
    };
    // Sorts the ranges by the states' hashes, so the stored map does not depend on the order in
    // which the states were given.
    std::map<uint32_t, Field> ranges; // in their order
    std::vector<uint32_t> indices;
    std::vector<ObjectRef> scripts;
    for (const AnimatorBehaviours& entry : behaviours)
    {
        const uint32_t state = NameID("Base Layer." + entry.state);
        // The range starts where the list of indices ends so far, so it has to be made before the
        // scripts are added. Two scripts on one state and one on the next give the ranges 0 + 2
        // and 2 + 1. A second entry for a state replaces the range of the first, so list the
        // scripts of a state in one entry.
        ranges[state] = describe(state, 0, uint32_t(indices.size()), uint32_t(entry.scripts.size()));
        for (const ObjectRef& script : entry.scripts)
        {
            indices.push_back(uint32_t(scripts.size()));
            scripts.push_back(script);
        }
    }
    std::vector<Field> stored;
    for (auto& [state, range] : ranges)
        stored.push_back(std::move(range));
    // The described element with layer -1 is only the pattern for the map's type and is not stored
    // as an entry.
    Field map = Sequence("m_StateMachineBehaviourRanges", "map", describe(0, -1, 0, 0), std::move(stored));
    map.children[0].aligned = false;
    return {Struct("m_StateMachineBehaviourVectorDescription", "StateMachineBehaviourVectorDescription",
                   {std::move(map), Vector("m_StateMachineBehaviourIndices", indices,
                                           [](uint32_t index) { return UInt("data", index); })}),
            References("m_StateMachineBehaviours", "MonoBehaviour", scripts)};
}

namespace
{
/// Throws if a name or a number leads nowhere. The engine would ignore it: a figure would stand still without any
/// message.
class ControllerChecker
{
public:
    // Keeps a reference, not a copy, so the description has to outlive the checker.
    explicit ControllerChecker(const AnimatorControllerDescription& controller) : m_Controller(controller) {}

    void Check() const
    {
        for (const AnimatorLayer& layer : m_Controller.layers)
            CheckNumber("state machine", layer.stateMachine, m_Controller.stateMachines.size());
        for (const AnimatorStateMachine& machine : m_Controller.stateMachines)
            Check(machine);
    }

private:
    void Check(const AnimatorStateMachine& machine) const
    {
        // A machine without states has no default state to check, so its number is left alone.
        if (!machine.states.empty())
            CheckNumber("state", machine.defaultState, machine.states.size());
        Check(machine.anyStateTransitions, machine);
        for (const AnimatorSelector& selector : machine.selectors)
            Check(selector.choices, machine);
        for (const AnimatorState& state : machine.states)
        {
            Check(state.transitions, machine);
            CheckParameter(state.speedParameter);
            CheckParameter(state.timeParameter);
            for (const std::vector<BlendTreeNode>& motion : state.motions)
                for (const BlendTreeNode& node : motion)
                    Check(node, motion.size());
        }
    }

    // The numbers count within this machine: a transition cannot lead into another one.
    void Check(const std::vector<AnimatorTransition>& transitions, const AnimatorStateMachine& machine) const
    {
        for (const AnimatorTransition& transition : transitions)
        {
            // Numbers below 30000 are states, the others selectors: 30001 is selector 1. The
            // subtraction cannot wrap around, as smaller numbers took the other branch.
            if (transition.destination < kFirstSelector)
                CheckNumber("state", transition.destination, machine.states.size());
            else
                CheckNumber("selector", transition.destination - kFirstSelector, machine.selectors.size());
            for (const AnimatorCondition& condition : transition.conditions)
                CheckParameter(condition.parameter);
        }
    }

    // Children are numbers of nodes in the same tree, so the count is that of the motion, not of
    // the node's children.
    void Check(const BlendTreeNode& node, size_t nodeCount) const
    {
        // A node with a clip is a leaf. Whatever else is set in it is not checked.
        if (node.clip != ~0U)
            return CheckNumber("clip", node.clip, m_Controller.clips.size());
        for (const uint32_t child : node.children)
            CheckNumber("node of a blend tree", child, nodeCount);
        CheckParameter(node.parameter);
        CheckParameter(node.parameterY);
        for (const std::string& parameter : node.childParameters)
            CheckParameter(parameter);
        // A blend places its children by thresholds, by positions or by parameters of their own,
        // so the longest list is taken as the one in use. Three children with three thresholds
        // pass; three children with two positions are refused.
        const size_t placeCount =
            std::max({node.thresholds.size(), node.positions.size(), node.childParameters.size()});
        if (placeCount != node.children.size())
            Refuse("a blend of " + std::to_string(node.children.size()) + " motions with places for " +
                   std::to_string(placeCount));
    }

    // An empty name stands for no parameter and passes. Otherwise the message lists the names that
    // exist, which makes a misspelt one easy to spot.
    void CheckParameter(const std::string& name) const
    {
        if (name.empty() || std::ranges::count(m_Controller.parameters, name, &AnimatorParameter::name))
            return;
        std::string names;
        for (const AnimatorParameter& parameter : m_Controller.parameters)
            names += " " + parameter.name;
        Refuse("no parameter " + name + ", but these:" + names);
    }

    // With a count of 0 each number is refused. Clip 2 of 2 gives "no clip 2: it has 2, counted
    // from 0".
    void CheckNumber(const std::string& what, size_t number, size_t count) const
    {
        if (number >= count)
            Refuse("no " + what + " " + std::to_string(number) + ": it has " + std::to_string(count) +
                   ", counted from 0");
    }

    [[noreturn]] void Refuse(const std::string& what) const
    {
        throw std::invalid_argument("the animator controller " + m_Controller.name + " has " + what);
    }

    // Has to stay equal to the number from which AnimatorTransition counts its selectors.
    static constexpr uint32_t kFirstSelector = 30000;

    const AnimatorControllerDescription& m_Controller;
};
} // namespace

StoredObject AnimatorController(const AnimatorControllerDescription& controller)
{
    // Runs before anything is built, so a bad description ends in an exception and not in a
    // half-made object.
    ControllerChecker(controller).Check();
    // A name used by both a parameter and a layer has one hash and so one entry. The map also puts
    // the entries in ascending order of their hashes.
    std::map<uint32_t, std::string> names;
    for (const AnimatorParameter& parameter : controller.parameters)
        names[NameID(parameter.name)] = parameter.name;
    for (const AnimatorLayer& layer : controller.layers)
        names[NameID(layer.name)] = layer.name;

    // Both halves come from one pass over the parameters, so the indices in the layout fit the
    // lists of values. They are moved into the tree below and are empty afterwards.
    auto [layout, values] = Parameters(controller.parameters);
    auto [description, scripts] = Behaviours(controller.behaviours);
    return {
        .classID = 91,
        .className = "AnimatorController",
        .fields = {String("m_Name", controller.name, 0x80001).Align(), UInt("m_ControllerSize", 0),
                   Struct("m_Controller", "ControllerConstant",
                          {PointerVector("m_LayerArray", controller.layers, &Layer),
                           PointerVector("m_StateMachineArray", controller.stateMachines, &StateMachine),
                           OffsetPtr("m_Values", std::move(layout)), OffsetPtr("m_DefaultValues", std::move(values))}),
                   Map(
                       "m_TOS", names, [](uint32_t id) { return UInt("first", id); },
                       [](const std::string& name) { return String("second", name); }),
                   References("m_AnimationClips", "AnimationClip", controller.clips), std::move(description),
                   std::move(scripts), Bool("m_MultiThreadedStateMachine", true, 1).Align()},
        .version = 5};
}

// Each pair holds the clip that the controller plays, then the one to play in its place. The
// references are stored as they are given, in the given order.
StoredObject AnimatorOverrideController(std::string name, ObjectRef controller,
                                        const std::vector<std::pair<ObjectRef, ObjectRef>>& clips)
{
    const auto describe = [](const std::pair<ObjectRef, ObjectRef>& clip)
    {
        return Struct("data", "AnimationClipOverride",
                      {Reference("m_OriginalClip", "AnimationClip", clip.first),
                       Reference("m_OverrideClip", "AnimationClip", clip.second)});
    };
    return {.classID = 221,
            .className = "AnimatorOverrideController",
            .fields = {String("m_Name", std::move(name), 0x80001),
                       Reference("m_Controller", "RuntimeAnimatorController", controller),
                       Vector("m_Clips", clips, describe)}};
}

} // namespace GameData
