/*
 * Connects the script properties of WindZone with the fields of its settings, and offers the zone
 * registry as the wind interface while the module runs.
 */
#include "Modules/Wind/WindZone.h"
#include "Modules/Wind/WindZoneRegistry.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

// The member pointer chooses the field and gives the property its type. Writing goes through
// WindZone::Set, which reports a change only if the value differs.
template <auto kSetting>
static void BindSetting(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<WindZoneSettings>().*kSetting)>;
    BindProperty<[](WindZone& self) { return self.GetSettings().*kSetting; },
                 [](WindZone& self, Value value) { self.Set(kSetting, value); }>("QuarnEngine.WindZone", name);
}

static void BindCalls()
{
    using S = WindZoneSettings;
    BindSetting<&S::mode>("mode");
    BindSetting<&S::radius>("radius");
    BindSetting<&S::main>("windMain");
    BindSetting<&S::turbulence>("windTurbulence");
    BindSetting<&S::pulseMagnitude>("windPulseMagnitude");
    BindSetting<&S::pulseFrequency>("windPulseFrequency");
}

void RegisterModule_Wind()
{
    // Cleanup takes away only the interface. The registry keeps its zones for the next initialize.
    static Module module{.registerInternalCalls = &BindCalls,
                         .initialize = [] { SetWindModuleInterface(&WindZoneRegistry::Get()); },
                         .cleanup = [] { SetWindModuleInterface(nullptr); }};
    ModuleCallbacks::Get().AddModule(module);
}
