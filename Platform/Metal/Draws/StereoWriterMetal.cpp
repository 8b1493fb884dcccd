/*
 * Passes viewports, scissors and per-eye values on to the Metal device. Writes to the stereo
 * globals change just the copy in m_Globals; shaders get them when SetActiveEye next selects an
 * eye other than mono, so writes must come before that call. Rectangles are flipped to suit the
 * render targets set at that moment.
 */
#include "Platform/Metal/Draws/StereoWriterMetal.h"

#include "Platform/Metal/GfxDeviceMetal.h"

#include <cstring>

void StereoWriterMetal::SetViewport(const RectInt& viewport)
{
    m_Device.SetViewportImpl(FlipRectToTarget(m_Device.GetContext().state.targets, viewport));
}

void StereoWriterMetal::SetScissorRects(const RectInt (&)[2])
{
    m_Device.GetContext().state.isScissorEnabled = true;
}

void StereoWriterMetal::SetScissorRect(const RectInt& rect)
{
    m_Device.SetScissorRectImpl(FlipRectToTarget(m_Device.GetContext().state.targets, rect));
}

void StereoWriterMetal::SetActiveEye(uint32_t eye, bool)
{
    MetalConstantBufferBinder& binder = m_Device.GetContext().binder;
    // The right eye has index 1; left and mono have 0.
    const uint32_t index = eye == kStereoEyeRight;
    binder.SetConstantBufferData(binder.GetStereoEyeIndex(), 0, &index, sizeof(index));
    if (eye != kStereoEyeMono)
        binder.SetConstantBufferData(binder.GetStereoGlobals(), 0, &m_Globals, sizeof(m_Globals));
}

template <class Value>
void StereoWriterMetal::Write(StereoGlobalsBuffer buffer, uint32_t offset, const Value& value)
{
    // Data for other buffers are dropped. The offset is in bytes, and the value must end within
    // the block, since nothing checks it here.
    if (buffer == kStereoGlobalsLeftRight)
        memcpy(reinterpret_cast<uint8_t*>(&m_Globals) + offset, &value, sizeof(value));
}

void StereoWriterMetal::UploadBuffer(StereoGlobalsBuffer buffer, const StereoGlobalsBlock& block)
{
    Write(buffer, 0, block);
}

void StereoWriterMetal::WriteMatrix(StereoGlobalsBuffer buffer, uint32_t offset, const Matrix4x4f& matrix)
{
    Write(buffer, offset, matrix);
}

void StereoWriterMetal::WriteVector(StereoGlobalsBuffer buffer, uint32_t offset, const Vector4f& vector)
{
    Write(buffer, offset, vector);
}

void StereoWriterMetal::Draw(const void* arguments, uint32_t instanceMultiplier)
{
    (*static_cast<const EyeDraw*>(arguments))(instanceMultiplier);
}
