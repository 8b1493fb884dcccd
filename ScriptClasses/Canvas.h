#pragma once

#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Textures.h"

#include <functional>
#include <vector>

namespace QuarnEngine
{

enum class RenderMode : int32_t
{
    kScreenSpaceOverlay,
    kScreenSpaceCamera,
    kWorldSpace,
};

/// Draws the canvas renderers below its game object. Texts and buttons that need no mesh of their own are less work in
/// OnGUI: see ImmediateGUI.h.
///
///     auto* canvas = New<GameObject>("Menu")->AddComponent<Canvas>();
///     canvas->SetRenderMode(RenderMode::kScreenSpaceOverlay);
struct Canvas : Behaviour
{
    Canvas() {}

    RenderMode GetRenderMode() { return CallEngine<"QuarnEngine.Canvas::get_renderMode", RenderMode>(this); }
    void SetRenderMode(RenderMode mode) { CallEngine<"QuarnEngine.Canvas::set_renderMode">(this, mode); }
    void SetWorldCamera(Camera* camera) { CallEngine<"QuarnEngine.Canvas::set_worldCamera">(this, camera); }
    void SetPlaneDistance(float distance) { CallEngine<"QuarnEngine.Canvas::set_planeDistance">(this, distance); }
    /// Chooses the display that shows an overlay: see Displays.h.
    void SetTargetDisplay(int32_t display) { CallEngine<"QuarnEngine.Canvas::set_targetDisplay">(this, display); }
    bool IsRootCanvas() { return CallEngine<"QuarnEngine.Canvas::get_isRootCanvas", bool>(this); }
    Canvas* GetRootCanvas() { return CallEngine<"QuarnEngine.Canvas::get_rootCanvas", Canvas*>(this); }
    float GetScaleFactor() { return CallEngine<"QuarnEngine.Canvas::get_scaleFactor", float>(this); }
    void SetScaleFactor(float factor) { CallEngine<"QuarnEngine.Canvas::set_scaleFactor">(this, factor); }
    Rect GetPixelRect() { return CallEngine<"QuarnEngine.Canvas::get_pixelRect_Injected", Rect>(this); }
    Vector2 GetRenderingDisplaySize()
    {
        return CallEngine<"QuarnEngine.Canvas::get_renderingDisplaySize_Injected", Vector2>(this);
    }
    enum ShaderChannel : int32_t
    {
        kTexCoord1 = 1,
        kTexCoord2 = 2,
        kTexCoord3 = 4,
        kNormal = 8,
        kTangent = 16
    };
    /// Bits: what shaders get of the meshes besides colours and texture coordinates. Lit materials want normals, or
    /// else lamps and the sun don't reach them.
    void SetAdditionalShaderChannels(int32_t channels)
    {
        CallEngine<"QuarnEngine.Canvas::set_additionalShaderChannels">(this, channels);
    }
    int32_t GetSortingOrder() { return CallEngine<"QuarnEngine.Canvas::get_sortingOrder", int32_t>(this); }
    void SetSortingOrder(int32_t order) { CallEngine<"QuarnEngine.Canvas::set_sortingOrder">(this, order); }
    void SetOverrideSorting(bool overrides) { CallEngine<"QuarnEngine.Canvas::set_overrideSorting">(this, overrides); }
    float GetNormalizedSortingGridSize()
    {
        return CallEngine<"QuarnEngine.Canvas::get_normalizedSortingGridSize", float>(this);
    }
    void SetNormalizedSortingGridSize(float size)
    {
        CallEngine<"QuarnEngine.Canvas::set_normalizedSortingGridSize">(this, size);
    }

    /// Returns the material with the shader "UI/Default".
    static Material* GetDefaultCanvasMaterial()
    {
        return CallEngine<"QuarnEngine.Canvas::GetDefaultCanvasMaterial", Material*>();
    }
    static void ForceUpdateCanvases() { SendWillRenderCanvases(); }

    /// These functions are called in each frame, when canvases are about to be drawn.
    static inline std::vector<std::function<void()>> s_WillRenderCanvases;

    // These are for the engine.
    static void SendPreWillRenderCanvases() {}
    static void SendWillRenderCanvases()
    {
        const std::vector<std::function<void()>> callbacks = s_WillRenderCanvases; // they may change it
        for (const std::function<void()>& callback : callbacks)
            callback();
    }
    static void BeginRenderExtraOverlays(int32_t) {}
    static void RenderExtraOverlaysBefore(int32_t, int32_t) {}
    static void EndRenderExtraOverlays(int32_t) {}
};

/// Fades all canvas renderers below its game object.
struct CanvasGroup : Behaviour
{
    CanvasGroup() {}

    float GetAlpha() { return CallEngine<"QuarnEngine.CanvasGroup::get_alpha", float>(this); }
    void SetAlpha(float alpha) { CallEngine<"QuarnEngine.CanvasGroup::set_alpha">(this, alpha); }
    void SetIgnoreParentGroups(bool ignores)
    {
        CallEngine<"QuarnEngine.CanvasGroup::set_ignoreParentGroups">(this, ignores);
    }
};

/// A mesh on a canvas.
///
///     auto* renderer = image->AddComponent<CanvasRenderer>();
///     renderer->SetMaterial(Canvas::GetDefaultCanvasMaterial(), texture);
///     renderer->SetMesh(quad);
struct CanvasRenderer : Component
{
    CanvasRenderer() {}

    /// Sets the material and its texture. Null stands for a white one.
    void SetMaterial(Material* material, Texture* texture)
    {
        SetMaterialCount(1);
        SetMaterial(material, 0);
        SetTexture(texture);
    }
    void SetMaterialCount(int32_t count) { CallEngine<"QuarnEngine.CanvasRenderer::set_materialCount">(this, count); }
    void SetMaterial(Material* material, int32_t index)
    {
        CallEngine<"QuarnEngine.CanvasRenderer::SetMaterial">(this, material, index);
    }
    void SetTexture(Texture* texture) { CallEngine<"QuarnEngine.CanvasRenderer::SetTexture">(this, texture); }
    void SetMesh(Mesh* mesh) { CallEngine<"QuarnEngine.CanvasRenderer::SetMesh">(this, mesh); }
    Mesh* GetMesh() { return CallEngine<"QuarnEngine.CanvasRenderer::GetMesh", Mesh*>(this); }
    Color GetColor() { return CallEngine<"QuarnEngine.CanvasRenderer::GetColor_Injected", Color>(this); }
    void SetColor(const Color& color) { CallEngine<"QuarnEngine.CanvasRenderer::SetColor_Injected">(this, color); }
    void EnableRectClipping(const Rect& rect)
    {
        CallEngine<"QuarnEngine.CanvasRenderer::EnableRectClipping_Injected">(this, rect);
    }
    void DisableRectClipping() { CallEngine<"QuarnEngine.CanvasRenderer::DisableRectClipping">(this); }
    void Clear() { CallEngine<"QuarnEngine.CanvasRenderer::Clear">(this); }
    /// Returns -1 while the renderer is on no canvas.
    int32_t GetAbsoluteDepth() { return CallEngine<"QuarnEngine.CanvasRenderer::get_absoluteDepth", int32_t>(this); }
};

/// Finds out what a click hits. Of all canvas renderers that contain the point, it is one on the foremost canvas, and
/// there the one with the greatest depth.
struct RectTransformUtility
{
    /// Returns whether the point lies in the rectangle. Without a camera, the rectangle is part of an overlay.
    static bool RectangleContainsScreenPoint(RectTransform* rect, const Vector2& point, Camera* camera = nullptr)
    {
        return CallEngine<"QuarnEngine.RectTransformUtility::PointInRectangle_Injected", bool>(point, rect, camera,
                                                                                               Vector4());
    }
};

} // namespace QuarnEngine
