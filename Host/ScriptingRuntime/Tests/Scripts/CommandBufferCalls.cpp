/*
 * Tests command buffers: what gets recorded, how cameras hold them, and when read-backs report.
 * CheckBuffer and ReadBack make all they need themselves. Attach and Detach belong together: both
 * take the first camera, and Detach expects the two entries that Attach has left on it, so it must
 * run later in the same scene. Listener is the receiver for ReadBack and changes the very buffer
 * that is being executed.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/AsyncGPUReadback.h"
#include "ScriptClasses/CommandBuffers.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;
using namespace QuarnEngine::Rendering;

namespace
{
// Adjacent literals are joined before CallEngine sees them, so the class name and the method's
// make one template argument.
#define COMMAND_BUFFER "QuarnEngine.Rendering.CommandBuffer::"

void CheckBuffer()
{
    auto* buffer = New<CommandBuffer>();
    Expect(buffer->GetName() == "Unnamed command buffer" && buffer->GetSizeInBytes() == 0);
    buffer->SetName("Night");
    // The flags can be set only while the buffer is empty; after the first command the same call
    // throws, as checked below.
    CallEngine<COMMAND_BUFFER "SetExecutionFlags">(buffer, 2);
    buffer->SetGlobalColor(Shader::PropertyToID("_Tint"), {1, 1, 1, 1});
    Expect(buffer->GetName() == "Night" && buffer->GetSizeInBytes() == 24);
    ExpectThrows<System::InvalidOperationException>([&] { CallEngine<COMMAND_BUFFER "SetExecutionFlags">(buffer, 0); });

    // What is refused is not recorded; a wrong kernel alone is recorded all the same.
    Mesh* const noMesh = nullptr;
    ExpectThrows<System::ArgumentNullException>([&] { buffer->DrawMesh(noMesh, {}, nullptr); });
    ExpectThrows<System::ArgumentNullException>([&] { buffer->SetGlobalFloatArray(1, nullptr); });
    ExpectThrows<System::ArgumentException>([&] { buffer->SetGlobalFloatArray(1, Array<float>::New(0)); });
    ExpectThrows<System::IndexOutOfRangeException>(
        [&]
        {
            CallEngine<COMMAND_BUFFER "SetRandomWriteTarget_Texture">(
                buffer, -1, RenderTargetIdentifier(RenderTargetIdentifier::kCameraTarget));
        });
    CallEngine<COMMAND_BUFFER "BeginSample">(buffer, std::string_view("Moon"));
    // Still the 24 bytes of the one colour: the refused calls left nothing behind, and BeginSample
    // adds nothing either.
    Expect(buffer->GetSizeInBytes() == 24);
    buffer->Clear();
    Expect(buffer->GetSizeInBytes() == 0);

    buffer->Release();
    // The script object outlives its native buffer, and any use after the release is reported as a
    // null argument.
    ExpectThrows<System::ArgumentNullException>([&] { buffer->Clear(); });
}

/// Over the camera's image, two times: in a texture of its own, and from there onto the screen.
void Attach()
{
    Camera* const camera = (*Camera::GetAllCameras())[0];
    const int32_t picture = Shader::PropertyToID("_Picture");
    auto* buffer = New<CommandBuffer>();
    buffer->GetTemporaryRT(picture, {.width = 4, .height = 4});
    buffer->SetRenderTarget(RenderTargetIdentifier(picture));
    buffer->ClearRenderTarget({0, 0, 1, 1});
    buffer->Blit(RenderTargetIdentifier(picture), RenderTargetIdentifier::kCameraTarget);
    AddCommandBuffer(camera, CameraEvent::kAfterEverything, buffer);
    AddCommandBuffer(camera, CameraEvent::kAfterEverything, buffer);
    Array<CommandBuffer*>* attached = GetCommandBuffers(camera, CameraEvent::kAfterEverything);
    // Each entry is a new script object around the same native buffer, so compare m_Ptr and not
    // the objects. Each also has to be released by itself, as is done next.
    Expect(attached->Length() == 2 && (*attached)[0] != buffer && (*attached)[0]->m_Ptr == buffer->m_Ptr);
    (*attached)[0]->Release();
    (*attached)[1]->Release();
    buffer->Release(); // the camera still has it
}

void Detach()
{
    Camera* const camera = (*Camera::GetAllCameras())[0];
    Array<CommandBuffer*>* attached = GetCommandBuffers(camera, CameraEvent::kAfterEverything);
    // Removal goes by the native buffer, not by entry: one call takes away both attachments,
    // though only the first wrapper is passed.
    RemoveCommandBuffer(camera, CameraEvent::kAfterEverything, (*attached)[0]);
    (*attached)[0]->Release();
    (*attached)[1]->Release();
    Expect(GetCommandBuffers(camera, CameraEvent::kAfterEverything)->Length() == 0);
}

/// Hears of a read-back, and disturbs the buffer that asked for it.
struct Listener : System::Object
{
    // Must be set before the request is executed, because Invoke uses it unchecked.
    CommandBuffer* buffer = nullptr;
    int32_t calls = 0;
    // Tells about the latest call only, while calls counts them all.
    bool hasError = false;

    void Invoke(AsyncGPUReadbackRequest request)
    {
        ++calls;
        hasError = request.HasError();
        // Runs while the buffer is being executed, so the engine has to cope with commands that
        // vanish and others that appear in the middle.
        buffer->Clear();
        buffer->ClearRenderTarget({0, 0, 0, 0});
    }
};
const auto s_Listener = Class<Listener>("Game.ReadbackListener").Method("Invoke", &Listener::Invoke);

void ReadBack()
{
    auto* texture = New<RenderTexture>(RenderTextureDescriptor{.width = 2, .height = 2});
    auto* listener = New<Listener>();
    listener->buffer = New<CommandBuffer>();
    listener->buffer->SetRenderTarget(texture);
    listener->buffer->ClearRenderTarget({1, 0, 0, 1});
    listener->buffer->RequestAsyncReadback(texture, listener);
    // Makes the execution wait for the read-back, so the listener is called before
    // ExecuteCommandBuffer returns and the count can be checked right away.
    CallEngine<COMMAND_BUFFER "WaitAllAsyncReadbackRequests">(listener->buffer);
    // One more command after the wait, so that the buffer isn't finished yet when the listener
    // clears it.
    listener->buffer->SetRenderTarget(RenderTargetIdentifier::kCurrentActive);
    ExecuteCommandBuffer(listener->buffer);
    Expect(listener->calls == 1 && !listener->hasError);

    // Drops what the listener recorded in the first round.
    listener->buffer->Clear();
    listener->buffer->RequestAsyncReadback(texture, listener);
    listener->buffer->ClearRenderTarget({1, 0, 0, 1});
    // The texture goes after the request is recorded but before it is executed. The listener must
    // still be called, once and with an error, and this time without any wait in the buffer.
    QuarnEngine::Object::DestroyImmediate(texture);
    ExecuteCommandBuffer(listener->buffer);
    Expect(listener->calls == 2 && listener->hasError);
}

const auto s_CommandBufferCalls = Class<void>("Game.CommandBufferCalls")
                                      .StaticMethod("CheckBuffer", &CheckBuffer)
                                      .StaticMethod("Attach", &Attach)
                                      .StaticMethod("Detach", &Detach)
                                      .StaticMethod("ReadBack", &ReadBack);
} // namespace
