#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Modules/UIRenderingInterface.h"

class Camera;
class Canvas;
class GfxDevice;

/// Knows the canvases that have a place of their own in the order of drawing. It exists as long as the class Canvas.
/// Main thread only.
class CanvasManager final : public UIRenderingInterface
{
public:
    CanvasManager() = default;
    CanvasManager(const CanvasManager&) = delete;

    // --- The sorting roots ---

    void AddCanvas(Canvas& canvas);
    void RemoveCanvas(Canvas& canvas);
    /// How many there are, for one that isn't among them.
    uint32_t GetCanvasIndex(const Canvas& canvas) const;
    void SortCanvases();
    /// Calls the function with each one that is still there: scripts may change the list meanwhile.
    template <class Function>
    void ForEachCanvas(Function function) const
    {
        const dynamic_array<Canvas*> canvases(m_Canvases, kMemTempAlloc);
        for (Canvas* canvas : canvases)
            if (Contains(canvas))
                function(*canvas);
    }

    // --- Displays ---

    bool HasContentForDisplay(int32_t display) override;
    /// In pixels: of the texture that the display's overlays were drawn into last, or of the display itself.
    Vector2f GetDisplaySize(int32_t display) const;

    /// Scripts draw overlays of their own between ours.
    void SetExternalCanvasEnabled(bool isEnabled) { m_IsExternalCanvasEnabled = isEnabled; }

    // --- In a frame: see UIRenderingInterface ---

    void UpdateCanvasesForRendering(bool isStandalone) override;
    void EmitCanvasGeometry() override;
    void EmitGeometryForDisplay(int32_t display) override;
    void EmitGeometryForCamera(Camera& camera) override;
    void RenderOverlays(int32_t display) override;
    void ResetOverlayVRWarning() { m_HasWarnedOfVR = false; }

    static void Initialize();
    static void Cleanup();

private:
    static void JoinFrame();
    static void LeaveFrame();
    bool Contains(const Canvas* canvas) const;
    void EmitGeometry(bool isOnScreen, int32_t display);
    void RememberTargetSize(GfxDevice& device, int32_t display);
    void SetupOverlayRendering(GfxDevice& device, int32_t display);
    void WarnOverlayInVR(const Canvas& canvas);

    dynamic_array<Canvas*> m_Canvases{kMemRenderer}; // in the order in which they are drawn
    Vector2f m_DisplaySizes[8] = {};                 // of textures that overlays were drawn into; 0: the display's
    bool m_IsExternalCanvasEnabled = false;
    bool m_HasWarnedOfVR = false;
};

/// Null before the class Canvas is initialised, and after its end.
CanvasManager* GetCanvasManager();
