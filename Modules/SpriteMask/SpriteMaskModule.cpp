/*
 * Gives scripts access to the mask. RegisterModule_SpriteMask adds a module whose callback,
 * BindCalls, ties script properties to the mask's native getters and setters; both ends of the
 * range go through one template.
 */
#include "Modules/SpriteMask/SpriteMask.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define MASK "QuarnEngine.SpriteMask"

// The end is a template argument because the lambdas capture nothing and so couldn't take it at
// run time.
template <SpriteMask::End kEnd>
static void BindEnd(const char* layer, const char* order)
{
    BindProperty<[](const SpriteMask& self) { return self.GetSortingLayerID(kEnd); },
                 [](SpriteMask& self, int32_t id) { self.SetSortingLayerID(kEnd, id); }>(MASK, layer);
    // Scripts see an int32_t, but the setter keeps only its low 16 bits: 32768 arrives as -32768.
    BindProperty<[](const SpriteMask& self) { return int32_t(self.GetSortingOrder(kEnd)); },
                 [](SpriteMask& self, int32_t value) { self.SetSortingOrder(kEnd, int16_t(value)); }>(MASK, order);
}

static void BindCalls()
{
    BindEnd<SpriteMask::kFront>("frontSortingLayerID", "frontSortingOrder");
    BindEnd<SpriteMask::kBack>("backSortingLayerID", "backSortingOrder");
    BindProperty<&SpriteMask::GetAlphaCutoff, &SpriteMask::SetAlphaCutoff>(MASK, "alphaCutoff");
    BindProperty<&SpriteMask::GetSprite, &SpriteMask::SetSprite>(MASK, "sprite");
    BindProperty<&SpriteMask::IsCustomRangeActive, &SpriteMask::SetCustomRangeActive>(MASK, "isCustomRangeActive");
    BindProperty<&SpriteMask::GetSpriteSortPoint, &SpriteMask::SetSpriteSortPoint>(MASK, "spriteSortPoint");
    BindInternalCall<&SpriteMask::GetSpriteBounds>(MASK "::GetSpriteBounds_Injected");
}

void RegisterModule_SpriteMask()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
