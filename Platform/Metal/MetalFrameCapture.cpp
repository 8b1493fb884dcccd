/*
 * Starts and stops captures through the shared capture manager, on the card that GetMetalDevice
 * chooses.
 */
#include "Platform/Metal/MetalFrameCapture.h"

#include "Host/Gpu/CaptureManager.h"
#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/MetalSymbols.h"
#include "Runtime/Logging/LogEntry.h"

bool IsCaptureDestinationSupported(int32_t destination)
{
    const auto wanted = Gpu::CaptureDestination(destination);
    // Without the descriptor symbol the manager isn't asked: only the developer tools qualify
    // then, and only with a debug device.
    if (GetMetalSymbols().captureDescriptor)
        return Gpu::CaptureManager::GetShared().SupportsDestination(wanted);
    const Gpu::Device* const device = GetMetalDevice();
    return wanted == Gpu::CaptureDestination::DeveloperTools && device && device->GetDescriptor().isDebugDevice;
}

void StartMetalCapture(uint32_t destination, const char* outputPath)
{
    Gpu::CaptureDescriptor descriptor = {GetMetalDevice(), Gpu::CaptureDestination(destination), {}};
    // Other destinations ignore the path, and a null path leaves the URL unset.
    if (descriptor.destination == Gpu::CaptureDestination::GpuTraceDocument && outputPath)
        descriptor.outputURL = outputPath;
    std::optional<Gpu::Error> error;
    // A failure may come without an error object, hence the check before reading its description.
    if (!Gpu::CaptureManager::GetShared().StartCapture(descriptor, error))
        LogError("Could not start capture: %s\n", error ? error->description.c_str() : "");
}

void StopMetalCapture()
{
    if (Gpu::CaptureManager::GetShared().IsCapturing())
        Gpu::CaptureManager::GetShared().StopCapture();
}
