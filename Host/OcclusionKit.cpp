#include "Host/OcclusionKit.h"

namespace Host
{
namespace
{
/// Stands for the kit on machines that lack it: nothing is known to be hidden, and so all is drawn.
class NoOcclusionKit final : public OcclusionKit
{
public:
    std::unique_ptr<OcclusionScene> Load(std::span<const std::byte>, bool& isOutdated) override
    {
        isOutdated = false;
        return nullptr;
    }
} s_NoKit;

OcclusionKit* s_Kit = &s_NoKit;
} // namespace

OcclusionKit& OcclusionKit::Get()
{
    return *s_Kit;
}

void OcclusionKit::Override(OcclusionKit* kit)
{
    s_Kit = kit ? kit : &s_NoKit;
}
} // namespace Host
