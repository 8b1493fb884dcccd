#pragma once

/// Reads the build's lists of script assemblies and of the script methods that run while the player starts.
namespace RuntimeInitializeOnLoadManagerInitializer
{
/// Once, when the engine starts: before scripts are there. A missing or damaged file is told on the console.
void ReadDataFiles();

/// False when the list of assemblies was there but damaged: without its scripts, a game would stand still for ever.
bool AreScriptingAssembliesKnown();
} // namespace RuntimeInitializeOnLoadManagerInitializer
