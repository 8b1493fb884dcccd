#include "Runtime/Input/SoftwareCursor.h"

#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Screens/Cursor.h"
#include "Runtime/Screens/ScreenManager.h"

/// A locked one is hidden, whatever scripts have set.
static bool IsCursorSeen(const ScreenManager& screen)
{
    return screen.GetShowCursor() && screen.GetCursorLockState() != kCursorLocked;
}

void DrawSoftwareCursor(int32_t display)
{
    constexpr ColorRGBA32 kAsItIs(128, 128, 128, 128);
    const Texture2D* texture = GetSoftwareCursorTexture();
    if (!texture || !IsCursorSeen(GetScreenManager()))
        return;
    BeginOverlay();
    GfxDevice& device = *GetGfxDevice();
    const SavedDeviceMatrices saved(device);
    SetupDisplayPixelViewport(device, display);
    const Vector2f mouse = GetInputManager().GetMousePosition();
    const Vector2f hotspot = GetCurrentCursorHotspot();
    DrawGUITexture({.rect = Rectf(float(int(mouse.x - hotspot.x)), float(int(mouse.y + 1 + hotspot.y)),
                                  float(texture->GetDataWidth()), -float(texture->GetDataHeight())),
                    .texture = texture,
                    .color = kAsItIs});
}
