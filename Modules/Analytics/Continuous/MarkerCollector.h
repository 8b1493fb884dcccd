#pragma once

#include "Modules/Analytics/Continuous/Collector.h"

namespace ContinuousEvent
{

/// Gathers the time that is spent inside a marker of the profiler, in nanoseconds: that of each frame is one sample.
/// Threads that are inside at the same time share one clock.
///
/// Returns null when the profiler knows no marker of the name.
std::unique_ptr<Collector> CreateMarkerCollector(const core::string& markerName);

} // namespace ContinuousEvent
