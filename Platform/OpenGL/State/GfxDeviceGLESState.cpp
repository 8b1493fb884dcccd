/*
 * Hands the device's state objects to the render state cache in m_State, which makes them and
 * applies them to OpenGL. Blend and depth states go along with the pending framebuffer setup,
 * because its surfaces decide whether colours and depth are written at all.
 */
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"

const DeviceBlendState* GfxDeviceGLES::CreateBlendState(const GfxBlendState& state)
{
    return m_State->CreateBlendState(state);
}

const DeviceDepthState* GfxDeviceGLES::CreateDepthState(const GfxDepthState& state)
{
    return m_State->CreateDepthState(state);
}

const DeviceStencilState* GfxDeviceGLES::CreateStencilState(const GfxStencilState& state)
{
    return m_State->CreateStencilState(state);
}

const DeviceRasterState* GfxDeviceGLES::CreateRasterState(const GfxRasterState& state)
{
    return m_State->CreateRasterState(state);
}

void GfxDeviceGLES::SetBlendState(const DeviceBlendState* state)
{
    m_State->SetBlendState(state, GetFramebuffers().GetPendingSetup());
}

void GfxDeviceGLES::SetRasterState(const DeviceRasterState* state)
{
    // The bias and the cull mode are read at this moment. When one of them changes later, the
    // raster state has to be set again to take it in.
    m_State->SetRasterState(state, {m_GlobalDepthBias, m_GlobalSlopeDepthBias, m_ForceCullMode});
}

void GfxDeviceGLES::SetDepthState(const DeviceDepthState* state)
{
    m_State->SetDepthState(state, GetFramebuffers().GetPendingSetup());
}

void GfxDeviceGLES::SetStencilState(const DeviceStencilState* state, int32_t stencilRef)
{
    m_State->SetStencilState(state, uint32_t(stencilRef));
}
