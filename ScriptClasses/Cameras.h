#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct RenderTexture;
struct Texture;

enum class CameraClearFlags : int32_t
{
    kSkybox = 1,
    kSolidColor = 2,
    kDepth = 3,
    kNothing = 4,
};

enum class RenderingPath : int32_t
{
    kUsePlayerSettings = -1,
    kVertexLit = 0,
    kForward = 1, ///< objects are drawn once more for each lamp that matters to them
    /// Lamps are drawn after all objects: for scenes with many lamps. Solid things get no fog: image effects may add
    /// it.
    kDeferred = 3,
};

/// Bits: what a camera draws besides its picture, for image effects. Shaders find it as "_CameraDepthTexture" and so
/// on.
enum DepthTextureMode : int32_t
{
    kDepthTexture = 1,
    kDepthNormalsTexture = 2,
    kMotionVectorsTexture = 4,
};

/// A viewpoint from which the scenes are seen. Cameras draw one after the other, from the lowest depth on.
///
///     Camera* camera = Camera::GetMain();
///     camera->SetFieldOfView(40);
///     Ray ray = camera->ScreenPointToRay(Input::GetMousePosition());
struct Camera : Behaviour
{
    Camera() {}

    /// Returns the first enabled camera whose game object has the tag "MainCamera".
    static Camera* GetMain() { return CallEngine<"QuarnEngine.Camera::get_main", Camera*>(); }
    /// Returns the camera that is rendering, or was the last to do so.
    static Camera* GetCurrent() { return CallEngine<"QuarnEngine.Camera::get_current", Camera*>(); }
    /// Returns all enabled cameras: first those that render to the screen, in their order, then those that render into
    /// textures.
    static Array<Camera*>* GetAllCameras();

    // --- What it sees. Angles are in degrees. ---

    float GetFieldOfView() { return CallEngine<"QuarnEngine.Camera::get_fieldOfView", float>(this); }
    void SetFieldOfView(float angle) { CallEngine<"QuarnEngine.Camera::set_fieldOfView">(this, angle); }
    float GetNearClipPlane() { return CallEngine<"QuarnEngine.Camera::get_nearClipPlane", float>(this); }
    void SetNearClipPlane(float distance) { CallEngine<"QuarnEngine.Camera::set_nearClipPlane">(this, distance); }
    float GetFarClipPlane() { return CallEngine<"QuarnEngine.Camera::get_farClipPlane", float>(this); }
    void SetFarClipPlane(float distance) { CallEngine<"QuarnEngine.Camera::set_farClipPlane">(this, distance); }
    bool IsOrthographic() { return CallEngine<"QuarnEngine.Camera::get_orthographic", bool>(this); }
    void SetOrthographic(bool isOrthographic)
    {
        CallEngine<"QuarnEngine.Camera::set_orthographic">(this, isOrthographic);
    }
    /// The size is half the height of what an orthographic camera sees.
    float GetOrthographicSize() { return CallEngine<"QuarnEngine.Camera::get_orthographicSize", float>(this); }
    void SetOrthographicSize(float size) { CallEngine<"QuarnEngine.Camera::set_orthographicSize">(this, size); }
    /// The aspect is width / height. Until it is set, it is that of the camera's rectangle.
    float GetAspect() { return CallEngine<"QuarnEngine.Camera::get_aspect", float>(this); }
    void SetAspect(float aspect) { CallEngine<"QuarnEngine.Camera::set_aspect">(this, aspect); }
    void ResetAspect() { CallEngine<"QuarnEngine.Camera::ResetAspect">(this); }
    /// The mask has a bit for each layer that the camera sees.
    int32_t GetCullingMask() { return CallEngine<"QuarnEngine.Camera::get_cullingMask", int32_t>(this); }
    void SetCullingMask(int32_t layers) { CallEngine<"QuarnEngine.Camera::set_cullingMask">(this, layers); }

    // --- How it draws ---

    void SetRenderingPath(RenderingPath path) { CallEngine<"QuarnEngine.Camera::set_renderingPath">(this, path); }
    /// Sets whether colours may be brighter than white until image effects have seen them.
    void SetAllowsHDR(bool allows) { CallEngine<"QuarnEngine.Camera::set_allowHDR">(this, allows); }
    void SetDepthTextureMode(int32_t modes) { CallEngine<"QuarnEngine.Camera::set_depthTextureMode">(this, modes); }
    /// Sprites and other transparent things that are farther along the axis lie behind the others: with {0, 1, 0} those
    /// higher up in the picture. Layers and orders still come first.
    void SetTransparencySortAxis(const Vector3& axis)
    {
        constexpr int32_t kCustomAxis = 3;
        CallEngine<"QuarnEngine.Camera::set_transparencySortMode">(this, kCustomAxis);
        CallEngine<"QuarnEngine.Camera::set_transparencySortAxis_Injected">(this, axis);
    }

    // --- Where it draws ---

    float GetDepth() { return CallEngine<"QuarnEngine.Camera::get_depth", float>(this); }
    void SetDepth(float depth) { CallEngine<"QuarnEngine.Camera::set_depth">(this, depth); }
    /// The part of the screen that the camera draws to, from the lower left corner, where 1 is the whole screen.
    Rect GetRect() { return CallEngine<"QuarnEngine.Camera::get_rect_Injected", Rect>(this); }
    void SetRect(const Rect& rect) { CallEngine<"QuarnEngine.Camera::set_rect_Injected">(this, rect); }
    Rect GetPixelRect() { return CallEngine<"QuarnEngine.Camera::get_pixelRect_Injected", Rect>(this); }
    void SetPixelRect(const Rect& rect) { CallEngine<"QuarnEngine.Camera::set_pixelRect_Injected">(this, rect); }
    int32_t GetPixelWidth() { return CallEngine<"QuarnEngine.Camera::get_pixelWidth", int32_t>(this); }
    int32_t GetPixelHeight() { return CallEngine<"QuarnEngine.Camera::get_pixelHeight", int32_t>(this); }

    RenderTexture* GetTargetTexture()
    {
        return CallEngine<"QuarnEngine.Camera::get_targetTexture", RenderTexture*>(this);
    }
    /// Sets the texture that the camera draws into. Null is the screen.
    void SetTargetTexture(RenderTexture* texture)
    {
        CallEngine<"QuarnEngine.Camera::set_targetTexture">(this, texture);
    }

    /// Sets the display that shows the picture. Displays.h tells how to use several.
    void SetTargetDisplay(int32_t display) { CallEngine<"QuarnEngine.Camera::set_targetDisplay">(this, display); }

    CameraClearFlags GetClearFlags()
    {
        return CallEngine<"QuarnEngine.Camera::get_clearFlags", CameraClearFlags>(this);
    }
    void SetClearFlags(CameraClearFlags flags) { CallEngine<"QuarnEngine.Camera::set_clearFlags">(this, flags); }
    Color GetBackgroundColor() { return CallEngine<"QuarnEngine.Camera::get_backgroundColor_Injected", Color>(this); }
    void SetBackgroundColor(const Color& color)
    {
        CallEngine<"QuarnEngine.Camera::set_backgroundColor_Injected">(this, color);
    }
    /// These functions hear of all cameras. Scripts on a camera's game object have methods of the same names.
    using Listener = void (*)(Camera* camera);
    static inline Listener onPreCull = nullptr;
    static inline Listener onPreRender = nullptr;
    static inline Listener onPostRender = nullptr;

    /// Renders at once, besides the frame's own rendering.
    void Render() { CallEngine<"QuarnEngine.Camera::Render">(this); }
    /// Renders everything around the camera into a cube texture, at once. Returns false if that fails.
    bool RenderToCubemap(Texture* cube)
    {
        constexpr int32_t kAllFaces = 63;
        return CallEngine<"QuarnEngine.Camera::RenderToCubemapImpl", bool>(this, cube, kAllFaces);
    }
    void CopyFrom(Camera* other) { CallEngine<"QuarnEngine.Camera::CopyFrom">(this, other); }

    // --- Matrices: they follow the transform and the settings until they are set ---

    Matrix4x4 GetWorldToCameraMatrix() { return GetMatrix<"QuarnEngine.Camera::get_worldToCameraMatrix_Injected">(); }
    void SetWorldToCameraMatrix(const Matrix4x4& matrix)
    {
        CallEngine<"QuarnEngine.Camera::set_worldToCameraMatrix_Injected">(this, matrix);
    }
    void ResetWorldToCameraMatrix() { CallEngine<"QuarnEngine.Camera::ResetWorldToCameraMatrix">(this); }
    Matrix4x4 GetProjectionMatrix() { return GetMatrix<"QuarnEngine.Camera::get_projectionMatrix_Injected">(); }
    void SetProjectionMatrix(const Matrix4x4& matrix)
    {
        CallEngine<"QuarnEngine.Camera::set_projectionMatrix_Injected">(this, matrix);
    }
    void ResetProjectionMatrix() { CallEngine<"QuarnEngine.Camera::ResetProjectionMatrix">(this); }

    // --- Places. z is the distance in front of the camera; viewport points go from (0, 0) to (1, 1). ---

    Vector3 WorldToScreenPoint(const Vector3& world)
    {
        return Convert<"QuarnEngine.Camera::WorldToScreenPoint_Injected", Vector3>(world);
    }
    Vector3 WorldToViewportPoint(const Vector3& world)
    {
        return Convert<"QuarnEngine.Camera::WorldToViewportPoint_Injected", Vector3>(world);
    }
    Vector3 ScreenToWorldPoint(const Vector3& screen)
    {
        return Convert<"QuarnEngine.Camera::ScreenToWorldPoint_Injected", Vector3>(screen);
    }
    Vector3 ViewportToWorldPoint(const Vector3& viewport)
    {
        return Convert<"QuarnEngine.Camera::ViewportToWorldPoint_Injected", Vector3>(viewport);
    }
    Ray ScreenPointToRay(const Vector3& screen)
    {
        return Convert<"QuarnEngine.Camera::ScreenPointToRay_Injected", Ray>(Vector2{screen.x, screen.y});
    }
    Ray ViewportPointToRay(const Vector3& viewport)
    {
        return Convert<"QuarnEngine.Camera::ViewportPointToRay_Injected", Ray>(Vector2{viewport.x, viewport.y});
    }

private:
    template <CallName kName>
    Matrix4x4 GetMatrix()
    {
        return CallEngine<kName, Matrix4x4>(this);
    }
    template <CallName kName, class Result, class Place>
    Result Convert(const Place& place)
    {
        constexpr int32_t kMono = 2;
        return CallEngine<kName, Result>(this, place, kMono);
    }
};

/// Saves power where little moves, as in menus: scripts go on in each frame, but only some frames are drawn.
struct OnDemandRendering
{
    static inline int32_t renderFrameInterval = 1; ///< one of so many frames is drawn

    static float GetEffectiveRenderFrameRate()
    {
        return CallEngine<"QuarnEngine.Rendering.OnDemandRendering::GetEffectiveRenderFrameRate", float>();
    }
};

} // namespace QuarnEngine
