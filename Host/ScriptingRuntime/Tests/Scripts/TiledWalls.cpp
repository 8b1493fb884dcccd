#include "ScriptClasses/RenderTextures.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/VirtualTexturing.h"

#include <algorithm>
#include <cstdlib>

using namespace QuarnEngine;
using namespace QuarnEngine::Rendering;
namespace VT = QuarnEngine::Rendering::VirtualTexturing;

namespace
{
constexpr int32_t kRGBA8 = 8, kMostRequests = 16;

/// Three walls: the picture of the first is streamed from a file, the tiles of the second are painted by this script,
/// those of the third by the graphics device. Makes a picture before the tiles come, and one when all are there.
struct TiledWalls : MonoBehaviour
{
    void Start()
    {
        Debug::Log(VT::IsEnabled() ? "tiles are streamed" : "no tiles are streamed");
        if (!VT::IsEnabled())
            return Application::Quit(9);
        m_Resolver = New<VT::Resolver>(kWidth, kHeight);
        m_Feedback = New<RenderTexture>(RenderTextureDescriptor{
            .width = kWidth, .height = kHeight, .colorFormat = GraphicsFormat::kRGBA8_UNorm, .flags = 0x80});
        m_Painted = MakeStack("Painted", false);
        m_Drawn = MakeStack("Drawn", true);

        auto* const commands = New<CommandBuffer>();
        commands->SetRenderTarget(m_Feedback);
        commands->ClearRenderTarget({0, 0, 0, 0});
        for (const char* const name : {"Streamed", "Painted", "Drawn"})
        {
            constexpr int32_t kFeedbackPass = 1;
            GameObject* const wall = GameObject::Find(name);
            commands->DrawMesh(wall->GetComponent<MeshFilter>()->GetSharedMesh(), Matrix4x4(),
                               wall->GetComponent<Renderer>()->GetSharedMaterial(), kFeedbackPass);
        }
        m_Resolver->Process(commands, m_Feedback, kWidth, kHeight);
        AddCommandBuffer(GetComponent<Camera>(), CameraEvent::kAfterEverything, commands);
    }

    void Update()
    {
        if (!m_Resolver)
            return;
        const std::string folder = getenv("HOME");
        switch (++m_Frame)
        {
        case 2:
            ScreenCapture::CaptureScreenshot(folder + "/Nothing.png");
            break;
        case kLate:
            ScreenCapture::CaptureScreenshot(folder + "/Sharp.png");
            break;
        case kLate + 3:
            Debug::Log(VT::Debugging::GetInfoDump());
            m_Painted.Dispose();
            m_Drawn.Dispose();
            m_Resolver->Dispose();
            return Application::Quit(8);
        }
        if (m_Frame < 3)
            return;
        Paint();
        Draw();
        VT::Update();
    }

private:
    static constexpr int32_t kWidth = 80, kHeight = 60, kLate = 60;

    static VT::Procedural::TextureStack MakeStack(const char* wall, bool isDrawn)
    {
        auto* const layers = Array<int32_t>::New(1);
        (*layers)[0] = kRGBA8;
        VT::Procedural::TextureStack stack({.width = 512,
                                            .height = 512,
                                            .maxActiveRequests = kMostRequests,
                                            .tileSize = 32,
                                            .layers = layers,
                                            .filterMode = 1,
                                            .borderSize = 4,
                                            .gpuGeneration = isDrawn,
                                            .flags = 0});
        stack.BindToMaterial(GameObject::Find(wall)->GetComponent<Renderer>()->GetSharedMaterial(), "Ground");
        return stack;
    }

    /// Rings, red and green, that get darker to the right.
    void Paint()
    {
        VT::Procedural::RequestHandle handles[kMostRequests];
        VT::Procedural::CPURequest requests[kMostRequests];
        VT::Procedural::RequestStatus states[kMostRequests];
        const int32_t count = m_Painted.IsValid() ? m_Painted.PopRequests(handles, kMostRequests) : 0;
        if (count == 0)
            return;
        VT::Procedural::GetRequestParameters(handles, requests, count);
        for (int32_t i = 0; i < count; ++i)
        {
            const VT::Procedural::CPURequest& request = requests[i];
            for (int32_t row = 0; row < request.height; ++row)
                for (int32_t column = 0; column < request.width; ++column)
                {
                    const int32_t x = (request.x + column) << request.level, y = (request.y + row) << request.level;
                    const int32_t distance = (x - 256) * (x - 256) + (y - 256) * (y - 256);
                    const auto light = uint8_t(std::clamp(255 - x / 4, 0, 255));
                    const bool isRed = distance / 8192 % 2 == 0;
                    const uint8_t pixel[] = {isRed ? light : uint8_t(0), isRed ? uint8_t(0) : light, 0, 255};
                    const auto& tile = request.layers[0].tile;
                    std::copy_n(pixel, 4, static_cast<uint8_t*>(tile.data) + row * tile.scanlineSize + column * 4);
                }
            states[i] = VT::Procedural::kComplete;
        }
        VT::Procedural::UpdateRequestState(handles, states, count);
    }

    /// Blue, with more green towards the right, and more red towards the top.
    void Draw()
    {
        VT::Procedural::RequestHandle handles[kMostRequests];
        VT::Procedural::GPURequest requests[kMostRequests];
        VT::Procedural::RequestStatus states[kMostRequests];
        const int32_t count = m_Drawn.IsValid() ? m_Drawn.PopRequests(handles, kMostRequests) : 0;
        if (count == 0)
            return;
        VT::Procedural::GetRequestParameters(handles, requests, count);
        auto* const commands = New<CommandBuffer>();
        for (int32_t i = 0; i < count; ++i)
        {
            VT::Procedural::GPURequest& request = requests[i];
            VT::Procedural::GPURequest::Layer& layer = request.layers[0];
            if (layer.GetWidth() < layer.destX + request.width)
                Debug::Log("a tile has no room");
            const Rect place = {float(layer.destX), float(layer.destY), float(request.width), float(request.height)};
            const auto getPart = [&](int32_t begin, int32_t size)
            { return float((begin + size / 2) << request.level) / 512; };
            commands->SetRenderTarget(layer.dest);
            CallEngine<"QuarnEngine.Rendering.CommandBuffer::EnableScissorRect_Injected">(commands, place);
            commands->ClearRenderTarget({getPart(request.y, request.height), getPart(request.x, request.width), 1, 1});
            states[i] = VT::Procedural::kComplete;
        }
        CallEngine<"QuarnEngine.Rendering.CommandBuffer::DisableScissorRect">(commands);
        VT::Procedural::UpdateRequestState(handles, states, count, commands);
        ExecuteCommandBuffer(commands);
    }

    VT::Resolver* m_Resolver = nullptr;
    RenderTexture* m_Feedback = nullptr;
    VT::Procedural::TextureStack m_Painted, m_Drawn;
    int32_t m_Frame = 0;
};
const auto s_TiledWalls = Class<TiledWalls, MonoBehaviour>("Game.TiledWalls");
} // namespace
