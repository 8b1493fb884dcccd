#include "Modules/IMGUI/GUIWindowState.h"

#include "Modules/IMGUI/GUIManager.h"
#include "Modules/IMGUI/IMGUIScriptingClasses.h"
#include "Modules/IMGUI/Styles/GUIStyleDrawing.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>
#include <limits>

struct GUIWindowState::Window
{
    Window(int32_t windowID, int32_t scriptID) : id(windowID), instanceID(scriptID) {}
    Window(const Window&) = delete;
    ~Window()
    {
        function.Release();
        ReleaseHandles();
    }

    void ReleaseHandles()
    {
        skin.ReleaseAndClear();
        style.ReleaseAndClear();
        if (releasesFunction)
            function.ReleaseAndClear();
    }

    const int32_t id;
    const int32_t instanceID;
    std::shared_ptr<IDList> idList = std::make_shared<IDList>();
    Rectf rect = {0.0F, 0.0F, 0.0F, 0.0F};
    int32_t depth = -1; // once sorted, the place in the list
    GUIContent title;
    bool releasesFunction = false;
    bool hasMoved = false; // and scripts haven't been told yet
    bool forceRect = false;
    bool isUsed = false; // since the last layout pass
    ScriptingGCHandle function, skin, style;

    // How the GUI was when the script asked for the window.
    ColorRGBAf color, backgroundColor, contentColor;
    Matrix4x4f matrix;
    bool enabled;
};

namespace
{
/// Saves the settings of the GUI that a window changes, and restores them.
class SavedGUISettings
{
public:
    explicit SavedGUISettings(GUIState& state)
        : m_State(state)
        , m_Matrix(state.clip.GetMatrix())
        , m_Color(state.color)
        , m_BackgroundColor(state.backgroundColor)
        , m_ContentColor(state.contentColor)
        , m_Enabled(state.enabled)
    {
    }
    SavedGUISettings(const SavedGUISettings&) = delete;
    ~SavedGUISettings()
    {
        m_State.clip.SetMatrix(*m_State.event, m_Matrix);
        m_State.color = m_Color;
        m_State.backgroundColor = m_BackgroundColor;
        m_State.contentColor = m_ContentColor;
        m_State.enabled = m_Enabled;
    }

private:
    GUIState& m_State;
    const Matrix4x4f m_Matrix;
    const ColorRGBAf m_Color, m_BackgroundColor, m_ContentColor;
    const bool m_Enabled;
};

/// The one that is being dragged.
struct
{
    Vector2f grip = {0.0F, 0.0F}; // from the window's corner to the mouse
    Vector2f size = {0.0F, 0.0F};
} s_Drag;
} // namespace

GUIWindowState::~GUIWindowState() = default;

static bool Contains(const Rectf& rect, const Vector2f& point)
{
    return rect.Contains(point.x, point.y);
}

// --- What scripts ask for ---

GUIWindowState::WindowPtr GUIWindowState::FindWindow(int32_t id) const
{
    const auto found =
        std::find_if(m_Windows.begin(), m_Windows.end(), [id](const WindowPtr& window) { return window->id == id; });
    if (found != m_Windows.end())
        return *found;
    return m_ModalWindow && m_ModalWindow->id == id ? m_ModalWindow : nullptr;
}

/// Returns null when there can't be another modal one.
GUIWindowState::WindowPtr GUIWindowState::FindOrAddWindow(int32_t id, int32_t instanceID, bool isModal)
{
    WindowPtr window = FindWindow(id);
    if (!window)
    {
        if (isModal && m_ModalWindow)
        {
            LogError("You cannot show two modal windows at once");
            return nullptr;
        }
        window = std::make_shared<Window>(id, instanceID);
        if (isModal)
            m_ModalWindow = window;
        else
            m_Windows.push_back(window);
        m_IsOrderDirty = true;
    }
    else if (isModal && window != m_ModalWindow)
    {
        if (m_ModalWindow)
        {
            LogError("Attempting to show modal windows at once; the newer windows will not be modal");
        }
        else
        {
            m_ModalWindow = window;
            std::erase(m_Windows, window);
            m_IsOrderDirty = true;
        }
    }
    else if (!isModal && window == m_ModalWindow)
    {
        window->depth = -1; // it stays on top
        m_Windows.push_back(std::exchange(m_ModalWindow, nullptr));
        m_IsOrderDirty = true;
    }
    return window;
}

Rectf GUIWindowState::DoWindow(GUIState& state, GUIWindowRequest request)
{
    if (!state.windows)
        state.windows = std::make_unique<GUIWindowState>();
    GUIWindowState& self = *state.windows;
    if (self.m_CurrentWindow)
    {
        LogError("GUI Error: You called GUI.Window inside a another window's function. Ensure to call it in a OnGUI "
                 "code path.");
        return Rectf(0.0F, 0.0F, 0.0F, 0.0F);
    }

    const WindowPtr window = self.FindOrAddWindow(request.id, request.instanceID, request.isModal);
    if (!window)
        return request.rect;
    if (!std::exchange(window->hasMoved, false))
        window->rect = request.rect;
    window->title = std::move(request.title);
    if (window->function.Resolve() != request.function)
        window->function.ReleaseAndClear();
    window->ReleaseHandles();
    window->style.AcquireStrong(request.style);
    window->skin.AcquireStrong(request.skin);
    if (!window->function.HasHandle())
        window->function.AcquireStrong(request.function);
    window->isUsed = true;
    window->releasesFunction = window->releasesFunction || state.event->type == InputEvent::kUsed;
    window->forceRect = request.forceRect;
    window->color = state.color;
    window->backgroundColor = state.backgroundColor;
    window->contentColor = state.contentColor;
    window->matrix = state.clip.GetMatrix();
    window->enabled = state.enabled;
    return window->rect;
}

void GUIWindowState::DragWindow(GUIState& state, const Rectf& rect)
{
    if (!m_CurrentWindow)
    {
        LogError("Dragwindow can only be called within a window callback");
        return;
    }
    Window& window = *m_CurrentWindow;
    InputEvent& event = *state.event;
    const int32_t id = state.GetControlID(0, kGUIFocusPassive);
    const bool isHot = GUIGlobalState::Get().hotControl == id;
    const auto transform = [](const Matrix4x4f& matrix, const Vector2f& point)
    {
        const Vector3f result = matrix.MultiplyPoint3(Vector3f(point.x, point.y, 0.0F));
        return Vector2f(result.x, result.y);
    };
    switch (state.GetTypeForControl(event, id))
    {
    case InputEvent::kMouseDown:
        if (!Contains(rect, event.mousePosition))
            return;
        SetGUIHotControl(id);
        s_Drag.grip = state.clip.GetAbsoluteMousePosition() - transform(window.matrix, window.rect.GetPosition());
        s_Drag.size = window.rect.GetSize();
        break;
    case InputEvent::kMouseDrag:
    {
        if (!isHot)
            return;
        Matrix4x4f inverse;
        Matrix4x4f::Invert(window.matrix, inverse);
        const Vector2f position = transform(inverse, state.clip.GetAbsoluteMousePosition() - s_Drag.grip);
        window.rect = Rectf(position.x, position.y, s_Drag.size.x, s_Drag.size.y);
        window.hasMoved = true;
        break;
    }
    case InputEvent::kMouseUp:
        if (!isHot)
            return;
        SetGUIHotControl(0);
        break;
    default:
        return;
    }
    event.type = InputEvent::kUsed;
}

void GUIWindowState::BringToFront(int32_t id)
{
    const WindowPtr window = FindWindow(id);
    if (!window || window == m_ModalWindow)
        return;
    int32_t front = 0;
    for (const WindowPtr& other : m_Windows)
        front = std::min(front, other->depth);
    window->depth = front - 1;
    m_IsOrderDirty = true;
}

void GUIWindowState::BringToBack(int32_t id)
{
    const WindowPtr window = FindWindow(id);
    if (!window || window == m_ModalWindow)
        return;
    int32_t back = 0;
    for (const WindowPtr& other : m_Windows)
        back = std::max(back, other->depth);
    window->depth = back + 1;
    m_IsOrderDirty = true;
}

void GUIWindowState::FocusWindow(int32_t id)
{
    if (!m_ModalWindow || m_ModalWindow->id == id)
        m_FocusedWindowID = id;
}

void GUIWindowState::MoveWindow(int32_t id, const Rectf& rect)
{
    const WindowPtr window = FindWindow(id);
    if (!window || window->rect == rect)
        return;
    window->rect = rect;
    window->hasMoved = true;
}

Rectf GUIWindowState::GetWindowRect(int32_t id) const
{
    const WindowPtr window = FindWindow(id);
    return window ? window->rect : Rectf(0.0F, 0.0F, 0.0F, 0.0F);
}

Rectf GUIWindowState::GetWindowsBounds() const
{
    constexpr float kMost = std::numeric_limits<float>::max();
    Rectf bounds(kMost, kMost, -kMost, -kMost); // its far corner lies at (0, 0)
    const auto add = [&](const Rectf& rect)
    {
        const float right = std::max(bounds.GetRight(), rect.GetRight());
        const float bottom = std::max(bounds.GetBottom(), rect.GetBottom());
        bounds.x = std::min(bounds.x, rect.x);
        bounds.y = std::min(bounds.y, rect.y);
        bounds.width = right - bounds.x;
        bounds.height = bottom - bounds.y;
    };
    for (const WindowPtr& window : m_Windows)
        add(window->rect);
    if (m_ModalWindow)
        add(m_ModalWindow->rect);
    return bounds;
}

int32_t GUIWindowState::GetCurrentWindowID() const
{
    return m_CurrentWindow ? m_CurrentWindow->id : kNoWindow;
}

IDList* GUIWindowState::GetFocusedList() const
{
    const WindowPtr window = FindWindow(m_FocusedWindowID);
    return window ? window->idList.get() : nullptr;
}

// --- Events ---

void GUIWindowState::Sort()
{
    std::stable_sort(m_Windows.begin(), m_Windows.end(),
                     [](const WindowPtr& a, const WindowPtr& b) { return a->depth < b->depth; });
    for (size_t i = 0; i < m_Windows.size(); ++i)
        m_Windows[i]->depth = int32_t(i);
    m_IsOrderDirty = false;
}

/// Leaves the GUI's matrix changed.
GUIWindowState::WindowPtr GUIWindowState::FindWindowUnderMouse(GUIState& state) const
{
    InputEvent event = *state.event;
    if (m_ModalWindow && Contains(m_ModalWindow->rect, event.mousePosition))
        return m_ModalWindow;
    event.type = InputEvent::kIgnore; // the device need not follow
    for (const WindowPtr& window : m_Windows)
    {
        state.clip.SetMatrix(event, window->matrix);
        if (Contains(window->rect, event.mousePosition))
            return window;
    }
    return nullptr;
}

GUIWindowState::WindowPtr GUIWindowState::FindWindowForEvent(GUIState& state, bool ignoreModal)
{
    const WindowPtr modal = ignoreModal ? nullptr : m_ModalWindow;
    switch (state.event->type)
    {
    case InputEvent::kMouseDown:
    {
        m_FocusedWindowID = kNoWindow;
        const WindowPtr window = modal ? modal : FindWindowUnderMouse(state);
        if (window)
        {
            window->depth = -1;
            m_FocusedWindowID = window->id;
            Sort();
        }
        return window;
    }
    case InputEvent::kMouseUp:
    case InputEvent::kMouseMove:
    case InputEvent::kMouseDrag:
        if (modal)
            return modal;
        return GUIGlobalState::Get().hotControl != 0 ? FindWindow(m_FocusedWindowID) : FindWindowUnderMouse(state);
    case InputEvent::kScrollWheel:
    case InputEvent::kDragUpdated:
    case InputEvent::kDragPerform:
    case InputEvent::kDragExited:
        return modal ? modal : FindWindowUnderMouse(state);
    case InputEvent::kRepaint:
        GUIGlobalState::Get().allowsHover = !modal && !FindWindowUnderMouse(state);
        return nullptr;
    case InputEvent::kLayout:
        for (const WindowPtr& window : m_Windows)
            window->isUsed = window->releasesFunction = false;
        if (modal)
            modal->isUsed = modal->releasesFunction = false;
        return nullptr;
    default:
        return modal ? modal : FindWindow(m_FocusedWindowID);
    }
}

void GUIWindowState::BeginWindows(GUIState& state, bool resetClip, bool ignoreModal)
{
    if (resetClip)
        state.clip.BeginOnGUI(*state.event);
    {
        const SavedGUISettings saved(state);
        if (m_IsOrderDirty)
            Sort();
        const WindowPtr window = FindWindowForEvent(state, ignoreModal);
        if (window && window->function.HasTarget())
            DoWindowGUI(window, state);

        if (!ignoreModal && m_ModalWindow)
        {
            // Nothing behind the modal window hears of the mouse.
            uint64_t& type = state.event->type;
            const bool isMouse =
                type == InputEvent::kMouseUp || type == InputEvent::kMouseMove || type == InputEvent::kMouseDrag;
            if (type == InputEvent::kMouseDown || type == InputEvent::kScrollWheel ||
                (isMouse && GUIGlobalState::Get().hotControl == 0))
                type = InputEvent::kIgnore;
        }
    }
    if (resetClip)
        state.clip.EndOnGUI(*state.event);
}

void GUIWindowState::RemoveUnusedWindows(bool ignoreModal)
{
    const size_t count = m_Windows.size();
    std::erase_if(m_Windows, [](const WindowPtr& window) { return !window->isUsed; });
    m_IsOrderDirty = m_IsOrderDirty || m_Windows.size() != count;
    if (!ignoreModal && m_ModalWindow && !m_ModalWindow->isUsed)
        m_ModalWindow.reset();
    if (!FindWindow(m_FocusedWindowID)) // a modal window keeps the focus, too, so that one can type into it
        m_FocusedWindowID = kNoWindow;
    if (m_IsOrderDirty)
        Sort();
}

void GUIWindowState::EndWindows(GUIState& state, bool ignoreModal)
{
    const uint64_t type = state.event->type;
    const bool hasModal = !ignoreModal && m_ModalWindow;
    {
        const SavedGUISettings saved(state);
        if (type == InputEvent::kRepaint)
        {
            const WindowPtr underMouse = hasModal ? m_ModalWindow : FindWindowUnderMouse(state);
            const std::vector<WindowPtr> windows = m_Windows;
            for (auto window = windows.rbegin(); window != windows.rend(); ++window)
            {
                GUIGlobalState::Get().allowsHover = *window == underMouse && !m_ModalWindow;
                DoWindowGUI(*window, state);
            }
            GUIGlobalState::Get().allowsHover = !hasModal;
        }
        else if (type == InputEvent::kLayout)
        {
            RemoveUnusedWindows(ignoreModal);
            std::vector<WindowPtr> windows = m_Windows;
            if (!ignoreModal && m_ModalWindow)
                windows.insert(windows.begin(), m_ModalWindow);
            for (const WindowPtr& window : windows)
                DoWindowGUI(window, state);
        }
    }
    if (type != InputEvent::kLayout && !hasModal)
        ReleaseHandles();
}

void GUIWindowState::RepaintModalWindow(GUIState& state)
{
    const uint64_t type = state.event->type;
    if (type == InputEvent::kRepaint)
    {
        GUIGlobalState::Get().allowsHover = true;
        if (m_ModalWindow)
            DoWindowGUI(m_ModalWindow, state);
    }
    if (type != InputEvent::kLayout)
        ReleaseHandles();
}

void GUIWindowState::ReleaseHandles()
{
    for (const WindowPtr& window : m_Windows)
        window->ReleaseHandles();
    if (m_ModalWindow)
        m_ModalWindow->ReleaseHandles();
}

void GUIWindowState::ReleaseFunctions()
{
    for (const WindowPtr& window : m_Windows)
        window->function.ReleaseAndClear();
    if (m_ModalWindow)
        m_ModalWindow->function.ReleaseAndClear();
}

void GUIWindowState::DrawFrame(const Window& window, GUIState& state, bool isFocused) const
{
    const bool isHover = Contains(window.rect, state.event->mousePosition);
    state.mouseUsed = state.mouseUsed || isHover;
    const ScriptingObjectPtr style = window.style.Resolve();
    if (const GUIStyle* native = style ? GetScriptingObjectData<const GUIStyle*>(style) : nullptr)
        GUIStyleDrawing(*native, state).Draw(window.rect, window.title, {.isHover = isHover, .isOn = isFocused});
}

void GUIWindowState::DoWindowGUI(const WindowPtr& window, GUIState& state)
{
    state.color = window->color;
    state.backgroundColor = window->backgroundColor;
    state.contentColor = window->contentColor;
    state.enabled = window->enabled;
    state.clip.SetMatrix(*state.event, window->matrix);
    const WindowPtr outerWindow = std::exchange(m_CurrentWindow, window);
    const bool isFocused = m_FocusedWindowID == window->id;
    const bool hadKeyboardFocus = std::exchange(state.hasKeyboardFocus, state.hasKeyboardFocus && isFocused);

    if (state.event->type == InputEvent::kRepaint)
        DrawFrame(*window, state, isFocused);

    const int32_t clipCount = state.clip.GetCount();
    state.clip.Push(*state.event, window->rect, Vector2f::kZero, Vector2f::kZero, false);
    const std::shared_ptr<IDList> outerList = state.idList;
    state.BeginOnGUI(window->idList);
    if (state.event->type != InputEvent::kUsed && window->function.HasTarget())
        CallWindowFunction(*window, state);
    state.EndOnGUI();
    state.idList = outerList;
    // What an exception has left is no concern of the windows behind.
    while (state.clip.GetCount() > clipCount + 1)
        state.clip.Pop(*state.event);
    state.clip.Pop(*state.event);
    m_CurrentWindow = outerWindow;
    state.hasKeyboardFocus = hadKeyboardFocus;
}

void GUIWindowState::CallWindowFunction(const Window& window, GUIState& state)
{
    const IMGUIScriptingClasses& classes = GetIMGUIScriptingClasses();
    ScriptingInvocation invocation(classes.GUI_CallWindowDelegate);
    invocation.logExceptions = false;
    invocation.AddObject(window.function.Resolve());
    invocation.AddInt(window.id);
    invocation.AddInt(window.instanceID);
    invocation.AddObject(window.skin.Resolve());
    invocation.AddInt(window.forceRect);
    invocation.AddFloat(window.rect.width);
    invocation.AddFloat(window.rect.height);
    invocation.AddObject(window.style.Resolve());
    ScriptingExceptionPtr exception = nullptr;
    invocation.Invoke(&exception);
    state.hasKeyboardFocus = m_FocusedWindowID == window.id;
    if (exception && !IsGUIExit(exception))
        LogScriptingException(exception, 0);
}
