#pragma once

/// The module's managers and services: from the engine's start to its end. Tests without an engine call them.
void InitializeAnimationModule();
void CleanupAnimationModule();
