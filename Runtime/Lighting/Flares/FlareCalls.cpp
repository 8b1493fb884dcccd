/*
 * Binds the script side of Flare and LensFlare to native code: a call that creates a Flare for its
 * script wrapper, and four LensFlare properties, each joined to a getter and a setter by the name
 * that scripts use.
 */
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Flares/LensFlare.h"

#define LENS_FLARE "QuarnEngine.LensFlare"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Flare::Internal_Create",
                         [](ScriptingObjectPtr wrapper) { CreateForScript<Flare>(wrapper, ""); });
        BindProperty<&LensFlare::GetBrightness, &LensFlare::SetBrightness>(LENS_FLARE, "brightness");
        BindProperty<&LensFlare::GetFadeSpeed, &LensFlare::SetFadeSpeed>(LENS_FLARE, "fadeSpeed");
        BindProperty<&LensFlare::GetColor, &LensFlare::SetColor>(LENS_FLARE, "color");
        BindProperty<&LensFlare::GetFlare, &LensFlare::SetFlare>(LENS_FLARE, "flare");
    });
