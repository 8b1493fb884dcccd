#include "Modules/ClusterInput/ClusterInputManager.h"

#include "Modules/ClusterInput/ClusterInputModule.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(ClusterInputManager, "ClusterInput")

template <class TransferFunction>
void ClusterInputManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    if constexpr (!TransferFunction::kIsRemapping)
        transfer.Transfer(m_Inputs, "m_Inputs");
}
IMPLEMENT_OBJECT_TRANSFER(ClusterInputManager)

void ClusterInputManager::Reset()
{
    Super::Reset();
    m_Inputs.clear_dealloc();
    m_AddedInputs.clear_dealloc();
}

static ClusterInput* Find(dynamic_array<ClusterInput>& inputs, core::string_ref name)
{
    const auto found = std::ranges::find_if(inputs, [&](const ClusterInput& input) { return input.m_Name == name; });
    return found != inputs.end() ? found : nullptr;
}

ClusterInput* ClusterInputManager::FindInput(core::string_ref name)
{
    ClusterInput* const input = Find(m_Inputs, name);
    return input ? input : Find(m_AddedInputs, name);
}

bool ClusterInputManager::AddInput(const ClusterInput& input)
{
    const char* const name = input.m_Name.c_str();
    if (Find(m_Inputs, name))
        PrintfConsole("Cluster Input : Cannot add input %s. It existed in serialized Cluster Input. Check Project "
                      "Settings > Cluster Input.\n",
                      name);
    else if (Find(m_AddedInputs, name))
        PrintfConsole("Cluster Input : Cannot add input %s. It was added before. Use EditInput if you like to edit "
                      "added input.\n",
                      name);
    else
    {
        m_AddedInputs.push_back(input);
        return true;
    }
    return false;
}

bool ClusterInputManager::EditInput(const ClusterInput& input)
{
    const char* const name = input.m_Name.c_str();
    if (Find(m_Inputs, name))
    {
        PrintfConsole("Cluster Input : Cannot Edit input %s. It existed in serialized Cluster Input. Edit at Project "
                      "Settings > Cluster Input.\n",
                      name);
        return false;
    }
    ClusterInput* const added = Find(m_AddedInputs, name);
    if (!added)
    {
        PrintfConsole("Cluster Input : Cannot find input %s. Use AddInput if you like to add a new input entry.\n",
                      name);
        return false;
    }
    added->m_DeviceName = input.m_DeviceName;
    added->m_ServerUrl = input.m_ServerUrl;
    added->m_Index = input.m_Index;
    added->m_Type = input.m_Type;
    added->remoteKey.clear();
    return true;
}

bool ClusterInputManager::CheckConnectionToServer(core::string_ref name)
{
    const ClusterInputRemoteTable* const remotes = GetClusterInputRemoteTable();
    const ClusterInput* const input = FindInput(name);
    return remotes && input && remotes->IsConnected(*input);
}

void ClusterInputManager::Update()
{
    ClusterInputRemoteTable* const remotes = GetClusterInputRemoteTable();
    if (!remotes)
        return;
    for (dynamic_array<ClusterInput>* inputs : {&m_Inputs, &m_AddedInputs})
        for (ClusterInput& input : *inputs)
            remotes->Update(input);
}
