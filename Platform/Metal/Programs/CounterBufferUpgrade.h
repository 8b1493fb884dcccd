#pragma once

#include "Platform/Metal/GpuProgramMetal.h"

/// Older shader texts keep the counter of a buffer in its first word, where the device has a buffer of its own for it.
/// Rewrites such a text: the entry function gets a parameter for each counter, and the data begin at the buffer's
/// start.
///
/// Returns whether the text had to be written again, and in `counters` where the counters are bound. With a text in
/// `error` the program can't be used.
bool UpgradeCounterBuffers(core::string_ref source, core::string& outText, MetalCounterTable& counters,
                           core::string& error);
