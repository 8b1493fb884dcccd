#pragma once

// These tell scripts about changes of light probes: by events of their class `LightProbes`. Main thread only.

void TellScriptsLightProbesUpdated();
/// Call it when there are probes without cells between them, or cells without probes. A script is then to ask for new
/// cells.
void TellScriptsNeedsRetetrahedralization();
void TellScriptsTetrahedralizationCompleted();
