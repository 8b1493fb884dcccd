#pragma once

#include <memory>

class GfxDeviceMetalBase;
class GpuProgramMetal;
struct MetalClearRecord;

/// Clears targets that are being drawn into already, with a quad that covers the viewport. The state that draws begin
/// with stays as it is.
///
///     device.GetClearShader().DrawClearQuad(device, clear);
class MetalClearShader
{
public:
    MetalClearShader();
    ~MetalClearShader();

    void DrawClearQuad(GfxDeviceMetalBase& device, const MetalClearRecord& clear);

private:
    bool CreatePrograms();

    // Made for the first quad. The second fragment program writes all targets.
    std::unique_ptr<GpuProgramMetal> m_VertexProgram;
    std::unique_ptr<GpuProgramMetal> m_FragmentPrograms[2];
};
