#include "Platform/macOS/PlayerWindowView.h"

#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/PlayerAppDelegate.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Input/GUIEventManager.h"

void PlayerWindowView::Draw()
{
    PlayerAppDelegate* delegate = PlayerAppDelegate::Get();
    if (!delegate)
        return;
    delegate->UpdatePlayer();
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->Flush();
}

void PlayerWindowView::SizeChanged()
{
    if (ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get())
        screenManager->SetTargetModeFromWindow(ScreenManagerOSXStandalone::kOnlySizeChanged);
}

void PlayerWindowView::LiveResizeChanged(bool isResizing)
{
    GetScreenManager().SetCursorLockSuspended(isResizing, kWindowIsBeingDragged);
}

/// A key that types something gives two events: one with the key, one with the character.
static void QueueKeyEvent(InputEvent event)
{
    GUIEventManager& queue = GetGUIEventManager();
    const uint16_t character = event.character;
    const bool isTyping = event.type == InputEvent::kKeyDown && !(event.modifiers & InputEvent::kCommand);
    if (character == 0 || event.keyCode == 0)
        return queue.QueueEvent(event);
    event.character = 0;
    queue.QueueEvent(event);
    if (!isTyping)
        return;
    event.character = character;
    event.keyCode = 0;
    queue.QueueEvent(event);
}

void PlayerWindowView::HandleEvent(const Host::Event& event)
{
    if (event.type == Host::kMouseEntered || event.type == Host::kMouseExited)
    {
        GetScreenManager().SetCursorInsideWindow(event.type == Host::kMouseEntered);
        return;
    }
    if (PlayerAppDelegate* delegate = PlayerAppDelegate::Get())
        delegate->DidSendEvent(event);
    if (event.type == Host::kKeyDown || event.type == Host::kKeyUp)
        QueueKeyEvent(CreateInputEventFromEvent(event, this, false));
}
