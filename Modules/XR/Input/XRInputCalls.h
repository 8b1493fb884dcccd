#pragma once

/// Binds the calls of scripts.
void BindXRInputSubsystem();
