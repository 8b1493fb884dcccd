#pragma once

#include "Modules/ClusterInput/ClusterInput.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"

/// The inputs of a cluster: those of the project, and those that scripts add. The master reads them from its tracking
/// hardware, and the other nodes get them from it, in the same order. Main thread only.
class ClusterInputManager final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(ClusterInputManager, GlobalGameManager, 236)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    void Reset() override;

    /// Returns null when there is no such input.
    ClusterInput* FindInput(core::string_ref name);
    // These return false, with a line on the console, when that isn't possible.
    bool AddInput(const ClusterInput& input);
    bool EditInput(const ClusterInput& input);
    bool CheckConnectionToServer(core::string_ref name);

    /// Reads the hardware.
    void Update();

    /// Transfers the values of all inputs, for the other nodes.
    template <class TransferFunction>
    void TransferClusterState(TransferFunction& transfer)
    {
        for (dynamic_array<ClusterInput>* inputs : {&m_Inputs, &m_AddedInputs})
            for (ClusterInput& input : *inputs)
                input.TransferClusterState(transfer);
    }

private:
    dynamic_array<ClusterInput> m_Inputs; // the project's
    dynamic_array<ClusterInput> m_AddedInputs;
};

/// Returns null in games that don't have it.
inline ClusterInputManager* GetClusterInputManagerPtr()
{
    return static_cast<ClusterInputManager*>(GetManagerFromContext(kClusterInputManager));
}
