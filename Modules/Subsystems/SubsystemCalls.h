#pragma once

/// What scripts may call.
void BindSubsystems();
void BindExampleSubsystem();
