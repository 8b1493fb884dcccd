#include "Host/Gpu/CaptureManager.h"

namespace Host::Gpu
{
CaptureManager& CaptureManager::GetShared()
{
    static CaptureManager s_Shared;
    return s_Shared;
}

// Provisional: nothing is recorded yet.
bool CaptureManager::SupportsDestination(CaptureDestination destination) const
{
    return false;
}
bool CaptureManager::StartCapture(const CaptureDescriptor& descriptor, std::optional<Error>& error)
{
    error = Error{"Capturing is not supported.", ""};
    return false;
}
void CaptureManager::StopCapture() {}
bool CaptureManager::IsCapturing() const
{
    return false;
}
} // namespace Host::Gpu
