#include "ScriptClasses/Canvas.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
/// Puts up bills, over the screen and before the camera, takes one down, and makes a picture before and after. In the
/// end the camera fills only the left half, and the window gets smaller.
struct Billposter : MonoBehaviour
{
    /// Places are pixels, from the lower left corner of the screen.
    static GameObject* AddBill(Canvas* canvas, const Vector2& place, const Vector2& size, const Color& color)
    {
        auto* bill = New<GameObject>("bill");
        auto* rect = bill->AddComponent<RectTransform>();
        rect->SetParent(canvas->GetTransform(), false);
        rect->SetAnchors({0, 0}, {0, 0});
        rect->SetPivot({0, 0});
        rect->SetAnchoredPosition(place);
        rect->SetSizeDelta(size);

        auto* mesh = New<Mesh>("paper");
        const Vector3 corners[] = {{0, 0, 0}, {0, size.y, 0}, {size.x, size.y, 0}, {size.x, 0, 0}};
        constexpr int32_t kTriangles[] = {0, 1, 2, 0, 2, 3};
        mesh->SetVertices(corners);
        mesh->SetTriangles(kTriangles);
        auto* renderer = bill->AddComponent<CanvasRenderer>();
        renderer->SetMaterial(Canvas::GetDefaultCanvasMaterial(), nullptr);
        renderer->SetMesh(mesh);
        renderer->SetColor(color);
        return bill;
    }

    void Start()
    {
        auto* over = New<GameObject>("over")->AddComponent<Canvas>();
        over->SetRenderMode(RenderMode::kScreenSpaceOverlay);
        m_Orange = AddBill(over, {100, 100}, {200, 100}, {1, 160 / 255.0F, 40 / 255.0F, 1});

        auto* before = New<GameObject>("before")->AddComponent<Canvas>();
        before->SetRenderMode(RenderMode::kScreenSpaceCamera);
        m_Eye = New<GameObject>("eye")->AddComponent<Camera>();
        before->SetWorldCamera(m_Eye);
        AddBill(before, {250, 150}, {100, 100}, {0, 0, 1, 1});
    }

    void Update()
    {
        const auto capture = [](const char* name)
        { ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/" + name + ".png"); };
        switch (++m_Frame)
        {
        case 4:
            return capture("Bills");
        case 5:
            return m_Orange->SetActive(false);
        case 7:
            return capture("OneLess");
        case 8:
            return m_Eye->SetRect({0, 0, 0.5F, 1});
        case 11:
            return Screen::SetResolution(600, 480, FullScreenMode::kWindowed);
        case 12:
            return capture("Narrow");
        case 15:
            return Application::Quit(8);
        }
    }

    GameObject* m_Orange = nullptr;
    Camera* m_Eye = nullptr;
    int32_t m_Frame = 0;
};
const auto s_Billposter = Class<Billposter, MonoBehaviour>("Game.Billposter");
} // namespace
