/*
 * Keeps the one recording of GPU commands that can run at a time. StartCapture checks the request
 * and makes a Trace, which gathers lines for as long as it lives; StopCapture writes them out if
 * there is a path, then destroys it. Whether m_Trace is set is the only sign that a recording
 * runs.
 */
#include "Host/Gpu/CaptureManager.h"

#include <algorithm>
#include <fstream>

namespace Host::Gpu
{
CaptureManager& CaptureManager::GetShared()
{
    static CaptureManager s_Shared;
    return s_Shared;
}

bool CaptureManager::SupportsDestination(CaptureDestination destination) const
{
    const auto isWatched = [](const Ref<Device>& device) { return device->GetDescriptor().isDebugDevice; };
    return destination == CaptureDestination::GpuTraceDocument ||
           (destination == CaptureDestination::DeveloperTools && std::ranges::any_of(CopyAllDevices(), isWatched));
}

bool CaptureManager::StartCapture(const CaptureDescriptor& descriptor, std::optional<Error>& error)
{
    const bool isDocument = descriptor.destination == CaptureDestination::GpuTraceDocument;
    if (m_Trace)
        error = Error{"A capture is under way.", ""};
    else if (!SupportsDestination(descriptor.destination))
        error = Error{"The capture destination is not supported.", ""};
    else if (isDocument && descriptor.outputURL.empty())
        error = Error{"The capture has no output URL.", ""};
    // The error must come in empty: a value left in it from an earlier call ends this one too.
    if (error)
        return false;
    constexpr std::string_view kScheme = "file://";
    const std::string& url = descriptor.outputURL;
    m_Path = !isDocument ? "" : url.starts_with(kScheme) ? url.substr(kScheme.size()) : url;
    m_Trace = std::make_unique<Trace>();
    return true;
}

void CaptureManager::StopCapture()
{
    if (!m_Trace)
        return;
    if (!m_Path.empty())
    {
        std::ofstream file(m_Path);
        for (const std::string& line : m_Trace->Take())
            file << line << '\n';
    }
    m_Trace = nullptr;
}
} // namespace Host::Gpu
