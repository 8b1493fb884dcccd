/*
 * Any kernel number is out of range here, so both calls log it as an error and return false
 * without looking at their other arguments.
 */
#include "Runtime/Shaders/ComputeShader.h"

#include "Runtime/Logging/LogEntry.h"

bool ComputeShader::SetBuffer(int32_t kernel, FastPropertyName, GfxBufferID)
{
    LogError("Kernel index (%i) out of range", kernel);
    return false;
}

bool ComputeShader::Dispatch(int32_t kernel, int32_t, int32_t, int32_t)
{
    LogError("%s.compute: Kernel index (%i) out of range", GetName(), kernel);
    return false;
}
