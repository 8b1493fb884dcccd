/*
 * Shows much the same changing screen in two ways. Cockpit keeps Graphic objects on a canvas and
 * rebuilds the meshes of ten in a frame, while Console issues its controls anew in each OnGUI
 * call. A Graphic turns a text or a colour into vertices and gives them to its CanvasRenderer.
 * Cockpit's Start has to make the font, the graphics and the rows before Update can rewrite and
 * scroll them. What changes depends on the frame count alone.
 */
#include "ScriptClasses/Canvas.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/TextRendering.h"

#include <cmath>

namespace Games
{
using namespace QuarnEngine;

/// A text or a picture on a canvas.
struct Graphic : MonoBehaviour
{
    void Show(Font* font, const std::string& text)
    {
        // Made for the first text and kept for later ones; graphics that are only filled never get
        // one.
        if (!m_Texts)
            m_Texts = New<TextGenerator>();
        const Rect rect = static_cast<RectTransform*>(GetTransform())->GetRect();
        m_Texts->Populate(text, {.font = font, .fontSize = 14, .generationExtents = {rect.width, rect.height}});
        std::vector<Vector3> places;
        std::vector<Vector2> uvs;
        std::vector<Color32> colors;
        std::vector<int32_t> triangles;
        for (const UIVertex& vertex : *m_Texts->GetVertices())
        {
            // Shifts the text to the top left corner of the rect. With the pivot that Place sets,
            // a height of 16 means rect.y = -16, so the shift is zero; another pivot would need
            // it.
            places.push_back(vertex.position + Vector3{rect.x, rect.y + rect.height, 0});
            uvs.push_back({vertex.uv0.x, vertex.uv0.y});
            colors.push_back({255, 255, 255, 255});
        }
        // Four vertices are a quad, cut into two triangles along a diagonal: the second quad gives
        // 4, 5, 6 and 6, 7, 4. A rest of fewer than four vertices is left out.
        for (int32_t quad = 0; quad + 4 <= int32_t(places.size()); quad += 4)
            for (const int32_t corner : {0, 1, 2, 2, 3, 0})
                triangles.push_back(quad + corner);
        SetShape(places, uvs, colors, triangles);
        GetComponent<CanvasRenderer>()->SetMaterial(font->GetMaterial(),
                                                    font->GetMaterial()->GetTexture(Shader::PropertyToID("_MainTex")));
    }

    void Fill(const Color32& color)
    {
        const Rect r = static_cast<RectTransform*>(GetTransform())->GetRect();
        // The corners run from the bottom left by way of the top left, and the uvs below keep the
        // same order.
        const Vector3 places[] = {
            {r.x, r.y, 0}, {r.x, r.y + r.height, 0}, {r.x + r.width, r.y + r.height, 0}, {r.x + r.width, r.y, 0}};
        const Vector2 uvs[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        const Color32 colors[] = {color, color, color, color};
        constexpr int32_t kTriangles[] = {0, 1, 2, 2, 3, 0};
        SetShape(places, uvs, colors, kTriangles);
        // No texture is needed, as the colour comes from the vertices.
        GetComponent<CanvasRenderer>()->SetMaterial(Canvas::GetDefaultCanvasMaterial(), nullptr);
    }

private:
    void SetShape(std::span<const Vector3> places, std::span<const Vector2> uvs, std::span<const Color32> colors,
                  std::span<const int32_t> triangles)
    {
        // One mesh serves for the life of the graphic, so that a change makes no new object.
        if (!m_Mesh)
            m_Mesh = New<Mesh>("graphic");
        // Must come first: the triangles of a longer text could otherwise point past the end of a
        // shorter list of vertices. For the same reason the new triangles are set after the
        // vertices.
        m_Mesh->Clear();
        m_Mesh->SetVertices(places);
        m_Mesh->SetUVs(0, uvs);
        m_Mesh->SetColors(colors);
        m_Mesh->SetTriangles(triangles);
        GetComponent<CanvasRenderer>()->SetMesh(m_Mesh);
    }

    TextGenerator* m_Texts = nullptr;
    Mesh* m_Mesh = nullptr;
};

/// 500 texts and pictures, of which ten change in each frame, and a list that scrolls.
struct Cockpit : MonoBehaviour
{
    void Start()
    {
        m_Font = Font::GetDefault();
        auto* canvas = New<GameObject>("canvas")->AddComponent<Canvas>();
        canvas->SetRenderMode(RenderMode::kScreenSpaceOverlay);
        m_Graphics = Array<Graphic*>::New(500);
        for (int32_t i = 0; i < 500; ++i)
        {
            // y goes down from the top, hence the minus: graphic 25 is at x = 5 * 32 = 160 and y =
            // -18.
            Graphic* graphic = Add(canvas->GetTransform(), {float(i % 20) * 32, -float(i / 20) * 18}, {30, 16});
            (*m_Graphics)[i] = graphic;
            // Write looks the graphic up in the array, so it has to be stored there by now.
            Write(i);
        }
        // A nested canvas keeps the scrolling rows apart from the 500 graphics.
        auto* list = New<GameObject>("list")->AddComponent<Canvas>();
        list->GetTransform()->SetParent(canvas->GetTransform(), false);
        m_List = Place(list->GetGameObject(), {400, 0}, {200, 480});
        // The height is that of 100 rows, 40 apart.
        m_Rows = Place(New<GameObject>("rows"), {0, 0}, {200, 4000});
        m_Rows->SetParent(m_List, false);
        for (int32_t i = 0; i < 100; ++i)
        {
            Add(m_Rows, {0, -float(i) * 40}, {200, 38})->Fill({20, 30, 60, 200});
            Graphic* row = Add(m_Rows, {10, -float(i) * 40}, {180, 38});
            row->Show(m_Font, "Entry " + std::to_string(i) + " of the list");
            row->GetComponent<CanvasRenderer>()->EnableRectClipping({0, -240, 400, 480});
        }
    }

    void Update()
    {
        const int32_t frame = Time::GetFrameCount();
        // Goes through the graphics in 50 frames and starts again: frame 51 writes 510 to 519,
        // modulo 500, which is 10 to 19.
        for (int32_t i = 0; i < 10; ++i)
            Write((frame * 10 + i) % 500);
        // Swings between 500 and 2500; a larger y moves the rows up.
        m_Rows->SetAnchoredPosition({0, 1500 + std::sin(float(frame) * 0.02F) * 1000});
    }

private:
    static RectTransform* Place(GameObject* object, const Vector2& position, const Vector2& size)
    {
        auto* rect = object->GetComponent<RectTransform>();
        // Objects from Add bring a RectTransform along, but a plain one like "rows" gets it here.
        if (!rect)
            rect = object->AddComponent<RectTransform>();
        // With anchors and pivot in the top left corner, positions count from the parent's top
        // left corner. They are set before the position, which is measured from them.
        rect->SetAnchors({0, 1}, {0, 1});
        rect->SetPivot({0, 1});
        rect->SetAnchoredPosition(position);
        rect->SetSizeDelta(size);
        return rect;
    }
    static Graphic* Add(Transform* parent, const Vector2& position, const Vector2& size)
    {
        auto* object = New<GameObject>("graphic");
        // The parent comes before Place, since the anchors refer to its rect.
        object->AddComponent<RectTransform>()->SetParent(parent, false);
        Place(object, position, size);
        object->AddComponent<CanvasRenderer>();
        return object->AddComponent<Graphic>();
    }
    void Write(int32_t i)
    {
        // Odd numbers are pictures and even ones texts, so a graphic never changes its kind. The
        // red value wraps at 256: graphic 39 in frame 0 has 273 - 256 = 17.
        if (i % 2)
            (*m_Graphics)[i]->Fill({uint8_t(i * 7 + Time::GetFrameCount()), 100, 50, 255});
        else
            (*m_Graphics)[i]->Show(m_Font, std::to_string(i * 31 + Time::GetFrameCount()));
    }

    Font* m_Font = nullptr;
    Array<Graphic*>* m_Graphics = nullptr;
    RectTransform* m_List = nullptr;
    RectTransform* m_Rows = nullptr;
};

/// The same, drawn by OnGUI.
struct Console : MonoBehaviour
{
    void OnGUI()
    {
        // OnGUI can run several times in a frame, for layout and for drawing. Values that come
        // only from the frame count give each pass the same controls.
        const int32_t frame = Time::GetFrameCount();
        for (int32_t i = 0; i < 500; ++i)
        {
            const Rect place = {float(i % 20) * 32, float(i / 20) * 18, 30, 16};
            // Gives the frame count at which Cockpit would have last written this item, rounded to
            // 50, so that the values of ten items change in a frame. In frame 120, items 0 to 199
            // have 100 + 50 and the others 100.
            const int32_t shown = frame / 50 * 50 + (i / 10 < frame % 50 ? 50 : 0);
            if (i % 2)
                GUI::Box(place, "");
            else
                GUI::Label(place, std::to_string(i * 31 + shown));
        }
        // Controls up to EndGroup are placed from the corner of this rect and clipped to it.
        GUI::BeginGroup({400, 0, 200, 480});
        // y goes down here, so the scroll is subtracted from a row's place, where Cockpit adds it.
        const float scroll = 1500 + std::sin(float(frame) * 0.02F) * 1000;
        for (int32_t i = 0; i < 100; ++i)
            GUI::Button({0, float(i) * 40 - scroll, 200, 38}, "Entry " + std::to_string(i) + " of the list");
        GUI::EndGroup();
    }
};

static const auto s_Graphic = Class<Graphic, MonoBehaviour>("Games.Graphic");
static const auto s_Cockpit = Class<Cockpit, MonoBehaviour>("Games.Cockpit");
static const auto s_Console = Class<Console, MonoBehaviour>("Games.Console");
} // namespace Games
