#pragma once

#include <span>

// How the engine reaches its modules. What a module sets, it sets in its own `initialize`.
//
//   Module               its life, and the calls of scripts
//   PlayerLoopSystems.h  steps of the frame that belong to it alone: SetPlayerLoopStep
//   ModuleInterfaces.h   what the engine asks of it elsewhere, and may need an answer to
//   GlobalCallbacks.h    events, for any number of listeners: a scene is loaded, a frame begins, the device is lost

/// A component class that needs another one on the same game object.
struct ComponentRequirement
{
    const char* componentClass;
    const char* requiredClass;
};

/// A module of the engine, as it registers itself. Its native classes do so on their own. The registration function
/// hands over the record:
///
///     void RegisterModule_Tilemap()
///     {
///         static Module module{.registerInternalCalls = &RegisterTilemapInternalCalls,
///                              .requirements = kTilemapRequirements};
///         ModuleCallbacks::Get().AddModule(module);
///     }
///
/// RegisterAllModules.cpp names the function. A class that this build lacks makes its requirement void.
struct Module
{
    void (*registerInternalCalls)() = nullptr; ///< when the scripting runtime starts
    void (*initialize)() = nullptr;            ///< when the engine starts
    void (*cleanup)() = nullptr;               ///< when the engine stops, if it was initialised
    std::span<const ComponentRequirement> requirements = {};

    bool isInitialized = false;
};
