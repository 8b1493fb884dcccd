#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// When a script method is called while the player starts. The numbers are those of the build's list, where the latest
/// comes first.
enum InitializeOnLoadType : int32_t
{
    kInitializeAfterFirstScene = 0, ///< its objects are awake
    kInitializeBeforeAwake = 1,     ///< the first scene is loaded
    kInitializeAfterSubsystems = 2, ///< right after kInitializeSubsystems
    kInitializeBeforeFirstScene = 3,
    kInitializeSubsystems = 4, ///< graphics and the global managers are there
};

/// A static script method without parameters that the engine calls by itself.
struct RuntimeInitializeOnLoadCall
{
    core::string assemblyName;
    core::string nameSpace;
    core::string className;
    core::string methodName;
    int32_t loadTypes = kInitializeAfterFirstScene; ///< one of them, whatever the name says
    bool isQuarnClass = false;                      ///< the engine's own go first

    static const char* GetTypeString() { return "RuntimeInitializeOnLoadCall"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(assemblyName, "assemblyName");
        transfer.Transfer(nameSpace, "nameSpace");
        transfer.Transfer(className, "className");
        transfer.Transfer(methodName, "methodName");
        transfer.Transfer(loadTypes, "loadTypes");
        transfer.Transfer(isQuarnClass, "isQuarnClass");
    }
};

/// Calls the script methods that are marked to run while the player starts, each group at its moment. The list belongs
/// to the process: the object itself is only there to be loaded. Main thread only.
class RuntimeInitializeOnLoadManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(RuntimeInitializeOnLoadManager, GlobalGameManager, 300)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    static void InitializeClass();
    static void CleanupClass();

    static void RegisterMethods(const dynamic_array<RuntimeInitializeOnLoadCall>& calls);

    /// The loader of scenes asks for kInitializeAfterFirstScene; the others come by themselves.
    static void ExecuteInitializeOnLoad(InitializeOnLoadType loadType);
};
