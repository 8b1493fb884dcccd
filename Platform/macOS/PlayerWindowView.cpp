#include "Platform/macOS/PlayerWindowView.h"

#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/PlayerAppDelegate.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Input/GUIEventManager.h"

#include <utility>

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

/// A key that types something gives an event with the key, and then one with each character. What an input method has
/// made comes without a key, and may be long.
static void QueueKeyEvent(InputEvent event, const std::u16string& characters)
{
    GUIEventManager& queue = GetGUIEventManager();
    const uint16_t first = std::exchange(event.character, 0);
    const bool isTyping = first != 0 && (event.keyCode == 0 || !(event.modifiers & InputEvent::kCommand));
    if (event.keyCode != 0 || !isTyping)
        queue.QueueEvent(event);
    if (!isTyping)
        return;
    event.keyCode = 0;
    event.character = first;
    queue.QueueEvent(event);
    for (size_t i = 1; i < characters.size(); ++i)
    {
        event.character = characters[i];
        queue.QueueEvent(event);
    }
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
        QueueKeyEvent(CreateInputEventFromEvent(event, this, false), event.characters);
}
