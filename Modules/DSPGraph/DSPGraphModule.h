#pragma once

/// After the first of these, the sound system calls hooks and graphs through DSPGraphModuleInterface.
void InitializeDSPGraphModule();
void CleanupDSPGraphModule();
