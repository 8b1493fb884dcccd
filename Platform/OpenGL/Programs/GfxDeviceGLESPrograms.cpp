/*
 * Creates, applies and destroys the linked GLSL programs of the device. One object holds all
 * stages and comes in the vertex slot; SetShadersThreadable keeps it in m_State->program, and the
 * later property updates and stage queries work on that pointer. Values reach the program through
 * ApplyGpuProgram, and UseProgramGLES makes a GL program current along with its patch and clip
 * settings.
 */
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/Programs/GlslGpuProgramGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"

GpuProgram* CreateGpuProgramGLES(const dynamic_array<uint8_t>& source, GpuProgramCreationRecord& output)
{
    auto& device = static_cast<GfxDeviceGLES&>(*GetRealGfxDevice());
    // This only refers to the source's bytes. The text ends at the first zero byte, or at the end
    // of the data if there is none.
    const core::string_ref text(reinterpret_cast<const char*>(source.data()), source.size());
    return NewWithLabel<GlslGpuProgramGLES>(kMemGfxDevice, device, text.substr(0, text.find('\0')), output);
}

GpuProgram* GfxDeviceGLES::CreateGpuProgramImpl(uint32_t, const dynamic_array<uint8_t>& code,
                                                GpuProgramCreationRecord& output)
{
    return CreateGpuProgramGLES(code, output);
}

void GfxDeviceGLES::SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                                         const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                         const uint8_t* const (&data)[kShaderTypeCount])
{
    GpuProgram* const program = programs[kShaderVertex]; // of all stages
    const bool isUsable = program && program->GetKind() == GpuProgram::kLinkedGLSL && program->IsSupported();
    // Null leaves no program set: IsShaderActive then answers false and SetShaderPropertiesCopied
    // does nothing.
    m_State->program = isUsable ? static_cast<GlslGpuProgramGLES*>(program) : nullptr;
    if (!isUsable)
        return;
    m_ConstantBuffers->ResetBindings();
    m_State->program->ApplyGpuProgram(data[kShaderVertex], true);
    m_TransformChangedFlags = 0; // the data have the camera's matrices
    m_WorldMatrixDirty = true;
}

void GfxDeviceGLES::SetShaderPropertiesCopied(const ShaderPropertySheet& properties)
{
    GlslGpuProgramGLES* const program = m_State->program;
    if (!program || properties.IsEmpty())
        return;
    dynamic_array<uint8_t> image(kMemTempAlloc);
    program->GetParameters()->PrepareValuesFromSheet(properties, this, image);
    program->ApplyGpuProgram(image.data(), false);
}

bool GfxDeviceGLES::IsShaderActive(ShaderType type)
{
    return m_State->program && m_State->program->HasStage(type);
}

void GfxDeviceGLES::DestroySubProgram(SharedObject* subProgram)
{
    subProgram->Release();
}

void GfxDeviceGLES::DestroyGpuProgram(GpuProgram* program)
{
    // The pointer has to go before the object does, or later calls would reach a destroyed
    // program.
    if (m_State->program == program)
        m_State->program = nullptr;
    GfxDevice::DestroyGpuProgram(program);
}

void GfxDeviceGLES::SetGpuProgramName(GpuProgram* program, const char* name)
{
    // The cast holds only for this kind, so other programs are passed over, as is null.
    if (program && program->GetKind() == GpuProgram::kLinkedGLSL)
        static_cast<GlslGpuProgramGLES*>(program)->SetName(name);
}

void GfxDeviceGLES::UseProgramGLES(GLuint program, bool hasTessellation, uint32_t patchVertices,
                                   uint32_t clipDistanceMask)
{
    m_Api.UseProgram(program, hasTessellation);
    // The patch size matters only to draws with tessellation, so it is left alone for other
    // programs.
    if (hasTessellation && GetGraphicsCaps().HasShaderCapabilities(kShaderCapsTessellation))
        m_Api.SetPatchVertices(patchVertices);
    if (GetGLCaps().hasClipDistances)
        m_Api.SetClipDistances(clipDistanceMask);
    m_WorldMatrixDirty = true; // each program keeps its own
}
