#pragma once

#include "Host/Gpu/Texture.h"

namespace Host::Gpu
{
/// A picture on its way to the screen. Its Layer has a few, and gives them out again once nobody holds them.
class Drawable : public Object
{
public:
    virtual Texture* GetTexture() = 0;
    /// Shows the picture now, or, from a command buffer's scheduled handler, when the work of that command buffer is
    /// done. See also CommandBuffer::PresentDrawable.
    virtual void Present() = 0;
};
} // namespace Host::Gpu
