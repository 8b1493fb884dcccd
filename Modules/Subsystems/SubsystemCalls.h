#pragma once

/// Binds the calls of scripts.
void BindSubsystems();
void BindExampleSubsystem();
