#include "Platform/OpenGL/Device/StereoWriterGLES.h"

#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/Targets/FramebufferGLES.h"
#include "Runtime/GfxDevice/EyeDraw.h"

void StereoWriterGLES::SetViewport(const RectInt& viewport)
{
    m_Device.GetFramebuffers().SetViewport(viewport);
}

void StereoWriterGLES::SetScissorRect(const RectInt& rect)
{
    m_Device.GetFramebuffers().SetScissor(rect);
}

void StereoWriterGLES::SetActiveEye(uint32_t eye, bool isSwitched)
{
    m_Device.GetConstantBuffers().UpdateConstantBuffers(eye, isSwitched);
}

void StereoWriterGLES::RegisterBuffer(StereoGlobalsBuffer buffer, uint32_t nameID, const StereoGlobalsBlock& block)
{
    m_Buffers[buffer] = m_Device.GetConstantBuffers().CreateConstantBuffer(
        ConstantBuffersGLES::MakeKey(nameID, sizeof(block)), &block, sizeof(block));
}

void StereoWriterGLES::UploadBuffer(StereoGlobalsBuffer buffer, const StereoGlobalsBlock& block)
{
    m_Device.GetConstantBuffers().SetConstantBufferData(m_Buffers[buffer], 0, &block, sizeof(block));
}

void StereoWriterGLES::WriteMatrix(StereoGlobalsBuffer buffer, uint32_t offset, const Matrix4x4f& matrix)
{
    m_Device.GetConstantBuffers().SetConstantBufferData(m_Buffers[buffer], offset, &matrix, sizeof(matrix));
}

void StereoWriterGLES::WriteVector(StereoGlobalsBuffer buffer, uint32_t offset, const Vector4f& vector)
{
    m_Device.GetConstantBuffers().SetConstantBufferData(m_Buffers[buffer], offset, &vector, sizeof(vector));
}

void StereoWriterGLES::Draw(const void* arguments, uint32_t instanceMultiplier)
{
    (*static_cast<const EyeDraw*>(arguments))(instanceMultiplier);
}
