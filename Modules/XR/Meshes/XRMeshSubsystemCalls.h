#pragma once

/// Binds the calls of scripts.
void BindXRMeshSubsystem();
