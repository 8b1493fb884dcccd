#pragma once

#include "Host/Media/LibAV.h"

#include <vector>

namespace Host
{
/// Floats between -1 and 1, channels side by side, whatever the decoder gives. False for what no decoder gives.
bool InterleaveSamples(const AVFrame& frame, std::vector<float>& out);
} // namespace Host
