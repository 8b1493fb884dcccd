#pragma once

#include "Host/Gpu/Device.h"
#include "Host/Gpu/Trace.h"

namespace Host::Gpu
{
/// The places to which the work of a GPU can be recorded.
enum class CaptureDestination : uint32_t
{
    DeveloperTools = 1,
    GpuTraceDocument = 2 ///< a file: it gets the lines of a Trace
};

struct CaptureDescriptor
{
    Ref<Device> captureObject;
    CaptureDestination destination = CaptureDestination::DeveloperTools;
    std::string outputURL; ///< or a path
};

/// Records the commands that GPUs are given, for developers. There is one recording at a time. Use it on the main
/// thread, or on the one that draws.
class CaptureManager
{
public:
    static CaptureManager& GetShared();

    /// Whether work can be recorded there. Developer tools must watch a card for that: see DeviceDescriptor.
    bool SupportsDestination(CaptureDestination destination) const;
    bool StartCapture(const CaptureDescriptor& descriptor, std::optional<Error>& error);
    void StopCapture();
    bool IsCapturing() const { return m_Trace != nullptr; }

private:
    std::unique_ptr<Trace> m_Trace;
    std::string m_Path; // empty: for developer tools
};
} // namespace Host::Gpu
