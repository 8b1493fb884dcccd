/*
 * Calls static script methods that raise the events of light probes. Each function only picks a
 * method, by a pointer to a member of CoreScriptingClasses, and RaiseEvent does the rest.
 */
#include "Runtime/Lighting/LightProbes/LightProbeEvents.h"

#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"

static void RaiseEvent(ScriptingMethodPtr CoreScriptingClasses::*method)
{
    // Without a running scripting runtime, the event is dropped, not kept for later.
    if (IsScriptingRuntimeRunning())
        ScriptingInvocation(GetCoreScriptingClasses().*method).InvokeChecked();
}

void TellScriptsLightProbesUpdated()
{
    RaiseEvent(&CoreScriptingClasses::LightProbes_Internal_CallLightProbesUpdatedFunction);
}

void TellScriptsNeedsRetetrahedralization()
{
    RaiseEvent(&CoreScriptingClasses::LightProbes_Internal_CallNeedsRetetrahedralizationFunction);
}

void TellScriptsTetrahedralizationCompleted()
{
    RaiseEvent(&CoreScriptingClasses::LightProbes_Internal_CallTetrahedralizationCompletedFunction);
}
