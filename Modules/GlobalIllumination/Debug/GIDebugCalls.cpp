/*
 * Connects script calls with the GI debug visualisation. BindCall wraps a function so that the
 * visualisation is looked up whenever a script calls, and passed to it as the first argument.
 * Resetting the input textures is bound directly, because it needs the runtime manager.
 */
#include "Modules/GlobalIllumination/Debug/GIDebugCalls.h"

#include "Modules/GlobalIllumination/EnlightenRuntimeManager.h"
#include "Runtime/Export/InternalCalls.h"

// A literal, so that the compiler joins it with the name that follows.
#define GI "QuarnEngineInternal.GIDebugVisualisation"

/// A call that does nothing, and answers 0, without the visualisation.
template <auto kFunction, class... A>
static void BindCall(const char* name)
{
    BindInternalCall(name,
                     [](A... arguments)
                     {
                         using Result = decltype(kFunction(std::declval<GIDebugVisualisation&>(), arguments...));
                         // The function is a template argument, so the lambda captures nothing and
                         // can serve as a plain function.
                         GIDebugVisualisation* visualisation = GetGIDebugVisualisationPtr();
                         // Result() is 0 or false, and is also valid for void.
                         return visualisation ? kFunction(*visualisation, arguments...) : Result();
                     });
}

static void ResetRuntimeInputTextures()
{
    if (EnlightenRuntimeManager* manager = GetEnlightenRuntimeManager())
    {
        manager->ResetMaterials();
        manager->GetDebugVisualisation().ResetDebugTexture();
    }
}

// Stopping ends a pause too, so the next start doesn't begin paused.
static void Play(GIDebugVisualisation& visualisation, bool isOn)
{
    visualisation.SetCycleMode(isOn);
    visualisation.isPaused = false;
}

void BindGIDebugCalls()
{
    using V = GIDebugVisualisation;
    BindInternalCall<&ResetRuntimeInputTextures>(GI "::ResetRuntimeInputTextures");
    BindCall<[](V& visualisation) { Play(visualisation, true); }>(GI "::PlayCycleMode");
    BindCall<[](V& visualisation) { Play(visualisation, false); }>(GI "::StopCycleMode");
    BindCall<[](V& visualisation) { visualisation.isPaused = true; }>(GI "::PauseCycleMode");
    // The types of a script's arguments have to be listed after the function, as BindCall can't
    // deduce them.
    BindCall<[](V& visualisation, int32_t count) { visualisation.CycleSkipSystems(count); }, int32_t>(
        GI "::CycleSkipSystems");
    BindCall<[](V& visualisation, int32_t count) { visualisation.CycleSkipInstances(count); }, int32_t>(
        GI "::CycleSkipInstances");
    BindCall<[](V& visualisation) { return visualisation.GetCycleMode(); }>(GI "::get_cycleMode");
    BindCall<[](V& visualisation) { return visualisation.isPaused; }>(GI "::get_pauseCycleMode");
    BindCall<[](V& visualisation) { return visualisation.textureType; }>(GI "::get_texType");
    BindCall<[](V& visualisation, GITextureType type) { visualisation.textureType = type; }, GITextureType>(
        GI "::set_texType");
}
