#include "Host/Application.h"

#include "Host/EndRequests.h"

Host::Application::Application(ApplicationDelegate& delegate) : m_Delegate(delegate)
{
    s_Application = this;
    Desktop::Get().onEvent = [this](const Event& event) { SendEvent(event); };
    hideItem = {u'h', "Hide", true, [this] { Hide(); }};
    quitItem = {u'q', "Quit", true, [this] { Terminate(); }};
    fullScreenItem = {u'f', "Full Screen", false, {}};
}

Host::Application::~Application()
{
    Desktop::Get().onEvent = {};
    s_Application = nullptr;
}

void Host::Application::Run()
{
    // The first timer, so that each frame knows all events that came before it began.
    constexpr double kSecondsBetweenEvents = 0.004;
    const auto hearUser = [this]
    {
        if (TakeEndRequest())
            Terminate();
        Desktop::Get().DispatchEvents();
    };
    const auto events = RunLoop::GetMain().AddTimer(kSecondsBetweenEvents, hearUser);
    HearEndRequests();
    m_Delegate.WillFinishLaunching();
    m_Delegate.DidFinishLaunching();
    RunLoop::GetMain().Run();
}

void Host::Application::Terminate()
{
    if (m_Delegate.ShouldTerminate())
        RunLoop::GetMain().Stop();
}

void Host::Application::Hide()
{
    if (m_MainWindow)
        m_MainWindow->Miniaturize();
}

void Host::Application::SendEvent(const Event& event)
{
    if (!ChooseMenuItem(event) && event.window)
        event.window->SendEvent(event);
}

bool Host::Application::ChooseMenuItem(const Event& event)
{
    if (event.type != kKeyDown || !(event.modifierFlags & kCommandFlag) || event.characters.size() != 1)
        return false;
    for (const MenuItem* item : {&hideItem, &quitItem, &fullScreenItem})
    {
        if (item->key != event.characters[0] || !item->isEnabled)
            continue;
        item->action();
        return true;
    }
    return false;
}

void Host::Application::WindowChanged(Window& window, WindowChange change)
{
    if (change == WindowChange::Miniaturized || change == WindowChange::Deminiaturized)
        m_Delegate.VisibilityChanged(change == WindowChange::Deminiaturized);
    const bool isStillActive = change == WindowChange::FocusLost && Desktop::Get().HasKeyboard();
    if (isStillActive || (change != WindowChange::FocusWon && change != WindowChange::FocusLost))
        return;
    if (window.IsKey())
        m_MainWindow = &window;
    m_IsActive = window.IsKey();
    m_Delegate.ActiveChanged();
    if (m_IsActive && onBecameActive)
        onBecameActive();
}

void Host::Application::WindowIsGone(Window& window)
{
    if (m_MainWindow == &window)
        m_MainWindow = nullptr;
}
