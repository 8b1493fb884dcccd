#include "Samples/Scripts/Inn.h"

#include "ScriptClasses/Drawing.h"
#include "ScriptClasses/FontEngine.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/Shaders.h"
#include "ScriptClasses/UIToolkit.h"

#include <algorithm>

namespace Lanterns
{
using namespace UIElements;
using UIR::Utility;

static constexpr float kWidth = 280, kHeight = 170; // of the menu, in the middle of the picture

static Rect GetPlace()
{
    return {(float(Screen::GetWidth()) - kWidth) / 2, (float(Screen::GetHeight()) - kHeight) / 2, kWidth, kHeight};
}

// --- The paper ---

namespace
{
/// A shape in buffers of its own.
struct Sheet
{
    explicit Sheet(const MeshWriteData& mesh)
        : vertices(Utility::AllocateBuffer(int32_t(mesh.vertexCount), sizeof(Vertex), true))
        , indices(Utility::AllocateBuffer(int32_t(mesh.indexCount), sizeof(uint16_t), false))
        , range{0, mesh.indexCount, 0, mesh.vertexCount}
    {
        Utility::UpdateBuffer(vertices, mesh.vertices, mesh.vertexCount * uint32_t(sizeof(Vertex)));
        Utility::UpdateBuffer(indices, mesh.indices, mesh.indexCount * uint32_t(sizeof(uint16_t)));
    }

    void* vertices;
    void* indices;
    Utility::DrawRange range;
};
std::vector<Sheet> s_Sheets;
} // namespace

static void DrawSheets()
{
    GL::PushMatrix();
    CallEngine<"QuarnEngine.GL::GLLoadPixelMatrixScript">(0.0F, float(Screen::GetWidth()), float(Screen::GetHeight()),
                                                          0.0F);
    New<Material>(Shader::Find("Hidden/Internal-UIRDefault"))->SetPass(0);
    for (const Sheet& sheet : s_Sheets)
        Utility::Draw(sheet.indices, sheet.vertices, &sheet.range, 1, Utility::GetVertexDeclaration());
    GL::PopMatrix();
}

static void HangUp()
{
    const Rect place = GetPlace();
    constexpr float kHidden = 2; // of the paper's edge, so that it doesn't shine through that of the frame
    RectParams paper;
    paper.rect = {place.x + kHidden, place.y + kHidden, kWidth - 2 * kHidden, kHeight - 2 * kHidden};
    paper.color = {0.94F, 0.89F, 0.76F, 1};
    RectParams title = paper;
    title.rect = {place.x + 20, place.y + 14, kWidth - 40, 30};
    title.color = {0.62F, 0.2F, 0.14F, 1};
    BorderParams frame;
    frame.rect = place;
    for (int i = 0; i < 4; ++i)
    {
        frame.radii[i] = {24, 24};
        paper.radii[i] = {24 - kHidden, 24 - kHidden};
        title.radii[i] = {15, 15};
        frame.colors[i] = {0.35F, 0.2F, 0.1F, 1};
        frame.widths[i] = 5;
    }
    s_Sheets = {Sheet(MeshBuilderNative::MakeSolidRect(paper, 0)), Sheet(MeshBuilderNative::MakeBorder(frame, 0)),
                Sheet(MeshBuilderNative::MakeSolidRect(title, 0))};
    UIElementsRuntimeUtilityNative::s_RepaintOverlay = &DrawSheets;
    UIElementsRuntimeUtilityNative::RegisterPlayerloopCallback();
}

static void TakeDown()
{
    UIElementsRuntimeUtilityNative::UnregisterPlayerloopCallback();
    UIElementsRuntimeUtilityNative::s_RepaintOverlay = nullptr;
    for (const Sheet& sheet : s_Sheets)
    {
        Utility::FreeBuffer(sheet.vertices);
        Utility::FreeBuffer(sheet.indices);
    }
    s_Sheets.clear();
}

IEnumerator* Inn::Read()
{
    RectParams paper;
    paper.rect = {10, 20, 100, 50};
    TextCore::LowLevel::FontEngine::LoadFontFace(Font::GetDefault(), 16);
    Tell("The inn has a menu, cut from paper with %d corners. Its lines are %.1f fingers apart.",
         int(MeshBuilderNative::MakeSolidRect(paper, 0).vertexCount),
         TextCore::LowLevel::FontEngine::GetFaceInfo().lineHeight);
    TextCore::LowLevel::FontEngine::UnloadAllFontFaces();
    auto* texts = New<TextGenerator>();
    Tell("At its end it says \"Play\", %.0f fingers wide.",
         texts->GetPreferredWidth("Play", {.font = Font::GetDefault(), .fontSize = 16}));
    HangUp();
    m_IsHanging = true;
    for (int frame = 0; frame < 3; ++frame) // it is drawn first
        co_yield nullptr;
    TakePicture("the menu");
    co_yield New<WaitForSeconds>(0.1F);

    m_HasWon = true;
    for (int frame = 0; frame < 3; ++frame)
        co_yield nullptr;
    TakePicture("the victory");
    co_yield New<WaitForSeconds>(0.1F);
    m_IsHanging = false;
    TakeDown();
}

// --- What it says ---

void Inn::OnGUI()
{
    if (!m_IsHanging)
        return;
    const Rect place = GetPlace();
    const auto write = [&](float line, const char* dish, const char* price)
    {
        GUI::Label({place.x + 30, place.y + line, 180, 24}, dish);
        GUI::Label({place.x + kWidth - 80, place.y + line, 60, 24}, price);
    };
    GUI::Label({place.x + 40, place.y + 19, 200, 24}, "<b>The Moth & Lamp</b>");
    write(52, "<color=#402010>Pea soup</color>", "<color=#402010>2 d.</color>");
    write(74, "<color=#402010>Bread and cheese</color>", "<color=#402010>3 d.</color>");
    write(96, "<color=#402010>A game of dice</color>", "<color=#402010>1 d.</color>");
    GUI::Button({place.x + kWidth / 2 - 40, place.y + 126, 80, 28}, "Play");
    GUI::Label({10, 10, 200, 24}, m_HasWon ? "Score: 18" : "Score: 0");
    if (!m_HasWon)
        return;
    // Large letters, seen from afar: as large as there is room for below the menu.
    constexpr float kWordWidth = 1330, kLineHeight = 345;
    const float room = float(Screen::GetHeight()) - place.y - kHeight;
    const float scale = std::clamp(room / kLineHeight, 0.05F, 0.35F);
    Matrix4x4 matrix;
    for (int i = 0; i < 3; ++i)
        matrix.m[5 * i] = scale;
    GUI::SetMatrix(matrix);
    GUI::Label({(place.x + kWidth / 2) / scale - kWordWidth / 2, (place.y + kHeight) / scale, 2000, 400},
               "<size=300>VICTORY</size>");
}

static const auto s_Inn = Class<Inn, MonoBehaviour>("Lanterns.Inn");
} // namespace Lanterns
