/*
 * Calls the registration function of each module that was linked into the program. One list macro
 * drives both halves: DECLARE turns it into function declarations, and LIST turns it into an array
 * of their addresses, so a module is added in one place and cannot be declared without being
 * called. RegisterAllModules walks that array from front to back and passes over null entries. It
 * does not remember that it has run; ModuleCallbacks::RegisterAllModulesOnce keeps that flag, and
 * is the way to call it.
 */
#include "Runtime/Modules/RegisterAllModules.h"

// Every module of the engine, in the order in which they register, start and stop. Each has a function of its own,
// RegisterModule_<name>, in its own folder. A build may leave modules out: hence the weak references.
#define ENGINE_MODULES(MODULE)                                                                                         \
    MODULE(Core)                                                                                                       \
    MODULE(AI)                                                                                                         \
    MODULE(Physics)                                                                                                    \
    MODULE(JsonUtility)                                                                                                \
    MODULE(NativeInputSystem)                                                                                          \
    MODULE(AndroidJNI)                                                                                                 \
    MODULE(Animation)                                                                                                  \
    MODULE(AssetBundle)                                                                                                \
    MODULE(Audio)                                                                                                      \
    MODULE(Cloth)                                                                                                      \
    MODULE(ClusterInput)                                                                                               \
    MODULE(ClusterNetwork)                                                                                             \
    MODULE(ContentLoad)                                                                                                \
    MODULE(QuarnConnect)                                                                                               \
    MODULE(AnalyticsCommon)                                                                                            \
    MODULE(TLS)                                                                                                        \
    MODULE(WebRequest)                                                                                                 \
    MODULE(Analytics)                                                                                                  \
    MODULE(CrashReportHandler)                                                                                         \
    MODULE(DSPGraph)                                                                                                   \
    MODULE(Director)                                                                                                   \
    MODULE(ImageConversion)                                                                                            \
    MODULE(GameCenter)                                                                                                 \
    MODULE(GlobalIllumination)                                                                                         \
    MODULE(Grid)                                                                                                       \
    MODULE(TextRendering)                                                                                              \
    MODULE(LegacyInput)                                                                                                \
    MODULE(FontEngine)                                                                                                 \
    MODULE(IMGUI)                                                                                                      \
    MODULE(Localization)                                                                                               \
    MODULE(ParticleSystem)                                                                                             \
    MODULE(PerformanceReporting)                                                                                       \
    MODULE(Physics2D)                                                                                                  \
    MODULE(RuntimeInitializeOnLoad)                                                                                    \
    MODULE(ScreenCapture)                                                                                              \
    MODULE(SpriteMask)                                                                                                 \
    MODULE(SpriteShape)                                                                                                \
    MODULE(Streaming)                                                                                                  \
    MODULE(Substance)                                                                                                  \
    MODULE(Subsystems)                                                                                                 \
    MODULE(Terrain)                                                                                                    \
    MODULE(TerrainPhysics)                                                                                             \
    MODULE(Tilemap)                                                                                                    \
    MODULE(UI)                                                                                                         \
    MODULE(UIToolkit)                                                                                                  \
    MODULE(Umbra)                                                                                                      \
    MODULE(Curl)                                                                                                       \
    MODULE(WebRequestAssetBundle)                                                                                      \
    MODULE(WebRequestAudio)                                                                                            \
    MODULE(WebRequestTexture)                                                                                          \
    MODULE(WebRequestWWW)                                                                                              \
    MODULE(VFX)                                                                                                        \
    MODULE(XR)                                                                                                         \
    MODULE(VR)                                                                                                         \
    MODULE(Vehicles)                                                                                                   \
    MODULE(Video)                                                                                                      \
    MODULE(VirtualTexturing)                                                                                           \
    MODULE(Wind)

// DECLARE(Wind) becomes a weak declaration of RegisterModule_Wind. When no linked object defines
// the function, the linker leaves its address null instead of failing with an undefined symbol.
// The price is that a misspelt name in the list links just as well, and its module is then skipped
// in silence. The name must match the definition exactly, and the definition must be at global
// scope like the declaration. A weak reference also does not pull an object out of a static
// library, so something else has to bring the module into the link.
#define DECLARE(name) __attribute__((weak)) void RegisterModule_##name();
ENGINE_MODULES(DECLARE)
#undef DECLARE

void RegisterAllModules()
{
    using Register = void (*)();
// Every entry brings its own comma: LIST(Wind) gives `&RegisterModule_Wind,`. The one after the
// last entry is allowed in a braced list. This way the list macro holds no separators and also
// suits DECLARE, whose entries end in semicolons.
#define LIST(name) &RegisterModule_##name,
    // The size follows from the list, so no count needs care when a module comes or goes. Elements
    // keep the list's order: Core is at 0, AI at 1, Physics at 2, and Wind is last. A module that
    // was left out still has its element, with a null address. The array can be `constexpr`
    // although these addresses are settled only at link or load time, because the address of a
    // function is a constant expression.
    static constexpr Register kModules[] = {ENGINE_MODULES(LIST)};
#undef LIST

    // The test is needed because calling through a null pointer is undefined and would normally
    // crash. In a build without AI, element 1 is null and the loop goes from Core straight to
    // Physics. Each function returns before the next one starts, so a module can count on those
    // listed before it having registered, but not on their `initialize` having run. Moving a name
    // in the list changes this order.
    for (const Register registerModule : kModules)
        if (registerModule)
            registerModule();
}
