#include "Runtime/Director/FrameRate.h"

#include <cmath>

double SnapTimeToFrame(FrameRate frameRate, double time)
{
    const double numerator = frameRate.rate < 0 ? frameRate.rate * -1000.0 : frameRate.rate;
    const double denominator = frameRate.rate < 0 ? 1001 : 1;
    return numerator == 0 ? 0 : std::trunc(time * numerator / denominator) * denominator / numerator;
}
