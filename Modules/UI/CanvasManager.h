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
    uint32_t GetCanvasIndex(const Canvas& canvas);
    /// Before anybody asks for them again: thousands of health bars may change their places in a row.
    void SortCanvases() { m_MustSort = true; }
    /// Calls the function with each one that is still there: scripts may change the list meanwhile.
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
    /// The size in pixels: that of the texture that the display's overlays were drawn into last, or of the display
    /// itself.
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
    const dynamic_array<Canvas*>& GetSortedCanvases();
    /// Render modes change without a word: the camera of a canvas may be gone. Others stay in the order that they have.
    void PutCanvasesInPlace();
    void EmitGeometry(bool isOnScreen, int32_t display);
    void RememberTargetSize(GfxDevice& device, int32_t display);
    void SetupOverlayRendering(GfxDevice& device, int32_t display);
    void WarnOverlayInVR(const Canvas& canvas);

    dynamic_array<Canvas*> m_Canvases{kMemRenderer}; // in the order in which they are drawn, unless m_MustSort
    Vector2f m_DisplaySizes[8] = {};                 // of textures that overlays were drawn into; 0: the display's
    uint32_t m_Removals = 0;
    bool m_MustSort = false;
    bool m_IsExternalCanvasEnabled = false;
    bool m_HasWarnedOfVR = false;
};

/// Null before the class Canvas is initialised, and after its end.
CanvasManager* GetCanvasManager();
