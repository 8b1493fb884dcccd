#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "Host/ScriptingRuntime/QuarnEngine.h"

namespace QuarnEngine
{

struct Material;
struct MaterialPropertyBlock;
struct Mesh;

enum class ShadowCastingMode : int32_t
{
    kOff,
    kOn,
    kTwoSided,
    kShadowsOnly,
};

/// What makes a game object visible. The game object's scripts hear "OnBecameVisible" and "OnBecameInvisible".
///
///     GetComponent<Renderer>()->SetEnabled(false);
struct Renderer : Component
{
    Renderer() {}

    bool IsEnabled() { return CallEngine<"QuarnEngine.Renderer::get_enabled", bool>(this); }
    void SetEnabled(bool enabled) { CallEngine<"QuarnEngine.Renderer::set_enabled">(this, enabled); }
    /// Whether any camera saw it in the last frame.
    bool IsVisible() { return CallEngine<"QuarnEngine.Renderer::get_isVisible", bool>(this); }

    Bounds GetBounds() { return CallEngine<"QuarnEngine.Renderer::get_bounds_Injected", Bounds>(this); }
    Bounds GetLocalBounds() { return CallEngine<"QuarnEngine.Renderer::get_localBounds_Injected", Bounds>(this); }
    void SetLocalBounds(const Bounds& bounds)
    {
        CallEngine<"QuarnEngine.Renderer::set_localBounds_Injected">(this, bounds);
    }
    void ResetLocalBounds() { CallEngine<"QuarnEngine.Renderer::ResetLocalBounds">(this); }

    // The first material. Asking for the renderer's own makes a copy of one that others have, too.
    Material* GetMaterial() { return CallEngine<"QuarnEngine.Renderer::GetMaterial", Material*>(this); }
    void SetMaterial(Material* material) { CallEngine<"QuarnEngine.Renderer::SetMaterial">(this, material); }
    Material* GetSharedMaterial() { return CallEngine<"QuarnEngine.Renderer::GetSharedMaterial", Material*>(this); }

    /// Values that go before those of the materials. Null removes them.
    void SetPropertyBlock(MaterialPropertyBlock* properties)
    {
        CallEngine<"QuarnEngine.Renderer::Internal_SetPropertyBlock">(this, properties);
    }
    bool HasPropertyBlock() { return CallEngine<"QuarnEngine.Renderer::HasPropertyBlock", bool>(this); }

    ShadowCastingMode GetShadowCastingMode()
    {
        return CallEngine<"QuarnEngine.Renderer::get_shadowCastingMode", ShadowCastingMode>(this);
    }
    void SetShadowCastingMode(ShadowCastingMode mode)
    {
        CallEngine<"QuarnEngine.Renderer::set_shadowCastingMode">(this, mode);
    }
    bool ReceivesShadows() { return CallEngine<"QuarnEngine.Renderer::get_receiveShadows", bool>(this); }
    void SetReceivesShadows(bool receives) { CallEngine<"QuarnEngine.Renderer::set_receiveShadows">(this, receives); }

    /// Within its layer, a renderer with a higher order is drawn over the others.
    int32_t GetSortingOrder() { return CallEngine<"QuarnEngine.Renderer::get_sortingOrder", int32_t>(this); }
    void SetSortingOrder(int32_t order) { CallEngine<"QuarnEngine.Renderer::set_sortingOrder">(this, order); }
    std::string GetSortingLayerName()
    {
        return CallEngine<"QuarnEngine.Renderer::get_sortingLayerName", std::string>(this);
    }
    void SetSortingLayerName(std::string_view name)
    {
        CallEngine<"QuarnEngine.Renderer::set_sortingLayerName">(this, name);
    }
};

/// Draws the mesh of the MeshFilter beside it.
struct MeshRenderer : Renderer
{
    MeshRenderer() {}
};

struct MeshFilter : Component
{
    MeshFilter() {}

    /// Others may show the same one.
    Mesh* GetSharedMesh() { return CallEngine<"QuarnEngine.MeshFilter::get_sharedMesh", Mesh*>(this); }
    void SetSharedMesh(Mesh* mesh) { CallEngine<"QuarnEngine.MeshFilter::set_sharedMesh">(this, mesh); }
    /// Its own, which is a copy of the shared one at first.
    Mesh* GetMesh() { return CallEngine<"QuarnEngine.MeshFilter::get_mesh", Mesh*>(this); }
    void SetMesh(Mesh* mesh) { CallEngine<"QuarnEngine.MeshFilter::set_mesh">(this, mesh); }
};

} // namespace QuarnEngine
