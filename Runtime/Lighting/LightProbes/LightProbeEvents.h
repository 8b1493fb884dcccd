#pragma once

// What scripts hear about light probes: events of their class `LightProbes`. Main thread only.

void TellScriptsLightProbesUpdated();
/// There are probes without cells between them, or cells without probes: a script is to ask for new ones.
void TellScriptsNeedsRetetrahedralization();
void TellScriptsTetrahedralizationCompleted();
