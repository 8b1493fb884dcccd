#pragma once

#include "Platform/macOS/SecondaryDisplayWindow.h"
#include "Runtime/Screens/HDROutputSettings.h"

#include <memory>
#include <vector>

class GfxDeviceMetal;
struct RenderSurfaceBase;

/// A display besides the main one that Metal draws for.
struct SecondaryDisplayRecord
{
    SecondaryDisplayWindow window;
    HDROutputSettings hdrSettings; ///< its own
    bool isDrawn = false;          ///< since it was presented last
};

/// The displays that the game draws for, as scripts number them. The first is the main one, whose window is the screen
/// manager's.
class SecondaryDisplayList
{
public:
    /// Opens a window on the display. Returns false when the display has one already, or is gone. Main thread only,
    /// while there is a device.
    bool ActivateDisplay(uint32_t index);
    /// Makes the device draw for that display from now on. Returns false when nobody has activated it.
    bool SetActiveDisplay(GfxDeviceMetal& device, uint32_t index);
    /// Shows the displays that have a new picture. The device draws for the main one again afterwards.
    void PresentSecondaryDisplays(GfxDeviceMetal& device);
    /// Gives the surfaces that stand for the display's window. Both stay as they are when there is no such display.
    void GetBackbufferSurfaces(int32_t index, RenderSurfaceBase*& color, RenderSurfaceBase*& depth) const;

private:
    SecondaryDisplayRecord* FindDisplay(uint32_t index) const; // null for the main one
    MetalSurfaceHelper* FindSurface(uint32_t index) const;
    void Activate(GfxDeviceMetal& device, MetalSurfaceHelper& helper);
    void ReturnToMain(GfxDeviceMetal& device);

    std::vector<std::unique_ptr<SecondaryDisplayRecord>> m_Displays; // all that were activated
    MetalSurfaceHelper* m_Main = nullptr;                            // known as soon as there are others
};
