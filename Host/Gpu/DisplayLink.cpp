#include "Host/Gpu/DisplayLink.h"

namespace Host::Gpu
{
// Provisional: no screen is followed yet.
std::unique_ptr<DisplayLink> DisplayLink::Start(uint32_t display, std::function<void()> onRefresh)
{
    return {};
}
} // namespace Host::Gpu
