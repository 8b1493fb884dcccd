#pragma once

#include "Modules/Animation/Controller/BlendTreeConstant.h"
#include "Modules/Animation/Data/ValueArray.h"

/// The question that a condition asks of its parameter.
enum ConditionMode : uint32_t
{
    kConditionIf = 1,
    kConditionIfNot = 2,
    kConditionGreater = 3,
    kConditionLess = 4,
    kConditionExitTime = 5, ///< only in old data
    kConditionEquals = 6,
    kConditionNotEqual = 7,
};

struct ConditionConstant
{
    static const char* GetTypeString() { return "ConditionConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ConditionMode, "m_ConditionMode");
        transfer.Transfer(m_EventID, "m_EventID");
        transfer.Transfer(m_EventThreshold, "m_EventThreshold");
        transfer.Transfer(m_ExitTime, "m_ExitTime");
    }

    uint32_t m_ConditionMode = kConditionIf;
    uint32_t m_EventID = 0; ///< the parameter
    float m_EventThreshold = 0;
    float m_ExitTime = 0;

    // Not stored: see PrepareController.
    uint32_t m_ParameterType = kUnsetValue;
    uint32_t m_ParameterIndex = 0;
};
using ConditionArray = BlobArray<OffsetPtr<ConditionConstant>>;

/// Transitions lead to a state, or to a selector when their number is at least this large.
constexpr uint32_t kSelectorOffset = 30000;
constexpr uint32_t kNoDestination = ~0U;

/// Leads out of a state into another one.
struct TransitionConstant
{
    static const char* GetTypeString() { return "TransitionConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ConditionConstantArray, "m_ConditionConstantArray");
        transfer.Transfer(m_DestinationState, "m_DestinationState");
        transfer.Transfer(m_FullPathID, "m_FullPathID");
        transfer.Transfer(m_ID, "m_ID");
        transfer.Transfer(m_UserID, "m_UserID");
        transfer.Transfer(m_TransitionDuration, "m_TransitionDuration");
        transfer.Transfer(m_TransitionOffset, "m_TransitionOffset");
        transfer.Transfer(m_ExitTime, "m_ExitTime");
        transfer.Transfer(m_HasExitTime, "m_HasExitTime");
        transfer.Transfer(m_HasFixedDuration, "m_HasFixedDuration");
        transfer.Align();
        transfer.Transfer(m_InterruptionSource, "m_InterruptionSource");
        transfer.Transfer(m_OrderedInterruption, "m_OrderedInterruption");
        transfer.Transfer(m_CanTransitionToSelf, "m_CanTransitionToSelf");
        transfer.Align();
    }

    ConditionArray m_ConditionConstantArray; ///< all must hold
    uint32_t m_DestinationState = 0;
    uint32_t m_FullPathID = 0;
    uint32_t m_ID = 0;
    uint32_t m_UserID = 0;
    float m_TransitionDuration = 0;
    float m_TransitionOffset = 0; ///< where the destination starts
    float m_ExitTime = 0.9F;
    bool m_HasExitTime = false;
    bool m_HasFixedDuration = false; ///< in seconds, not in times through the state
    int32_t m_InterruptionSource = 0;
    bool m_OrderedInterruption = true;
    bool m_CanTransitionToSelf = false;
};
using TransitionArray = BlobArray<OffsetPtr<TransitionConstant>>;

struct StateConstant
{
    static const char* GetTypeString() { return "StateConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// Returns null when the state has no motion for this layer.
    const BlendTreeConstant* GetBlendTree(uint32_t synchronizedLayer) const
    {
        const int32_t index = synchronizedLayer < m_BlendTreeConstantIndexArray.size()
                                  ? m_BlendTreeConstantIndexArray[synchronizedLayer]
                                  : -1;
        return index >= 0 ? static_cast<BlendTreeConstant*>(m_BlendTreeConstantArray[index]) : nullptr;
    }

    TransitionArray m_TransitionConstantArray;
    BlobArray<int32_t> m_BlendTreeConstantIndexArray; ///< for each layer that plays the machine
    BlobArray<OffsetPtr<BlendTreeConstant>> m_BlendTreeConstantArray;
    uint32_t m_NameID = 0;
    uint32_t m_PathID = 0;
    uint32_t m_FullPathID = 0;
    uint32_t m_TagID = 0;
    // Parameters that replace the values below; 0 without one.
    uint32_t m_SpeedParamID = 0;
    uint32_t m_MirrorParamID = 0;
    uint32_t m_CycleOffsetParamID = 0;
    uint32_t m_TimeParamID = 0;
    float m_Speed = 1;
    float m_CycleOffset = 0;
    bool m_IKOnFeet = true;
    bool m_WriteDefaultValues = true; ///< to all that the state's motion doesn't drive
    bool m_Loop = false;
    bool m_Mirror = false;

    // These aren't stored: see PrepareController.
    int32_t m_SpeedParameter = kNoParameter;
    int32_t m_MirrorParameter = kNoParameter; ///< its place among the bools
    int32_t m_CycleOffsetParameter = kNoParameter;
    int32_t m_TimeParameter = kNoParameter;
};

struct SelectorTransitionConstant
{
    static const char* GetTypeString() { return "SelectorTransitionConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Destination, "m_Destination");
        transfer.Transfer(m_ConditionConstantArray, "m_ConditionConstantArray");
    }

    uint32_t m_Destination = 0;
    ConditionArray m_ConditionConstantArray;
};

/// Stands for the entry or the exit of a machine inside the machine, and leads on at once.
struct SelectorStateConstant
{
    static const char* GetTypeString() { return "SelectorStateConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_TransitionConstantArray, "m_TransitionConstantArray");
        transfer.Transfer(m_FullPathID, "m_FullPathID");
        transfer.Transfer(m_IsEntry, "m_IsEntry");
        transfer.Align();
    }

    BlobArray<OffsetPtr<SelectorTransitionConstant>> m_TransitionConstantArray; ///< the first one that is open counts
    uint32_t m_FullPathID = 0;
    bool m_IsEntry = false;
};

struct StateMachineConstant
{
    static const char* GetTypeString() { return "StateMachineConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_StateConstantArray, "m_StateConstantArray");
        transfer.Transfer(m_AnyStateTransitionConstantArray, "m_AnyStateTransitionConstantArray");
        transfer.Transfer(m_SelectorStateConstantArray, "m_SelectorStateConstantArray");
        transfer.Transfer(m_DefaultState, "m_DefaultState");
        transfer.Transfer(m_SynchronizedLayerCount, "m_SynchronizedLayerCount");
    }

    BlobArray<OffsetPtr<StateConstant>> m_StateConstantArray;
    TransitionArray m_AnyStateTransitionConstantArray; ///< out of whatever state there is
    BlobArray<OffsetPtr<SelectorStateConstant>> m_SelectorStateConstantArray;
    uint32_t m_DefaultState = 0;
    uint32_t m_SynchronizedLayerCount = 0; ///< layers that play the machine together
};

// --- Old data ---

/// Clips had names of their own in each state, and a place in the controller's list.
struct LeafInfoConstant
{
    static const char* GetTypeString() { return "LeafInfoConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_IDArray, "m_IDArray");
        transfer.Transfer(m_IndexOffset, "m_IndexOffset");
    }

    BlobArray<uint32_t> m_IDArray;
    uint32_t m_IndexOffset = 0;
};
void ReplaceClipNames(const StateConstant& state, const BlobArray<LeafInfoConstant>& leaves);

template <class TransferFunction>
void StateConstant::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(m_TransitionConstantArray, "m_TransitionConstantArray");
    transfer.Transfer(m_BlendTreeConstantIndexArray, "m_BlendTreeConstantIndexArray");
    transfer.Transfer(m_BlendTreeConstantArray, "m_BlendTreeConstantArray");
    transfer.Transfer(m_NameID, "m_NameID");
    transfer.Transfer(m_PathID, "m_PathID");
    transfer.Transfer(m_FullPathID, "m_FullPathID");
    transfer.Transfer(m_TagID, "m_TagID");
    transfer.Transfer(m_SpeedParamID, "m_SpeedParamID");
    transfer.Transfer(m_MirrorParamID, "m_MirrorParamID");
    transfer.Transfer(m_CycleOffsetParamID, "m_CycleOffsetParamID");
    transfer.Transfer(m_TimeParamID, "m_TimeParamID");
    transfer.Transfer(m_Speed, "m_Speed");
    transfer.Transfer(m_CycleOffset, "m_CycleOffset");
    transfer.Transfer(m_IKOnFeet, "m_IKOnFeet");
    transfer.Transfer(m_WriteDefaultValues, "m_WriteDefaultValues");
    transfer.Transfer(m_Loop, "m_Loop");
    transfer.Transfer(m_Mirror, "m_Mirror");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(1))
        m_CycleOffset = 0;
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        BlobArray<LeafInfoConstant> leaves;
        transfer.Transfer(leaves, "m_LeafInfoArray");
        ReplaceClipNames(*this, leaves);
    }
}
