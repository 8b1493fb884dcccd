#pragma once

#include "Host/Gpu/Device.h"

namespace Host::Gpu
{
/// Where a recording of a GPU's work can go.
enum class CaptureDestination : uint32_t
{
    DeveloperTools = 1,
    GpuTraceDocument = 2 ///< a file: here the lines of a Trace
};

struct CaptureDescriptor
{
    Ref<Device> captureObject;
    CaptureDestination destination = CaptureDestination::DeveloperTools;
    std::string outputURL;
};

/// Records what a GPU is given to do, for developers. There is one recording at a time.
class CaptureManager
{
public:
    static CaptureManager& GetShared();

    bool SupportsDestination(CaptureDestination destination) const;
    bool StartCapture(const CaptureDescriptor& descriptor, std::optional<Error>& error);
    void StopCapture();
    bool IsCapturing() const;
};
} // namespace Host::Gpu
