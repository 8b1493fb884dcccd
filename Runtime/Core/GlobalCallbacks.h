#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Logging/LogType.h"

class AwakeFromLoadQueue;
class Camera;
struct ActiveLight;
struct CullResults;
template <class T>
class dynamic_array;
enum LoadSceneMode : int32_t;
struct SceneLoadTimings;
class GameObject;
class RuntimeScene;
struct MonoScriptCache;

/// The engine's events. To take part, register a function, often from a static constructor or while the modules
/// register; the owner of the event invokes the array at its moment.
///
///     GlobalCallbacks::Get().logEntrySubmitted.Register(&CollectForCrashReport);
struct GlobalCallbacks
{
    static GlobalCallbacks& Get();

    /// Called when the functions of the scripting runtime library can be used.
    CallbackArray<> scriptingRuntimeLoaded;
    CallbackArray<> scriptingRuntimeStopping; ///< scripts are still there

    /// Called when the script assemblies are open and their classes known.
    CallbackArray<> scriptsLoaded;
    CallbackArray<MonoScriptCache&> scriptCacheCreated; ///< modules add what they know of the class

    /// Called by the log, on the logging thread. The last argument tells whether that is the main thread.
    CallbackArray<const LogEntry&, LogType, bool> logEntrySubmitted;

    /// Called when "globalgamemanagers" is loaded; there are no graphics yet.
    CallbackArray<> globalManagersLoaded;
    /// Called when graphics are there, and the rest of the global managers is loaded.
    CallbackArray<> engineGraphicsInitialized;
    CallbackArray<> firstSceneStarting; ///< before it is loaded

    CallbackArray<> gfxDeviceStarting;     ///< before there is a graphics device
    CallbackArray<> graphicsCapsReady;     ///< the device has told what it can do
    CallbackArray<> gfxDeviceReady;        ///< all that needs it is initialized; most global managers are not there yet
    CallbackArray<> gfxResourcesReleased;  ///< the device ends, or has lost its memory: buffers and textures go
    CallbackArray<> gfxResourcesRecreated; ///< it has its memory again: what no file or asset holds is recreated

    /// The arguments are width and height in pixels, and whether the desktop is still behind it all.
    CallbackArray<int32_t, int32_t, bool> screenSizeChanged;

    CallbackArray<> frameStarted;   ///< "LateUpdate" is done; what is to be rendered may still move
    CallbackArray<> frameRendered;  ///< unless this frame doesn't render. It has not been presented yet
    CallbackArray<> framePresented; ///< after frameRendered; some devices present only when the next frame begins

    CallbackArray<Camera&> cameraWillRender;           ///< it has been culled
    CallbackArray<Camera&> cameraWillRenderStandalone; ///< because a script asked for it; before it is culled

    CallbackArray<CullResults&> sceneCullingFinished; ///< what is visible is known; lights may still be missing
    /// Adds lights that are no components. The arguments are the cull, where to add the lights, and the LightType that
    /// is asked for.
    CallbackArray<CullResults&, dynamic_array<ActiveLight>&, int32_t> addCustomActiveLights;

    CallbackArray<> lightProbesChanged;

    CallbackArray<> audioSystemStartedUp;
    CallbackArray<> audioSystemShuttingDown;       ///< all that plays is still there
    CallbackArray<bool> audioConfigurationChanged; ///< true: because of another device

    CallbackArray<int32_t> splashScreenStageChanged; ///< a SplashScreenStage

    CallbackArray<bool> pauseChanged; ///< the player pauses, or goes on
    CallbackArray<> pausedTick;       ///< now and then, while paused: there are no frames
    CallbackArray<> lowMemory;
    /// Called when somebody begins to play, pauses or ends. The arguments are the state, the session's ID, the
    /// milliseconds played, the number of sessions, and why. See PlayerSessionInfo.h.
    CallbackArray<uint32_t, uint64_t, uint64_t, uint64_t, uint32_t> playerSessionStateChanged;

    // The player's end, in this order.
    CallbackArray<> quitConfirmed; ///< scripts have agreed to quit, and may still be called
    CallbackArray<> playerCleanup;
    CallbackArray<> objectsTeardown;       ///< before the first object goes
    CallbackArray<> sceneObjectsDestroyed; ///< only managers and what belongs to the engine itself are left
    CallbackArray<> allObjectsDestroyed;

    /// Called when the objects of a scene are registered, and awake next. The arguments are the scene's handle, the
    /// objects, the mode, and the operation's awake flag.
    CallbackArray<int32_t, AwakeFromLoadQueue&, LoadSceneMode, uint8_t> sceneAwake;
    CallbackArray<> preloadThreadTick;     ///< on the loading thread, before each operation
    CallbackArray<bool> loadingInProgress; ///< every frame; true while all else waits for loading
    CallbackArray<> sceneLoadCleanup;      ///< a scene is loaded: what caches things of the last one lets go
    CallbackArray<RuntimeScene&> sceneLoaded;
    CallbackArray<const SceneLoadTimings&> sceneLoadTimed;                  ///< for reports of how the game performs
    CallbackArray<int32_t, AwakeFromLoadQueue&, LoadSceneMode> sceneAwoken; ///< called right after sceneAwake

    CallbackArray<bool> playerPrefsDeleted; ///< called when all are deleted: false before, true after

    CallbackArray<> timeReset; ///< the game's clock begins at 0 again

    CallbackArray<> sceneObjectsUnloaded; ///< all scenes are replaced, and their game objects are gone
    CallbackArray<int32_t> sceneUnloaded; ///< the scene's handle
    /// The scene before, which may be null, and the new one.
    CallbackArray<RuntimeScene*, RuntimeScene*> activeSceneChanged;
    CallbackArray<RuntimeScene*, RuntimeScene*> scenesMerged; ///< the emptied scene, and the one that took its roots
    CallbackArray<GameObject&, RuntimeScene*> gameObjectChangedScene; ///< the scene before, which may be null
    CallbackArray<GameObject&> sceneCullingMaskChanged; ///< the game object lies in a scene with another mask
};
