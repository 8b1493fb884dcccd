/*
 * Small components that draw with the immediate-mode GUI, each built around one behaviour: menus,
 * windows, sliders, groups, focus, or leaving early. Show creates an object with the chosen
 * component, and GUITests offers it to the tests by name. OnGUI runs again for each event, so
 * controls must come in a steady order and whatever should last is kept in fields or transforms.
 * Clicks are mostly reported through the log, where a test can read them.
 */
#include "ScriptClasses/ImmediateGUI.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

// Scripts that show something with the immediate-mode GUI, for its tests.

using namespace QuarnEngine;

namespace
{

/// A bit of everything.
struct Menu : MonoBehaviour
{
    void OnGUI()
    {
        GUI::Box({10, 10, 140, 130}, "A menu");
        if (GUI::Button({20, 35, 120, 30}, "Play", "Begins the game"))
            Debug::Log("Play");
        // The toggle returns its new state, which has to be stored, or the next event would start
        // from the old one.
        m_IsLoud = GUI::Toggle({20, 75, 120, 18}, m_IsLoud, "Loud <b>music</b>");
        // Holds for the controls that follow until it is switched back, so just "Quit" is drawn
        // disabled.
        GUI::SetEnabled(false);
        if (GUI::Button({20, 100, 120, 30}, "Quit"))
            Debug::Log("Quit");
        GUI::SetEnabled(true);

        GUI::BeginGroup({160, 10, 60, 40});
        // In group coordinates the button reaches from -10 to 90, while the group shows 0 to 60.
        if (GUI::Button({-10, 5, 100, 20}, "cut at both sides"))
            Debug::Log("cut");
        GUI::EndGroup();
        // The window exists only while the toggle is on. Its returned place is stored so that
        // dragging lasts, also across switching it off and on.
        if (m_IsLoud)
            m_Window = GUI::Window(1, m_Window, &ShowWindow, "Loudness");
        // Asked for after the other controls, as the tooltip is set by those already handled.
        GUI::Label({10, 150, 300, 40}, GUI::GetTooltip());
    }

    static void ShowWindow(int32_t)
    {
        if (GUI::Button({10, 30, 80, 25}, "Softer"))
            Debug::Log("Softer");
        // Only the top strip, 20 high and as wide as the window, can be dragged. Coordinates are
        // the window's own.
        GUI::DragWindow({0, 0, 130, 20});
    }

private:
    bool m_IsLoud = false;
    Rect m_Window = {170, 60, 130, 80};
};

/// A menu on the second display.
struct SideMenu : Menu
{
};

/// Tells of each change. The first one brings up a button.
struct Loudness : MonoBehaviour
{
    void OnGUI()
    {
        // Missing while the value is 5, so the first change puts a new control before the slider,
        // even in the middle of a drag.
        if (m_Loudness != 5 && GUI::Button({10, 100, 112, 20}, "Usual"))
            m_Loudness = 5;
        const float loudness = GUI::HorizontalSlider({10, 10, 112, 20}, m_Loudness, 0, 10);
        // After "Usual" the slider already starts from 5, so that change is not logged. Values are
        // cut to whole numbers: 7.9 is logged as 7.
        if (loudness != m_Loudness)
            Debug::Log(std::to_string(int(loudness)));
        m_Loudness = loudness;
    }

private:
    float m_Loudness = 5;
};

/// Goes while it is shown, and asks for another control.
struct Trapdoor : MonoBehaviour
{
    void OnGUI()
    {
        // The object goes at once, while its own method still runs. Nothing below touches its
        // fields.
        DestroyImmediate(GetGameObject());
        GUI::Button({200, 200, 20, 20}, "?");
        Debug::Log("gone");
    }
};

/// Leaves in the middle of a group.
struct Fugitive : MonoBehaviour
{
    void OnGUI()
    {
        GUI::BeginGroup({100, 100, 50, 50});
        // On a press or a key the method is left before EndGroup, so the group is still open.
        // Other events pass through to the end.
        if (Event::GetCurrent()->GetRawType() == EventType::MouseDown)
            GUIUtility::ExitGUI();
        if (Event::GetCurrent()->GetRawType() == EventType::KeyDown)
            Throw<System::InvalidOperationException>("stumbled");
        GUI::EndGroup();
    }
};

/// A window for each child, as large as that is scaled, with a button that tells its number, and asks the test for an
/// answer. Children in front are modal.
struct Desk : MonoBehaviour
{
    void OnGUI()
    {
        // Places and sizes below are in this object's space; its transform maps them to the
        // screen.
        GUI::SetMatrix(CallEngine<"QuarnEngine.Transform::get_localToWorldMatrix_Injected", Matrix4x4>(GetTransform()));
        for (int32_t i = 0; i < GetTransform()->GetChildCount(); ++i)
        {
            Transform* child = GetTransform()->GetChild(i);
            const Vector3 place = child->GetLocalPosition(), size = child->GetLocalScale();
            // A test can hide a window by scaling its child to zero width.
            if (size.x <= 0)
                continue;
            // The ID is the child's index plus one, and it is also what the button shows and logs.
            // Any z above 0 makes the window modal.
            const auto show = place.z > 0 ? &GUI::ModalWindow : &GUI::Window;
            const Rect rect = show(i + 1, {place.x, place.y, size.x, size.y}, &ShowWindow, "");
            // Writes a dragged position back to the child, from where the next event reads it. The
            // depth is kept, because it decides whether the window is modal.
            child->SetLocalPosition({rect.x, rect.y, place.z});
        }
    }

    static void ShowWindow(int32_t id)
    {
        if (GUI::Button({0, 10, 300, 200}, std::to_string(id)))
        {
            Debug::Log(std::to_string(id));
            // Goes back into the test while the window is still being handled, so the answer may
            // act in the middle of the GUI's work.
            static InternalCall<void()> s_Answer("Game.Desk::Answer");
            s_Answer();
        }
        GUI::DragWindow({0, 0, 300, 10});
    }
};

/// Shows its children as signs: at their places, as large as they are scaled, and green with their number as red. Those
/// that have children are groups, scrolled by their depth. Whoever is clicked tells its number.
struct SignBoard : MonoBehaviour
{
    void Start()
    {
        // One white pixel is enough: the style stretches it, and the GUI color tints it for each
        // sign.
        auto* white = New<Texture2D>(1, 1);
        white->SetPixel(0, 0, {1, 1, 1, 1});
        white->Apply();
        m_Style->SetBackground(GUILook::Normal, white);
    }

    void OnGUI()
    {
        if (GetTransform()->GetChildCount() == 0)
            return;
        GUI::SetMatrix(CallEngine<"QuarnEngine.Transform::get_localToWorldMatrix_Injected", Matrix4x4>(GetTransform()));
        Show(GetTransform());
        // Puts the color back to white after the signs have changed it.
        GUI::SetColor({1, 1, 1, 1});
    }

private:
    // Calls itself for children that have children. Their places then count from the corner of the
    // group that was begun for them.
    void Show(Transform* parent)
    {
        for (int32_t i = 0; i < parent->GetChildCount(); ++i)
        {
            Transform* child = parent->GetChild(i);
            const Vector3 place = child->GetLocalPosition(), size = child->GetLocalScale();
            const Rect rect = {place.x, place.y, size.x, size.y};
            if (child->GetChildCount() > 0)
            {
                // A depth of 5 scrolls by -5 in both directions.
                GUI::BeginGroup(rect, {-place.z, -place.z});
                Show(child);
                GUI::EndGroup();
                continue;
            }
            // Taken on every event, not just when painting, so that each sign has the same ID
            // throughout.
            const int32_t id = GUIUtility::GetControlID('s', GUIUtility::kPassive, rect);
            Event* event = Event::GetCurrent();
            const Vector2 mouse = event->GetMousePosition();
            // Left and top edges count, right and bottom do not, so signs side by side never share
            // a point.
            const bool isOver = mouse.x >= rect.x && mouse.y >= rect.y && mouse.x < rect.x + rect.width &&
                                mouse.y < rect.y + rect.height;
            if (event->GetTypeForControl(id) == EventType::MouseDown && isOver)
            {
                Debug::Log(child->GetName());
                // Once used, the event is no longer a press for the signs that follow, so one
                // click logs one name.
                event->Use();
            }
            if (event->GetRawType() == EventType::Repaint)
            {
                // A sign named "12" gets a red of 120 of 255, so a test can tell from a pixel
                // which sign it sees.
                GUI::SetColor({float(atoi(child->GetName().c_str())) * 10 / 255, 1, 0, 1});
                m_Style->Draw(rect, New<GUIContent>(), id);
            }
        }
    }

    GUIStyle* m_Style = New<GUIStyle>();
};

/// A green box, whose style would be red for a control that is pressed or has the keyboard.
struct Notice : MonoBehaviour
{
    void Start()
    {
        // Gives the box style a one-pixel background for one look. It needs m_Skin, so the skin is
        // created before the first use.
        const auto setColor = [&](GUILook look, const Color& color)
        {
            auto* texture = New<Texture2D>(1, 1);
            texture->SetPixel(0, 0, color);
            texture->Apply();
            m_Skin->box->SetBackground(look, texture);
        };
        m_Skin = ScriptableObject::CreateInstance<GUISkin>();
        setColor(GUILook::Normal, {0, 1, 0, 1});
        setColor(GUILook::Active, {1, 0, 0, 1});
        setColor(GUILook::Focused, {1, 0, 0, 1});
    }

    void OnGUI()
    {
        GUI::SetSkin(m_Skin);
        GUI::Box({20, 20, 60, 40}, "");
    }

private:
    GUISkin* m_Skin = nullptr;
};

/// The first button has the keyboard go to what comes after it.
struct Letter : MonoBehaviour
{
    void OnGUI()
    {
        // The answer is kept until the end, since the fields that can take the focus are only
        // named below.
        const bool answers = GUI::Button({10, 10, 80, 20}, "Answer");
        for (const char* name : {"subject", "text"})
        {
            GUI::SetNextControlName(name);
            GUI::Button({10, 40, 80, 20}, name);
        }
        if (!answers)
            return;
        // Must follow the loop, where the control with this name is made.
        GUI::FocusControl("subject");
        Debug::Log(GUI::GetNameOfFocusedControl());
    }
};

/// A thousand buttons, to measure how long they take.
struct ButtonWall : MonoBehaviour
{
    void OnGUI()
    {
        // 25 buttons in a row, 12 apart, and 40 rows, 5 apart. The last, 999, is at 288, 195. At
        // 80 x 20 they overlap heavily.
        for (int32_t i = 0; i < 1000; ++i)
            GUI::Button({float(i % 25) * 12, float(i / 25) * 5, 80, 20}, "Play");
    }
};

template <class T>
void Show()
{
    // GUI calls are refused outside OnGUI, which each test checks on the way.
    ExpectThrows<System::ArgumentException>([] { GUI::Label({}, "not here"); });
    New<GameObject>("GUI")->AddComponent<T>();
}

const auto s_Menu = Class<Menu, MonoBehaviour>("Game.Menu");
// Registers the inherited OnGUI for this class so it can carry the attribute. Displays count from
// 0, so 1 is the second.
const auto s_SideMenu =
    Class<SideMenu, MonoBehaviour>("Game.SideMenu").Method("OnGUI", &SideMenu::OnGUI).With<GUITargetAttribute>(1);
const auto s_Loudness = Class<Loudness, MonoBehaviour>("Game.Loudness");
const auto s_Trapdoor = Class<Trapdoor, MonoBehaviour>("Game.Trapdoor");
const auto s_Fugitive = Class<Fugitive, MonoBehaviour>("Game.Fugitive");
const auto s_Desk = Class<Desk, MonoBehaviour>("Game.Desk");
const auto s_SignBoard = Class<SignBoard, MonoBehaviour>("Game.SignBoard");
const auto s_Notice = Class<Notice, MonoBehaviour>("Game.Notice");
const auto s_Letter = Class<Letter, MonoBehaviour>("Game.Letter");
const auto s_ButtonWall = Class<ButtonWall, MonoBehaviour>("Game.ButtonWall");
const auto s_GUITests = Class<void>("Game.GUITests")
                            .StaticMethod("ShowButtonWall", &Show<ButtonWall>)
                            .StaticMethod("ShowDesk", &Show<Desk>)
                            .StaticMethod("ShowSignBoard", &Show<SignBoard>)
                            .StaticMethod("ShowLetter", &Show<Letter>)
                            .StaticMethod("ShowMenu", &Show<Menu>)
                            .StaticMethod("ShowNotice", &Show<Notice>)
                            .StaticMethod("ShowSideMenu", &Show<SideMenu>)
                            .StaticMethod("ShowLoudness", &Show<Loudness>)
                            .StaticMethod("ShowTrapdoor", &Show<Trapdoor>)
                            .StaticMethod("ShowFugitive", &Show<Fugitive>);

} // namespace
