#pragma once

#include "Runtime/Camera/Rendering/DeviceFrameScope.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

#include <span>

/// Draws triangles that nobody sees, with shader variants that the game is going to need. Many drivers only finish a
/// program when it is first drawn with, and the picture would stall.
///
///     ShaderWarmup warmup(*GetGfxDevice(), GetDefaultWarmupFormat());
///     if (warmup.CanDraw())
///         warmup.Draw(shader, pass, keywords, subShaderIndex, passIndex);
///
/// In the end the device is as it was before. Main thread only.
class ShaderWarmup
{
public:
    /// The format of the meshes that will be drawn: programs may be finished for it.
    ShaderWarmup(GfxDevice& device, const VertexFormat& format);
    ShaderWarmup(const ShaderWarmup&) = delete;
    ~ShaderWarmup();

    /// Returns false when the device draws nothing at all, or not now.
    bool CanDraw() const { return m_Triangle != nullptr; }

    /// The indices tell the pass's place in the shader. Returns false for passes and variants that cannot be drawn this
    /// way.
    bool Draw(Shader& shader, ShaderPass& pass, const ShaderKeywordSet& keywords, int32_t subShaderIndex,
              int32_t passIndex);

private:
    class Triangle;

    GfxDevice& m_Device;
    const DeviceFrameScope m_Frame;
    const SavedDeviceMatrices m_Matrices;
    const bool m_WasScissorEnabled;
    const RectInt m_ScissorRect;
    Triangle* m_Triangle = nullptr;
};

/// The format for those who don't know the meshes: position, normal, tangent, two texture coordinates.
const VertexFormat& GetDefaultWarmupFormat();

struct WarmedUpShaders
{
    uint32_t shaderCount = 0;
    uint32_t variantCount = 0;
};
/// Makes every variant ready that the shaders have.
WarmedUpShaders WarmupShaders(std::span<Shader* const> shaders, const VertexFormat& format);
/// Does so for all shaders that are loaded. The log tells how long it took.
void WarmupAllShaders();
