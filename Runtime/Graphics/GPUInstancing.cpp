#include "Runtime/Graphics/GPUInstancing.h"

#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceLevelGL.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"

#include <algorithm>

bool IsGPUInstancingEnabled()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isOldOpenGL = IsCoreLevel(caps.m_OpenGLLevel) && caps.m_OpenGLLevel < kGfxLevelCore41;
    return caps.HasShaderCapabilities(kShaderCapsInstancing) && !isOldOpenGL;
}

InstancingCapabilities GetInstancingCapabilities()
{
    constexpr uint32_t kLargestBuffer = 65536;
    InstancingCapabilities result;
    if (!IsGPUInstancingEnabled())
        return result;
    const GraphicsCaps& caps = GetGraphicsCaps();
    result.maxBufferSize = std::min(kLargestBuffer, caps.m_MaxConstantBufferSize);
    const GfxDeviceType renderer = GetGfxDeviceRendererType();
    const bool isOpenGL = renderer == kGfxDeviceOpenGLES3 || renderer == kGfxDeviceOpenGLCore;
    result.hasVariableSize = result.maxBufferSize > 0 && (isOpenGL || renderer == kGfxDeviceMetal);
    result.isAllocatedInSteps = result.hasVariableSize && isOpenGL;
    result.hasExactSizes = !isOpenGL;
    if (result.isAllocatedInSteps)
        result.maxInstanceCount = caps.m_MaxFlexibleArrayBatchSize;
    return result;
}

void SetInstancingKeywords(GlobalKeywordState& keywords, InstancingMode mode)
{
    keywords.Set(kBuiltinKeywordInstancingOn, mode == kInstancingOn);
    keywords.Set(kBuiltinKeywordProceduralInstancingOn, mode == kInstancingProcedural);
    keywords.Set(kBuiltinKeywordWeldInstancingOn, mode == kInstancingWeld);
}
