#include "Host/Gpu/Trace.h"

namespace Host::Gpu
{
// Provisional: nothing is asked of the layer yet.
Trace::Trace() = default;
Trace::~Trace() = default;
std::vector<std::string> Trace::Take()
{
    return {};
}
void SetFaultHandler(std::function<void(const std::string&)> handler) {}
void SetChecksEnabled(bool areEnabled) {}
} // namespace Host::Gpu
