#pragma once

/// Starts the module. From then on the rest of the engine reaches the sound through AudioModuleInterface, and the
/// player loop updates it.
void InitializeAudioModule();
void CleanupAudioModule();
