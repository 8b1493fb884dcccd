#pragma once

#include "ScriptClasses/Textures.h"

#include <functional>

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
    /// Returns the pixels. It returns null until they are there, and again after the next frame, when they are gone.
    const void* GetData(int32_t layer = 0) const
    {
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::GetDataRaw_Injected", void*>(this, layer);
    }

private:
    void* m_Record = nullptr;
    int32_t m_Version = 0;
};

struct AsyncGPUReadbackListener : System::Object
{
    void Invoke(AsyncGPUReadbackRequest request) { listener(request); }

    std::function<void(AsyncGPUReadbackRequest request)> listener;
};

/// Pixels without a wait for the graphics device, as for films of the game or what a guard's camera sees:
///
///     AsyncGPUReadback::Request(picture,
///                               [this](AsyncGPUReadbackRequest request)
///                               {
///                                   if (!request.HasError())
///                                       Save(request.GetData(), request.GetLayerDataSize());
///                               });
struct AsyncGPUReadback
{
    /// Asks for pixels. The listener is called once, some frames later.
    static AsyncGPUReadbackRequest
    Request(Texture* texture, std::function<void(AsyncGPUReadbackRequest request)> listener, int32_t mip = 0)
    {
        const AsyncGPUReadbackRequest request = Request(texture, mip);
        auto* callback = New<AsyncGPUReadbackListener>();
        callback->listener = std::move(listener);
        CallEngine<"QuarnEngine.Rendering.AsyncGPUReadbackRequest::SetScriptingCallback_Injected">(&request, callback);
        return request;
    }
    static AsyncGPUReadbackRequest Request(Texture* texture, int32_t mip = 0)
    {
        constexpr void* kNoArray = nullptr;
        return CallEngine<"QuarnEngine.Rendering.AsyncGPUReadback::Request_Internal_Texture_1_Injected",
                          AsyncGPUReadbackRequest>(texture, mip, kNoArray);
    }
};

} // namespace QuarnEngine::Rendering
