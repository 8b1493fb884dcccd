#pragma once

#include "Host/ScriptClasses/Textures.h"

namespace QuarnEngine::Rendering
{

/// Pixels on their way back from the graphics device. Ask again in one of the next frames.
struct AsyncGPUReadbackRequest
{
    bool IsDone() const
    {
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::IsDone_Injected", bool>(this);
    }
    bool HasError() const
    {
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::HasError_Injected", bool>(this);
    }
    void WaitForCompletion() const
    {
        CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::WaitForCompletion_Injected">(this);
    }
    int32_t GetLayerDataSize() const
    {
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::GetLayerDataSize_Injected", int32_t>(this);
    }
    /// Null until they are there, and when they have gone: after the next frame.
    const void* GetData(int32_t layer = 0) const
    {
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::GetDataRaw_Injected", void*>(this, layer);
    }

private:
    void* m_Record = nullptr;
    int32_t m_Version = 0;
};

struct AsyncGPUReadback
{
    static AsyncGPUReadbackRequest Request(Texture* texture, int32_t mip = 0)
    {
        constexpr void* kNoArray = nullptr;
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadback::Request_Internal_Texture_1_Injected",
                          AsyncGPUReadbackRequest>(texture, mip, kNoArray);
    }
};

} // namespace QuarnEngine::Rendering
