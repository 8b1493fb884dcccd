/*
 * Draws with the UI Toolkit's native calls and the immediate-mode painter, and checks text sizes,
 * layouts and nodes in cameras. Start installs static callbacks that count updates and repaint the
 * overlay; Stop checks the count and unregisters them. The repaint callbacks build meshes, wrap
 * them in Elements and hand them to DrawInWindow, which draws and frees them. WatchCameras and
 * HangUpBoard install callbacks for cameras instead, and replace each other's. PanelShow does the
 * same as Start in a running game and reports through its exit code.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Drawing.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Shaders.h"
#include "ScriptClasses/TextRendering.h"
#include "ScriptClasses/UIToolkit.h"

using namespace QuarnEngine;
using namespace QuarnEngine::UIElements;
using UIR::Utility;

namespace
{
/// An element's mesh in buffers of its own.
struct Element
{
    // Copies the mesh into new buffers, with 16-bit indices. There is no destructor, and copies of
    // an Element share its buffers, so Free has to be called once for all of them.
    explicit Element(const MeshWriteData& mesh)
        : vertices(Utility::AllocateBuffer(int32_t(mesh.vertexCount), sizeof(Vertex), true))
        , indices(Utility::AllocateBuffer(int32_t(mesh.indexCount), sizeof(uint16_t), false))
        , range{0, mesh.indexCount, 0, mesh.vertexCount}
    {
        Utility::UpdateBuffer(vertices, mesh.vertices, mesh.vertexCount * uint32_t(sizeof(Vertex)));
        Utility::UpdateBuffer(indices, mesh.indices, mesh.indexCount * uint32_t(sizeof(uint16_t)));
    }
    void Draw() const { Utility::Draw(indices, vertices, &range, 1, Utility::GetVertexDeclaration()); }
    void Free() const
    {
        Utility::FreeBuffer(vertices);
        Utility::FreeBuffer(indices);
    }

    void* vertices;
    void* indices;
    Utility::DrawRange range;
};

int32_t s_Updates;

/// The window has 320 by 200 pixels.
void DrawInWindow(std::initializer_list<Element> elements)
{
    GL::PushMatrix();
    // Puts the origin into the upper left corner, with y pointing down, as the rectangles here
    // expect.
    CallEngine<"QuarnEngine.GL::GLLoadPixelMatrixScript">(0.0F, 320.0F, 200.0F, 0.0F);
    New<Material>(Shader::Find("Hidden/Internal-UIRDefault"))->SetPass(0);
    // Later elements cover earlier ones, so the order of the list matters. The buffers are freed
    // after the last of them is drawn.
    for (const Element& element : elements)
        element.Draw();
    GL::PopMatrix();
    for (const Element& element : elements)
        element.Free();
}

/// A panel with round corners, a frame around it and a pill on it.
void Repaint()
{
    RectParams panel;
    panel.rect = {40, 30, 240, 140};
    panel.color = {0.15F, 0.3F, 0.6F, 1};
    for (Vector2& radius : panel.radii)
        radius = {30, 30};
    RectParams pill = panel;
    pill.rect = {100, 80, 120, 40};
    pill.color = {1, 0.8F, 0.2F, 0.8F};
    // Half of the pill's height of 40, so its ends are half circles.
    for (Vector2& radius : pill.radii)
        radius = {20, 20};
    BorderParams frame;
    frame.rect = panel.rect;
    for (int i = 0; i < 4; ++i)
    {
        frame.colors[i] = {1, 1, 1, 1};
        // The frame has the rectangle and radii of the panel, so their outer edges meet. It is
        // drawn after the panel, and the pill, which is a little transparent, comes last.
        frame.widths[i] = 6;
        frame.radii[i] = {30, 30};
    }
    DrawInWindow({Element(MeshBuilderNative::MakeSolidRect(panel, 0)), Element(MeshBuilderNative::MakeBorder(frame, 0)),
                  Element(MeshBuilderNative::MakeSolidRect(pill, 0))});
}

/// A crescent, whose inner arc is cut out of it, a wave with a gradient, and a corner of each kind.
void RepaintDrawing()
{
    UIPainter2D moon, wave, corners[3];
    moon.SetFillColor({1, 0.8F, 0.2F, 1});
    moon.BeginPath();
    // Angles are in radians. This arc goes round the left side and ends near {105, 35}, where the
    // inner one begins, near {107, 38}. The last argument of the inner arc makes it run the other
    // way, past its own left side, which cuts the crescent out.
    moon.Arc({70, 70}, 50, 0.8F, 5.5F);
    moon.Arc({95, 70}, 34, -1.2F, 1.2F, 1);
    moon.ClosePath();

    auto* gradient = New<Gradient>();
    gradient->SetKeys({{{1, 0.2F, 0.2F, 1}, 0}, {{0.2F, 0.4F, 1, 1}, 1}}, {{1, 0}, {1, 1}});
    wave.SetStrokeGradient(gradient);
    wave.SetLineWidth(12);
    wave.SetLineCap(1);
    wave.BeginPath();
    wave.MoveTo({20, 165});
    // The control points pull the curve up first and then down. The second lies below the window,
    // at a y of 240, but the curve only leans towards it and stays inside.
    wave.BezierCurveTo({110, 90}, {200, 240}, {300, 150});

    for (int32_t i = 0; i < 3; ++i)
    {
        // The corners stand at 150, 205 and 260 and are 36 wide. The number of a corner is also
        // its kind of join.
        const float x = 150 + float(i) * 55;
        corners[i].SetStrokeColor({1, 1, 1, 1});
        corners[i].SetLineWidth(14);
        corners[i].SetLineJoin(i);
        corners[i].BeginPath();
        corners[i].MoveTo({x, 100});
        corners[i].LineTo({x + 18, 40});
        corners[i].LineTo({x + 36, 100});
    }
    DrawInWindow({Element(moon.Fill()), Element(wave.Stroke()), Element(corners[0].Stroke()),
                  Element(corners[1].Stroke()), Element(corners[2].Stroke())});
}

void Start()
{
    // Counted anew each time, because Stop expects exactly one update since Start.
    s_Updates = 0;
    UIElementsRuntimeUtilityNative::s_UpdatePanels = [] { ++s_Updates; };
    UIElementsRuntimeUtilityNative::s_RepaintOverlay = &Repaint;
    UIElementsRuntimeUtilityNative::RegisterPlayerloopCallback();
}

void StartDrawing()
{
    Start();
    // Has to follow Start, which sets the other repaint callback.
    UIElementsRuntimeUtilityNative::s_RepaintOverlay = &RepaintDrawing;
}

void Stop()
{
    Expect(s_Updates == 1);
    UIElementsRuntimeUtilityNative::UnregisterPlayerloopCallback();
}

/// Shows the panel in a game, and makes a picture.
struct PanelShow : MonoBehaviour
{
    void Start()
    {
        New<GameObject>("eye")->AddComponent<Camera>();
        ::Start();
    }
    void Update()
    {
        // The picture is taken in the fourth frame and the game ends in the eighth, when seven
        // frames have gone by. So 8 means that the panels were updated in about each of them, and
        // 9 that they weren't. HOME has to be set, as the path begins with it.
        if (++m_Frame == 4)
            ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/Panel.png");
        if (m_Frame == 8)
            Application::Quit(s_Updates >= 7 ? 8 : 9);
    }

    int32_t m_Frame = 0;
};

/// Elements that draw at once, as the immediate-mode GUI does.
struct StylePainter : MonoBehaviour
{
    void OnGUI()
    {
        // OnGUI is called for other events as well, and drawing belongs to the repaint.
        if (Event::GetCurrent()->GetRawType() != EventType::Repaint)
            return;
        auto* font = Font::GetDefault();
        ImmediateStylePainter::DrawRect({20, 20, 160, 100}, {0.9F, 0.5F, 0.2F, 1}, {0, 0, 0, 0}, {30, 10, 30, 10});
        // Widths go left, top, right, bottom, so the left border is thinner than a pixel here.
        ImmediateStylePainter::DrawRect({200, 20, 100, 100}, {1, 1, 1, 1}, {0.3F, 6, 6, 6}, {20, 20, 20, 20});
        ImmediateStylePainter::DrawText({30, 50, 120, 40}, "Play on and on", font, 24, {0, 0, 0.4F, 1});
    }
};

void ShowStylePainter()
{
    New<GameObject>("painter")->AddComponent<StylePainter>();
}

/// An element with round corners and a border at its top only.
struct TopBorder : MonoBehaviour
{
    void OnGUI()
    {
        if (Event::GetCurrent()->GetRawType() == EventType::Repaint)
            ImmediateStylePainter::DrawRect({20, 20, 100, 100}, {1, 1, 1, 1}, {0, 6, 0, 0}, {20, 20, 20, 20});
    }
};

void ShowTopBorder()
{
    New<GameObject>("border")->AddComponent<TopBorder>();
}

void CheckTexts()
{
    TextNativeSettings settings;
    settings.text = String::New("Play on");
    settings.fontSize = 16;
    Expect(TextNative::ComputeTextWidth(settings) == 0); // there is no font
    settings.font = Font::GetDefault();
    const float width = TextNative::ComputeTextWidth(settings), height = TextNative::ComputeTextHeight(settings);
    Expect(width > 40 && width < 70 && height > 12 && height < 24);
    // The six letters need four vertices each; the space needs none.
    Expect(TextNative::GetVertexCount(settings) >= 6 * 4);
    Expect(TextNative::GetCursorPosition(settings, {10, 20, 100, 30}, 0).x == 10);
    settings.wordWrap = true;
    // Less than the line needs, so the text breaks into two lines.
    settings.wordWrapWidth = 40.7F;
    Expect(TextNative::ComputeTextHeight(settings) > 1.5F * height);
    for (const float scaling : {1.0F, 1.25F, 1.5F, 4.0F / 3})
    {
        settings.scaling = scaling;
        settings.wordWrap = false;
        // Measured without wrapping, to get the width of the whole line. If scaling rounded that
        // width down, the last word would slip into a second line and double the height.
        settings.wordWrapWidth = TextNative::ComputeTextWidth(settings);
        settings.wordWrap = true;
        Expect(TextNative::ComputeTextHeight(settings) < 1.5F * height); // it fits into its own width
    }
}

struct Label : Yoga::Measured
{
    // The width depends on the space that is offered, while the height is always 12.
    Vector2 Measure(float width, float) override { return {width / 2, 12}; }
};

void CheckLayout()
{
    using Yoga::Native;
    const int32_t count = Native::GetNodeCount();
    void* const root = Native::NewNode();
    void* const children[] = {Native::NewNode(), Native::NewNode(), Native::NewNode()};
    for (uint32_t i = 0; i < 3; ++i)
        Native::Insert(root, children[i], i);
    Native::SetWidthPercent(children[0], 50);
    Native::SetHeight(children[0], 20);
    Native::SetMeasured(children[1], New<Label>());
    Native::SetFlexGrow(children[2], 1);
    // In a root of 200 by 100, the first child is 50 percent of 200 wide and 20 high, and the
    // label takes 12. The last one starts at 20 + 12 = 32 and grows into the remaining 68.
    Native::CalculateLayout(root, 200, 100);
    const Rect first = Native::GetLayout(children[0]), last = Native::GetLayout(children[2]);
    Expect(first.width == 100 && first.height == 20);
    Expect(Native::GetLayout(children[1]).height == 12);
    Expect(last.y == 32 && last.height == 68 && last.width == 200);

    // Must have the layout of the value that the engine returns. It is the style as it was set, 50
    // percent, and not the computed width of 100.
    struct Value
    {
        float value;
        int32_t unit;
    };
    constexpr int32_t kPercent = 2;
    const Value width = CallEngine<"QuarnEngine.Yoga.Native::YGNodeStyleGetWidth_Injected", Value>(children[0]);
    Expect(width.value == 50 && width.unit == kPercent);
    // Compared with the count at the start, as other nodes may exist. The root and its three
    // children make four.
    Expect(Native::GetNodeCount() == count + 4);
    for (void* child : children)
        Native::FreeNode(child);
    Native::FreeNode(root);
    Expect(Native::GetNodeCount() == count);
}

/// Draws in cameras: adds a node for each, whose data come back.
void WatchCameras()
{
    Utility::NotifyOfUIREvents(true);
    Utility::s_RegisterIntermediateRenderers = [](Object* camera)
    {
        // Lives only until this callback returns. All 24 bytes go with the node, whose message is
        // "7: 43": its number and the third value.
        const int64_t data[] = {41, 42, 43};
        Utility::RegisterIntermediateRenderer(camera, New<Material>(Shader::Find("Hidden/Internal-UIRDefault")),
                                              Matrix4x4(), {{0, 0, 5}, {1, 1, 1}}, 7, data, sizeof data);
    };
    Utility::s_RenderNode = [](int32_t callback, void* data)
    { Debug::Log(std::to_string(callback) + ": " + std::to_string(static_cast<int64_t*>(data)[2])); };
}

/// A blue panel of 4 by 4 metres, 5 metres before the camera.
void HangUpBoard()
{
    Utility::NotifyOfUIREvents(true);
    Utility::s_RegisterIntermediateRenderers = [](Object* camera)
    {
        constexpr float kMetresAPixel = 0.01F;
        Matrix4x4 matrix;
        // A pixel is a centimetre, so 400 pixels make 4 metres. The shift by -2 puts the middle of
        // the board on the camera's axis.
        matrix.m[0] = matrix.m[5] = kMetresAPixel;
        matrix.m[12] = matrix.m[13] = -2;
        matrix.m[14] = 5;
        constexpr int32_t kExecute = 2;
        // The bounds are a centre and half a size, in pixels before the matrix applies: 200 plus
        // or minus 200 covers the board from 0 to 400.
        Utility::RegisterIntermediateRenderer(camera, New<Material>(Shader::Find("Hidden/Internal-UIRDefault")), matrix,
                                              {{200, 200, 0}, {200, 200, 1}}, kExecute, nullptr, 0);
    };
    // Sets neither a matrix nor a pass, unlike DrawInWindow, because the node was registered with
    // both.
    Utility::s_RenderNode = [](int32_t, void*)
    {
        RectParams board;
        board.rect = {0, 0, 400, 400};
        board.color = {0, 0, 1, 1};
        const Element element(MeshBuilderNative::MakeSolidRect(board, 0));
        element.Draw();
        element.Free();
    };
}

void LookAtBoard()
{
    // The new camera stands at the origin, and Render calls for its picture at once. HangUpBoard
    // has to come first for the board to be there.
    New<GameObject>("eye")->AddComponent<Camera>()->Render();
}

void ForgetCameras()
{
    // WatchCameras and HangUpBoard each turn the events on once; here they are turned off twice.
    // The callbacks themselves stay in place.
    Utility::NotifyOfUIREvents(false);
    Utility::NotifyOfUIREvents(false);
}

const auto s_StylePainter = Class<StylePainter, MonoBehaviour>("Game.StylePainter");
const auto s_TopBorder = Class<TopBorder, MonoBehaviour>("Game.TopBorder");
const auto s_PanelShow = Class<PanelShow, MonoBehaviour>("Game.PanelShow");
// The script name differs from the name of the struct.
const auto s_Label = Class<Label, Yoga::Measured>("Game.MeasuredLabel");
const auto s_ToolkitPanel = Class<void>("Game.ToolkitPanel")
                                .StaticMethod("Start", &Start)
                                .StaticMethod("StartDrawing", &StartDrawing)
                                .StaticMethod("Stop", &Stop)
                                .StaticMethod("ShowStylePainter", &ShowStylePainter)
                                .StaticMethod("ShowTopBorder", &ShowTopBorder)
                                .StaticMethod("CheckTexts", &CheckTexts)
                                .StaticMethod("CheckLayout", &CheckLayout)
                                .StaticMethod("WatchCameras", &WatchCameras)
                                .StaticMethod("HangUpBoard", &HangUpBoard)
                                .StaticMethod("LookAtBoard", &LookAtBoard)
                                .StaticMethod("ForgetCameras", &ForgetCameras);
} // namespace
