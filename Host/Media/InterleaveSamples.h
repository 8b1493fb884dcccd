#pragma once

#include "Host/Media/LibAV.h"

#include <vector>

namespace Host
{
/// Converts decoded samples to floats between -1 and 1, with the channels side by side. Returns false for a format that
/// no decoder uses.
bool InterleaveSamples(const AVFrame& frame, std::vector<float>& out);
} // namespace Host
