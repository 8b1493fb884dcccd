#pragma once

/// What scripts may call.
void BindXRMeshSubsystem();
