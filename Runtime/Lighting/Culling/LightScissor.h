#pragma once

#include "Runtime/Math/RectInt.h"
#include "Runtime/Math/Rectf.h"

class GfxDevice;
struct ActiveLight;

/// Keeps what is drawn for a light within the part of the target that it reaches. In the end, the device has its old
/// scissor again:
///
///     LightScissor scissor(device, renderRectangle);
///     for (const ActiveLight* light : lights)
///     {
///         scissor.Set(*light);
///         ... draw ...
///     }
class LightScissor
{
public:
    LightScissor(GfxDevice& device, const Rectf& viewport);
    LightScissor(const LightScissor&) = delete;
    ~LightScissor() { Restore(); }

    void Set(const ActiveLight& light);
    void Restore();

private:
    GfxDevice& m_Device;
    const Rectf m_Viewport;
    const bool m_HadScissor;
    const RectInt m_OldScissor;
};
