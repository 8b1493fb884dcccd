#pragma once

#include "Runtime/GfxDevice/StereoGlobalsState.h"

class GfxDeviceMetalBase;

/// Gives shaders the values with which they draw for one eye or for both. Without stereo, one eye sees all draws.
class StereoWriterMetal final : public StereoGlobalsWriter
{
public:
    explicit StereoWriterMetal(GfxDeviceMetalBase& device) : m_Device(device) {}

    void SetViewport(const RectInt& viewport) override;
    void SetScissorRects(const RectInt (&)[2]) override;
    void SetScissorRect(const RectInt& rect) override;
    void SetActiveEye(uint32_t eye, bool isSwitched) override;
    void RegisterBuffer(StereoGlobalsBuffer buffer, uint32_t, const StereoGlobalsBlock& block) override
    {
        UploadBuffer(buffer, block);
    }
    void UploadBuffer(StereoGlobalsBuffer buffer, const StereoGlobalsBlock& block) override;
    void WriteMatrix(StereoGlobalsBuffer buffer, uint32_t offset, const Matrix4x4f& matrix) override;
    void WriteVector(StereoGlobalsBuffer buffer, uint32_t offset, const Vector4f& vector) override;
    void Draw(const void* arguments, uint32_t instanceMultiplier) override;

private:
    template <class Value>
    void Write(StereoGlobalsBuffer buffer, uint32_t offset, const Value& value);

    GfxDeviceMetalBase& m_Device;
    StereoGlobalsBlock m_Globals; // of both eyes, for the next draw
};
