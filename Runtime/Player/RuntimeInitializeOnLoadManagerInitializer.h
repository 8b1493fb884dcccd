#pragma once

/// Reads the build's lists of script assemblies and of the script methods that run while the player starts.
namespace RuntimeInitializeOnLoadManagerInitializer
{
/// Called once, when the engine starts, before scripts are there. The console names a missing or damaged file.
void ReadDataFiles();

/// Returns false when the list of assemblies was there but damaged: without its scripts, a game would stand still for
/// ever.
bool AreScriptingAssembliesKnown();
} // namespace RuntimeInitializeOnLoadManagerInitializer
