#pragma once

#include "Modules/Animation/Controller/StateMachineConstant.h"
#include "Modules/Animation/Data/HumanPoseMask.h"
#include "Modules/Animation/Data/SkeletonMask.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"

constexpr uint32_t kNoStateMachine = ~0U;

enum LayerBlendingMode : int32_t
{
    kLayerOverrides = 0,
    kLayerAdds = 1,
};

/// Plays a state machine over the layers before it. Several layers may play the same one in step, with motions of their
/// own.
struct LayerConstant
{
    static const char* GetTypeString() { return "LayerConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_StateMachineIndex, "m_StateMachineIndex");
        transfer.Transfer(m_StateMachineSynchronizedLayerIndex, "m_StateMachineSynchronizedLayerIndex");
        transfer.Transfer(m_BodyMask, "m_BodyMask");
        transfer.Transfer(m_SkeletonMask, "m_SkeletonMask");
        transfer.Transfer(m_Binding, "m_Binding");
        transfer.Transfer(m_LayerBlendingMode, "(int&)m_LayerBlendingMode");
        transfer.Transfer(m_DefaultWeight, "m_DefaultWeight");
        transfer.Transfer(m_IKPass, "m_IKPass");
        transfer.Transfer(m_SyncedLayerAffectsTiming, "m_SyncedLayerAffectsTiming");
        transfer.Align();
    }

    uint32_t m_StateMachineIndex = 0;                  ///< there may be no such machine
    uint32_t m_StateMachineSynchronizedLayerIndex = 0; ///< which of the machine's layers it is
    HumanPoseMask m_BodyMask;
    OffsetPtr<SkeletonMask> m_SkeletonMask;
    uint32_t m_Binding = 0; ///< the hash of its name
    int32_t m_LayerBlendingMode = kLayerOverrides;
    float m_DefaultWeight = 0;
    bool m_IKPass = true;
    bool m_SyncedLayerAffectsTiming = false;
};

/// What an animator plays: state machines in layers, and the parameters that steer them. Immutable once it is loaded;
/// any thread may read it.
struct ControllerConstant
{
    static const char* GetTypeString() { return "ControllerConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_LayerArray, "m_LayerArray");
        transfer.Transfer(m_StateMachineArray, "m_StateMachineArray");
        transfer.Transfer(m_Values, "m_Values");
        transfer.Transfer(m_DefaultValues, "m_DefaultValues");
    }

    BlobArray<OffsetPtr<LayerConstant>> m_LayerArray;
    BlobArray<OffsetPtr<StateMachineConstant>> m_StateMachineArray;
    OffsetPtr<ValueArrayConstant> m_Values; ///< the parameters
    OffsetPtr<ValueArray> m_DefaultValues;

    uint32_t number = 0; ///< a number that no other controller has, or ever had
};

/// Must be called before anything else is done with stored data. Looks up the parameters that the controller names by
/// ID, and checks that all numbers in it lead to something; only clips may be missing. Returns false when it cannot be
/// used.
bool PrepareController(ControllerConstant& controller, RuntimeAllocator& allocator);

void RegisterOldControllerNames();

// --- Which scripts belong to a state, beside the constant ---

struct StateKey
{
    static const char* GetTypeString() { return "StateKey"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_StateID, "m_StateID");
        transfer.Transfer(m_LayerIndex, "m_LayerIndex");
    }

    auto operator<=>(const StateKey&) const = default;

    uint32_t m_StateID = 0; ///< the full path of a state, or of a machine
    int32_t m_LayerIndex = -1;
};

struct StateRange
{
    static const char* GetTypeString() { return "StateRange"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_StartIndex, "m_StartIndex");
        transfer.Transfer(m_Count, "m_Count");
    }

    uint32_t m_StartIndex = 0;
    uint32_t m_Count = 0;
};

struct StateMachineBehaviourVectorDescription
{
    static const char* GetTypeString() { return "StateMachineBehaviourVectorDescription"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_StateMachineBehaviourRanges, "m_StateMachineBehaviourRanges");
        transfer.Transfer(m_StateMachineBehaviourIndices, "m_StateMachineBehaviourIndices");
    }

    /// Finds a state's range in the list of indices. It is empty when the state has no scripts.
    StateRange Find(const StateKey& key) const
    {
        const auto range = m_StateMachineBehaviourRanges.find(key);
        return range == m_StateMachineBehaviourRanges.end() ? StateRange() : range->second;
    }

    std::map<StateKey, StateRange> m_StateMachineBehaviourRanges;
    dynamic_array<uint32_t> m_StateMachineBehaviourIndices{kMemAnimation}; ///< into the asset's list of behaviours
};
