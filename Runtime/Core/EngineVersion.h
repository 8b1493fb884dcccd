#pragma once

/// The version that stored data must have been built for, and that the log, scripts and reports tell.
inline constexpr char kEngineVersion[] = "2026.4.0f1";
