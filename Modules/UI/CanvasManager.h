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
    /// The canvas's place in the order of drawing. For a canvas that isn't in the list, it is the length of the list.
    uint32_t GetCanvasIndex(const Canvas& canvas);
    /// Has the canvases sorted before anybody asks for them again, since thousands of health bars may change their
    /// places in a row.
    void SortCanvases() { m_MustSort = true; }
    /// Calls the function with each canvas that is still there: scripts may change the list meanwhile.
    template <class Function>
    void ForEachCanvas(Function function)
    {
        const dynamic_array<Canvas*> canvases(GetSortedCanvases(), kMemTempAlloc);
        const uint32_t removals = m_Removals;
        for (Canvas* canvas : canvases)
            if (m_Removals == removals || Contains(canvas))
                function(*canvas);
    }

    // --- Displays ---

    bool HasContentForDisplay(int32_t display) override;
    /// The size of a display in pixels. It is that of the texture that the display's overlays were drawn into last, or
    /// of the display itself.
    Vector2f GetDisplaySize(int32_t display) const;

    /// Sets whether scripts draw overlays of their own between the engine's.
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
    const dynamic_array<Canvas*>& GetSortedCanvases();
    /// Sorts the canvases again whose render mode has changed without a word, as when the camera of a canvas is gone.
    /// All others stay in their order.
    void PutCanvasesInPlace();
    void EmitGeometry(bool isOnScreen, int32_t display);
    void RememberTargetSize(GfxDevice& device, int32_t display);
    void SetupOverlayRendering(GfxDevice& device, int32_t display);
    void WarnOverlayInVR(const Canvas& canvas);

    dynamic_array<Canvas*> m_Canvases{kMemRenderer}; // in the order in which they are drawn, unless m_MustSort
    Vector2f m_DisplaySizes[8] = {};                 // of textures that overlays were drawn into; 0: the display's
    uint32_t m_Arrivals = 0, m_Removals = 0;
    bool m_MustSort = false;
    bool m_IsExternalCanvasEnabled = false;
    bool m_HasWarnedOfVR = false;
};

/// The manager. Null before the class Canvas is initialised, and after its end.
CanvasManager* GetCanvasManager();
