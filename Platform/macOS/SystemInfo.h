#pragma once

/// Questions about the machine that the game runs on.
namespace SystemInfo
{
/// Logical processors, at least 1.
int GetProcessorCount();
} // namespace SystemInfo
