/*
 * Makes a loaded controller ready for use and rejects one whose numbers lead outside its arrays.
 * PrepareController checks the layout of the parameters first, since all later lookups rely on it.
 * It then goes down through machines, states, transitions and blend trees, turning parameter IDs
 * into places among the values of their type, and looks at the layers last. The first failure ends
 * the walk and leaves the rest unprepared. ReplaceClipNames and RegisterOldControllerNames serve
 * data stored in older forms.
 */
#include "Modules/Animation/Controller/ControllerConstant.h"

#include "Runtime/Serialize/AllowNameConversion.h"

#include <algorithm>
#include <atomic>

// In each call the second argument is the name in old data and the third is the one that Transfer
// uses now. This has to run before such data is read.
void RegisterOldControllerNames()
{
    RegisterAllowNameConversion("ControllerConstant", "m_HumanLayerCount", "m_LayerCount");
    RegisterAllowNameConversion("ControllerConstant", "m_HumanLayerArray", "m_LayerArray");
    RegisterAllowNameConversion("LayerConstant", "m_StateMachineMotionSetIndex",
                                "m_StateMachineSynchronizedLayerIndex");
    RegisterAllowNameConversion("StateConstant", "m_ID", "m_PathID");
    RegisterAllowNameConversion("StateConstant", "m_MotionSetCount", "m_SynchronizedLayerCount");
    RegisterAllowNameConversion("StateMachineConstant", "m_MotionSetCount", "m_SynchronizedLayerCount");
}

// Turns the clip names of old data into places in the controller's list. If a leaf has the offset
// 4 and the IDs {A, B}, a node that names B gets 4 + 1 = 5.
void ReplaceClipNames(const StateConstant& state, const BlobArray<LeafInfoConstant>& leaves)
{
    for (const BlendTreeConstant* tree : state.m_BlendTreeConstantArray)
        for (BlendTreeNodeConstant* node : tree->m_NodeArray)
        {
            // Kept apart because the loop overwrites m_ClipID; otherwise an index just written
            // could be taken for another leaf's name.
            const uint32_t name = node->m_ClipID;
            for (const LeafInfoConstant& leaf : leaves) // the last one of that name counts
                for (uint32_t i = 0; i < leaf.m_IDArray.size(); ++i)
                    if (leaf.m_IDArray[i] == name)
                        node->m_ClipID = leaf.m_IndexOffset + i;
        }
}

// A null record counts as a failure, and an empty array passes. It stops at the first failure, so
// functions that also fill in records don't reach the later ones.
template <class T, class Function>
static bool AllOf(const BlobArray<OffsetPtr<T>>& records, Function function)
{
    return std::all_of(records.begin(), records.end(), [&](T* record) { return record && function(*record); });
}

namespace
{
class ControllerPreparation
{
public:
    ControllerPreparation(const ValueArrayConstant* parameters, RuntimeAllocator& allocator)
        : m_Parameters(parameters), m_Allocator(allocator)
    {
    }

    bool Prepare(StateMachineConstant& machine) const;

private:
    const ValueConstant* FindParameter(uint32_t id) const
    {
        const int32_t index = FindValueIndex(m_Parameters, id);
        return index == -1 ? nullptr : &m_Parameters->m_ValueArray[index];
    }
    // Gives a place among the floats, not among all parameters. A parameter of another type is
    // treated like a missing one.
    int32_t FindFloat(uint32_t id) const
    {
        const ValueConstant* parameter = FindParameter(id);
        return parameter && parameter->m_Type == kFloatValue ? int32_t(parameter->m_Index) : kNoParameter;
    }
    // Triggers are accepted too, because they share one numbering with the bools; IsValidLayout
    // counts them together.
    int32_t FindBool(uint32_t id) const
    {
        const ValueConstant* parameter = FindParameter(id);
        return parameter && (parameter->m_Type == kBoolValue || parameter->m_Type == kTriggerValue)
                   ? int32_t(parameter->m_Index)
                   : kNoParameter;
    }

    bool Prepare(const ConditionArray& conditions) const;
    bool Prepare(StateConstant& state) const;
    bool Prepare(const BlendTreeConstant& tree) const;
    void Prepare(BlendDirectDataConstant& data) const;

    const ValueArrayConstant* const m_Parameters;
    RuntimeAllocator& m_Allocator;
};

// Only a null condition makes this fail. One whose parameter isn't found keeps the type
// kUnsetValue, and the controller stays usable.
bool ControllerPreparation::Prepare(const ConditionArray& conditions) const
{
    return AllOf(conditions,
                 [&](ConditionConstant& condition)
                 {
                     if (const ValueConstant* parameter = FindParameter(condition.m_EventID))
                     {
                         condition.m_ParameterType = parameter->m_Type;
                         condition.m_ParameterIndex = parameter->m_Index;
                     }
                     return true;
                 });
}

void ControllerPreparation::Prepare(BlendDirectDataConstant& data) const
{
    const BlobArray<uint32_t>& ids = data.m_ChildBlendEventIDArray;
    // Must have its full size before the transform, which writes through begin() and doesn't grow
    // the array. Children without a float parameter get kNoParameter, so places still match those
    // of the IDs.
    data.m_ChildParameters.Allocate(ids.size(), m_Allocator);
    std::transform(ids.begin(), ids.end(), data.m_ChildParameters.begin(), [&](uint32_t id) { return FindFloat(id); });
}

// Each blend type is held only to the arrays it needs: positions for all three, magnitudes for the
// freeform directional one, and neighbours with pairs for both freeform ones.
bool HasDataForChildren(const Blend2dDataConstant& data, uint32_t type, uint32_t childCount)
{
    if (data.m_ChildPositionArray.size() != childCount)
        return false;
    if (type == kBlendSimpleDirectional)
        return true;
    if (type == kBlendFreeformDirectional && data.m_ChildMagnitudeArray.size() != childCount)
        return false;
    // The two pair arrays are read by the same index, so the shorter one sets the limit.
    const uint64_t pairCount = std::min(data.m_ChildPairVectorArray.size(), data.m_ChildPairAvgMagInvArray.size());
    const auto hasPairs = [&](const MotionNeighborList& neighbours)
    {
        // Pairs lie in rows of childCount, one row for each neighbour, and the whole row must
        // exist. With 3 children, neighbour 2 needs 3 * (2 + 1) = 9 pairs. The product is taken in
        // 64 bits so that a large count can't wrap around and pass.
        return std::all_of(neighbours.m_NeighborArray.begin(), neighbours.m_NeighborArray.end(),
                           [&](uint32_t neighbour)
                           { return neighbour < childCount && uint64_t(childCount) * (neighbour + 1) <= pairCount; });
    };
    return data.m_ChildNeighborListArray.size() == childCount &&
           std::all_of(data.m_ChildNeighborListArray.begin(), data.m_ChildNeighborListArray.end(), hasPairs);
}

bool HasDataForChildren(const BlendTreeNodeConstant& node)
{
    const uint32_t childCount = node.m_ChildIndices.size();
    switch (node.m_BlendType)
    {
    case kBlend1D:
        return node.m_Blend1dData && node.m_Blend1dData->m_ChildThresholdArray.size() == childCount;
    case kBlendSimpleDirectional:
    case kBlendFreeformDirectional:
    case kBlendFreeformCartesian:
        return node.m_Blend2dData && HasDataForChildren(*node.m_Blend2dData, node.m_BlendType, childCount);
    case kBlendDirect:
    {
        // Missing data and an empty list are treated alike, and both are accepted; a list that is
        // there must cover all children.
        const uint32_t parameterCount =
            node.m_BlendDirectData ? node.m_BlendDirectData->m_ChildBlendEventIDArray.size() : 0;
        return parameterCount == 0 || parameterCount == childCount;
    }
    }
    return true; // an unknown one plays nothing
}

bool ControllerPreparation::Prepare(const BlendTreeConstant& tree) const
{
    const uint32_t nodeCount = tree.m_NodeArray.size();
    for (uint32_t i = 0; i < nodeCount; ++i)
    {
        BlendTreeNodeConstant* node = tree.m_NodeArray[i];
        if (!node)
            return false;
        if (node->IsLeaf())
            continue;
        const BlobArray<uint32_t>& children = node->m_ChildIndices;
        // Children must come after their parent, which rules out cycles, so a walk down the tree
        // ends. In a tree of 5 nodes, node 2 may have only 3 and 4 as children.
        if (!std::all_of(children.begin(), children.end(),
                         [&](uint32_t child) { return child > i && child < nodeCount; }))
            return false;
        if (!children.empty() && !HasDataForChildren(*node))
            return false;
        // A parameter that isn't found, or isn't a float, doesn't fail the tree; the node just
        // gets kNoParameter.
        node->m_BlendParameter = FindFloat(node->m_BlendEventID);
        node->m_BlendParameterY = FindFloat(node->m_BlendEventYID);
        if (node->m_BlendDirectData)
            Prepare(*node->m_BlendDirectData);
    }
    return true;
}

bool ControllerPreparation::Prepare(StateConstant& state) const
{
    // 0 stands for none.
    const auto find = [&](uint32_t id) { return id ? FindFloat(id) : kNoParameter; };
    state.m_SpeedParameter = find(state.m_SpeedParamID);
    state.m_CycleOffsetParameter = find(state.m_CycleOffsetParamID);
    state.m_TimeParameter = find(state.m_TimeParamID);
    state.m_MirrorParameter = state.m_MirrorParamID ? FindBool(state.m_MirrorParamID) : kNoParameter;

    const BlobArray<int32_t>& indices = state.m_BlendTreeConstantIndexArray;
    // Signed and wide, so that the comparison with -1 below isn't made in unsigned numbers, where
    // -1 would be the largest.
    const int64_t treeCount = state.m_BlendTreeConstantArray.size();
    // An index of -1 means no motion, and GetBlendTree returns null for it. A null tree is allowed
    // for the same reason.
    return std::all_of(indices.begin(), indices.end(), [&](int32_t i) { return i >= -1 && i < treeCount; }) &&
           std::all_of(state.m_BlendTreeConstantArray.begin(), state.m_BlendTreeConstantArray.end(),
                       [&](const BlendTreeConstant* tree) { return !tree || Prepare(*tree); });
}

bool ControllerPreparation::Prepare(StateMachineConstant& machine) const
{
    const uint32_t stateCount = machine.m_StateConstantArray.size();
    // States have the numbers below kSelectorOffset and selectors those from it on. With 12 states
    // and 2 selectors, 0 to 11, 30000, 30001 and kNoDestination pass, while 12 and 30002 fail.
    const auto leadsSomewhere = [&](uint32_t destination)
    {
        return destination == kNoDestination || destination < std::min(stateCount, kSelectorOffset) ||
               (destination >= kSelectorOffset &&
                destination - kSelectorOffset < machine.m_SelectorStateConstantArray.size());
    };
    const auto prepareTransition = [&](TransitionConstant& transition)
    { return leadsSomewhere(transition.m_DestinationState) && Prepare(transition.m_ConditionConstantArray); };
    const auto prepareChoice = [&](SelectorTransitionConstant& choice)
    { return leadsSomewhere(choice.m_Destination) && Prepare(choice.m_ConditionConstantArray); };

    // The default state must exist, unless the machine has no states at all; then its number
    // doesn't matter.
    return (machine.m_DefaultState < stateCount || stateCount == 0) &&
           AllOf(machine.m_StateConstantArray, [&](StateConstant& state)
                 { return Prepare(state) && AllOf(state.m_TransitionConstantArray, prepareTransition); }) &&
           AllOf(machine.m_AnyStateTransitionConstantArray, prepareTransition) &&
           AllOf(machine.m_SelectorStateConstantArray, [&](SelectorStateConstant& selector)
                 { return AllOf(selector.m_TransitionConstantArray, prepareChoice); });
}

// Checks that an index stays below the number of values of its type. Two bools and a trigger make
// 3 together, so each of them may have 0 to 2.
bool IsValidLayout(const ValueArrayConstant& layout)
{
    uint32_t counts[kUnsetValue + 1] = {};
    const auto getCount = [&](uint32_t type) -> uint32_t& { return counts[type == kTriggerValue ? kBoolValue : type]; };
    const BlobArray<ValueConstant>& values = layout.m_ValueArray;
    for (const ValueConstant& value : values)
    {
        // Must come before the count, which uses the type as an index into an array that ends at
        // kUnsetValue.
        if (value.m_Type > kUnsetValue)
            return false;
        ++getCount(value.m_Type);
    }
    // Needs a second pass, because an index may be larger than the count reached so far.
    return std::all_of(values.begin(), values.end(),
                       [&](const ValueConstant& value) { return value.m_Index < getCount(value.m_Type); });
}
} // namespace

bool PrepareController(ControllerConstant& controller, RuntimeAllocator& allocator)
{
    // Atomic, so controllers prepared on several threads at once get different numbers. The first
    // is 1, which leaves 0 to those that were never prepared.
    static std::atomic<uint32_t> s_LastNumber;
    controller.number = ++s_LastNumber;
    if (controller.m_Values && !IsValidLayout(*controller.m_Values))
        return false;
    const ControllerPreparation preparation(controller.m_Values, allocator);
    return AllOf(controller.m_StateMachineArray,
                 [&](StateMachineConstant& machine) { return preparation.Prepare(machine); }) &&
           AllOf(controller.m_LayerArray,
                 [&](const LayerConstant& layer)
                 {
                     // A layer without a machine is fine, but any other number must be that of an
                     // existing one.
                     return layer.m_StateMachineIndex == kNoStateMachine ||
                            layer.m_StateMachineIndex < controller.m_StateMachineArray.size();
                 });
}
