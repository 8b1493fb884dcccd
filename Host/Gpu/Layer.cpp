#include "Host/Gpu/Layer.h"

namespace Host::Gpu
{
// Provisional: there are no drawables yet.
struct Layer::Drawables
{
};

Layer::Layer() = default;
Layer::~Layer() = default;

void Layer::SetWindow(Window* window) {}

Ref<Drawable> Layer::NextDrawable()
{
    return {};
}

Ref<Texture> Layer::GetShownTexture() const
{
    return {};
}
} // namespace Host::Gpu
