#pragma once

/// From here on the sound system calls hooks and graphs through DSPGraphModuleInterface.
void InitializeDSPGraphModule();
void CleanupDSPGraphModule();
