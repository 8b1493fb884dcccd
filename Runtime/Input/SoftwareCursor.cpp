#include "Runtime/Input/SoftwareCursor.h"

#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Screens/Cursor.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

/// A locked cursor is hidden, whatever scripts have set.
static bool IsCursorSeen(const ScreenManager& screen)
{
    return screen.GetShowCursor() && screen.GetCursorLockState() != kCursorLocked;
}

/// The position is in pixels of the display that the mouse is on.
static Vector2f GetMousePosition(int32_t& display)
{
    const Vector2f inMainImage = GetInputManager().GetMousePosition();
    int32_t x, y;
    display = RelativeMouseAt(int32_t(inMainImage.x), int32_t(inMainImage.y), x, y);
    return display == GetMainDisplayIndex() ? inMainImage : Vector2f(float(x), float(y));
}

void DrawSoftwareCursor(int32_t display)
{
    constexpr ColorRGBA32 kAsItIs(128, 128, 128, 128);
    const Texture2D* texture = GetSoftwareCursorTexture();
    if (!texture || !IsCursorSeen(GetScreenManager()))
        return;
    int32_t displayOfMouse;
    const Vector2f mouse = GetMousePosition(displayOfMouse);
    if (display != displayOfMouse)
        return;
    BeginOverlay();
    GfxDevice& device = *GetGfxDevice();
    const SavedDeviceMatrices saved(device);
    SetupDisplayPixelViewport(device, display);
    const Vector2f hotspot = GetCurrentCursorHotspot();
    DrawGUITexture({.rect = Rectf(float(int(mouse.x - hotspot.x)), float(int(mouse.y + 1 + hotspot.y)),
                                  float(texture->GetDataWidth()), -float(texture->GetDataHeight())),
                    .texture = texture,
                    .color = kAsItIs});
}
