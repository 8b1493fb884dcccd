#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// The ID of a name in stored animation data: its CRC-32, or 0 for an empty one.
uint32_t NameID(std::string_view name);

struct AnimatorParameter
{
    enum Type : uint32_t
    {
        kFloat = 1,
        kInt = 3,
        kBool = 4,
        kTrigger = 9
    };

    std::string name;
    Type type = kFloat;
    float value = 0; ///< at first
};

struct AnimatorCondition
{
    enum Mode : uint32_t
    {
        kIf = 1,
        kIfNot = 2,
        kGreater = 3,
        kLess = 4,
        kEquals = 6,
        kNotEqual = 7
    };

    std::string parameter;
    Mode mode = kIf;
    float threshold = 0;
};

/// Leads to a state by its number, or from 30000 on to a selector.
struct AnimatorTransition
{
    uint32_t destination = 0;
    std::vector<AnimatorCondition> conditions;
    float duration = 0;
    float offset = 0;
    float exitTime = -1; ///< negative for none
    bool hasFixedDuration = false;
    int32_t interruptionSource = 0;
    bool isOrdered = true;
    bool canTransitionToSelf = false;
};

/// A clip, or a blend of other nodes. Node 0 is the root.
struct BlendTreeNode
{
    enum Type : uint32_t
    {
        k1D,
        kSimpleDirectional,
        kFreeformDirectional,
        kFreeformCartesian,
        kDirect
    };

    uint32_t clip = ~0U; ///< or children:
    uint32_t type = k1D;
    std::string parameter, parameterY;
    std::vector<uint32_t> children;
    std::vector<float> thresholds;
    std::vector<std::array<float, 2>> positions;
    std::vector<std::string> childParameters;
    bool isNormalized = false;
    float duration = 1;
};

struct AnimatorState
{
    std::string name;
    std::vector<std::vector<BlendTreeNode>> motions; ///< for each layer that plays it; empty for none
    std::vector<AnimatorTransition> transitions;
    float speed = 1;
    std::string speedParameter, timeParameter;
    bool writesDefaults = true;
    bool isMirrored = false;       ///< only humans are
    bool keepsFeetInPlace = false; ///< of humans: by inverse kinematics
};

/// Stands where one enters or leaves a machine inside the machine.
struct AnimatorSelector
{
    std::string name;
    bool isEntry = true;
    std::vector<AnimatorTransition> choices; ///< only where they lead, and when
};

struct AnimatorStateMachine
{
    std::vector<AnimatorState> states;
    std::vector<AnimatorTransition> anyStateTransitions;
    std::vector<AnimatorSelector> selectors;
    uint32_t defaultState = 0;
};

/// Parts of a human, for AnimatorLayer::humanMask. Carrying something, for instance, takes the arms alone.
struct HumanParts
{
    using Mask = std::array<uint32_t, 3>;
    static constexpr Mask kAll = {~0U, ~0U, 0x7FFFF}, kArms = {0, 0x00FFFFC0, 0x7F800}; ///< without the fingers
};

struct AnimatorLayer
{
    std::string name = "Base Layer";
    uint32_t stateMachine = 0;
    uint32_t slot = 0; ///< which of the states' motions
    float weight = 1;
    bool isAdditive = false;
    bool affectsTiming = false;
    bool asksForGoals = false;                     ///< of humans: scripts hear "OnAnimatorIK"
    HumanParts::Mask humanMask = HumanParts::kAll; ///< what it moves of a human
    std::vector<std::string> transforms;           ///< the paths that it moves; empty for all
};

/// Scripts on a state of the first layer.
struct AnimatorBehaviours
{
    std::string state;
    std::vector<ObjectRef> scripts;
};

struct AnimatorControllerDescription
{
    std::string name;
    std::vector<AnimatorParameter> parameters;
    std::vector<AnimatorStateMachine> stateMachines;
    std::vector<AnimatorLayer> layers = {{}};
    std::vector<ObjectRef> clips;
    std::vector<AnimatorBehaviours> behaviours;
};

StoredObject AnimatorController(const AnimatorControllerDescription& controller);
StoredObject AnimatorOverrideController(std::string name, ObjectRef controller,
                                        const std::vector<std::pair<ObjectRef, ObjectRef>>& clips);

// --- For all data that is stored as a tree of records ---

/// The field is stored without padding behind it.
Field BlobVector(std::string name, Field element, std::vector<Field> elements);
template <class Value, class Describe>
Field BlobVector(std::string name, const std::vector<Value>& values, Describe describe)
{
    std::vector<Field> elements;
    for (const Value& value : values)
        elements.push_back(describe(value));
    return BlobVector(std::move(name), describe(Value()), std::move(elements));
}
Field BlobFloats(std::string name, const std::vector<float>& values);
Field BlobUInts(std::string name, const std::vector<uint32_t>& values);
/// The target lies in the pointer's place. Its field is named "data".
Field OffsetPtr(std::string name, Field target);

} // namespace GameData
