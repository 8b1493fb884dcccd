#pragma once

#include "Runtime/GfxDevice/RenderTargetSetup.h"
#include "Runtime/Jobs/JobFence.h"

class GpuProgram;
class VertexDeclaration;

/// A draw to come, for devices that build a pipeline for each kind of draw. See GraphicsCaps::HasAsyncPSOCreation.
struct GpuProgramWarmupRecord
{
    GpuProgram* vertexProgram = nullptr;
    GpuProgram* fragmentProgram = nullptr;
    VertexDeclaration* declaration = nullptr;
    const DeviceBlendState* blendState = nullptr; ///< null: the current one
    bool hasTargets = false;                      ///< else those that are drawn into now
    RenderTargetSetup targets;
    uint32_t strides[8] = {};
    uint32_t streamCount = 0;
    JobFence dependsOn;
};
