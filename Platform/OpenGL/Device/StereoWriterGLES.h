#pragma once

#include "Runtime/GfxDevice/StereoGlobalsState.h"

class GfxDeviceGLES;

/// Gives shaders the values with which they draw for one eye or for both. Without stereo, one eye sees all draws.
class StereoWriterGLES final : public StereoGlobalsWriter
{
public:
    explicit StereoWriterGLES(GfxDeviceGLES& device) : m_Device(device) {}

    void SetViewport(const RectInt& viewport) override;
    void SetScissorRects(const RectInt (&rects)[2]) override { SetScissorRect(rects[0]); }
    void SetScissorRect(const RectInt& rect) override;
    void SetActiveEye(uint32_t eye, bool isSwitched) override;
    void RegisterBuffer(StereoGlobalsBuffer buffer, uint32_t nameID, const StereoGlobalsBlock& block) override;
    void UploadBuffer(StereoGlobalsBuffer buffer, const StereoGlobalsBlock& block) override;
    void WriteMatrix(StereoGlobalsBuffer buffer, uint32_t offset, const Matrix4x4f& matrix) override;
    void WriteVector(StereoGlobalsBuffer buffer, uint32_t offset, const Vector4f& vector) override;
    void Draw(const void* arguments, uint32_t instanceMultiplier) override;

private:
    GfxDeviceGLES& m_Device;
    int32_t m_Buffers[2] = {-1, -1}; ///< among the device's constant buffers
};
