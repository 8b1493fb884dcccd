#include "Platform/Metal/FrameTimingMetal.h"

#include "Platform/macOS/DisplayList.h"
#include "Platform/macOS/DisplayServices.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"

double FrameTimingMetal::GetVSyncsPerSecond() const
{
    constexpr double kUsual = 60;
    const GfxDevice* const device = GetRealGfxDevice();
    const DisplayRecord* const display = device ? GetDisplayInfo(int32_t(device->GetActiveDisplay())) : nullptr;
    if (!display || display->refreshRate.numerator == 0 || display->refreshRate.denominator == 0)
        return kUsual;
    return double(display->refreshRate.numerator) / display->refreshRate.denominator;
}

void FrameTimingMetal::OnFrameClosed()
{
    RecordGpuTime((m_FrameGpuTime + m_ComputeGpuTime) * 1000);
}
