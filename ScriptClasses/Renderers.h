#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct Material;
struct MaterialPropertyBlock;
struct Mesh;
struct ReflectionProbeBlendInfo;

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
    /// Returns whether any camera saw it in the last frame.
    bool IsVisible() { return CallEngine<"QuarnEngine.Renderer::get_isVisible", bool>(this); }

    Bounds GetBounds() { return CallEngine<"QuarnEngine.Renderer::get_bounds_Injected", Bounds>(this); }
    Bounds GetLocalBounds() { return CallEngine<"QuarnEngine.Renderer::get_localBounds_Injected", Bounds>(this); }
    void SetLocalBounds(const Bounds& bounds)
    {
        CallEngine<"QuarnEngine.Renderer::set_localBounds_Injected">(this, bounds);
    }
    void ResetLocalBounds() { CallEngine<"QuarnEngine.Renderer::ResetLocalBounds">(this); }

    // These are for the first material. GetMaterial makes a copy if other renderers have the material, too.
    Material* GetMaterial() { return CallEngine<"QuarnEngine.Renderer::GetMaterial", Material*>(this); }
    void SetMaterial(Material* material) { CallEngine<"QuarnEngine.Renderer::SetMaterial">(this, material); }
    Material* GetSharedMaterial() { return CallEngine<"QuarnEngine.Renderer::GetSharedMaterial", Material*>(this); }
    /// Sets a material for each part of the mesh.
    void SetSharedMaterials(Array<Material*>* materials)
    {
        CallEngine<"QuarnEngine.Renderer::SetMaterialArray">(this, materials, materials->Length());
    }

    /// Sets values that count before those of the materials. Null removes them. Sprites keep their picture among them:
    /// get them first, and change the copy.
    void SetPropertyBlock(MaterialPropertyBlock* properties)
    {
        CallEngine<"QuarnEngine.Renderer::Internal_SetPropertyBlock">(this, properties);
    }
    void GetPropertyBlock(MaterialPropertyBlock* copy)
    {
        CallEngine<"QuarnEngine.Renderer::Internal_GetPropertyBlock">(this, copy);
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

    /// Gets the probes from which the renderer takes its reflections. The one that counts most comes first.
    void GetClosestReflectionProbes(System::List<ReflectionProbeBlendInfo>* result)
    {
        CallEngine<"QuarnEngine.Renderer::GetClosestReflectionProbesInternal">(this, result);
    }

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

    /// Returns the mesh itself, which others may show, too.
    Mesh* GetSharedMesh() { return CallEngine<"QuarnEngine.MeshFilter::get_sharedMesh", Mesh*>(this); }
    void SetSharedMesh(Mesh* mesh) { CallEngine<"QuarnEngine.MeshFilter::set_sharedMesh">(this, mesh); }
    /// Returns the filter's own mesh, which is a copy of the shared one at first.
    Mesh* GetMesh() { return CallEngine<"QuarnEngine.MeshFilter::get_mesh", Mesh*>(this); }
    void SetMesh(Mesh* mesh) { CallEngine<"QuarnEngine.MeshFilter::set_mesh">(this, mesh); }
};

/// Draws a mesh that its bones and blend shapes move.
struct SkinnedMeshRenderer : Renderer
{
    SkinnedMeshRenderer() {}

    Mesh* GetSharedMesh() { return CallEngine<"QuarnEngine.SkinnedMeshRenderer::get_sharedMesh", Mesh*>(this); }
    void SetSharedMesh(Mesh* mesh) { CallEngine<"QuarnEngine.SkinnedMeshRenderer::set_sharedMesh">(this, mesh); }
    /// The transforms of the bones, one for each bind pose of the mesh.
    Array<Transform*>* GetBones()
    {
        return CallEngine<"QuarnEngine.SkinnedMeshRenderer::get_bones", Array<Transform*>*>(this);
    }
    void SetBones(Array<Transform*>* bones) { CallEngine<"QuarnEngine.SkinnedMeshRenderer::set_bones">(this, bones); }
    void SetRootBone(Transform* root) { CallEngine<"QuarnEngine.SkinnedMeshRenderer::set_rootBone">(this, root); }
    float GetBlendShapeWeight(int32_t shape)
    {
        return CallEngine<"QuarnEngine.SkinnedMeshRenderer::GetBlendShapeWeight", float>(this, shape);
    }
    void SetBlendShapeWeight(int32_t shape, float weight)
    {
        CallEngine<"QuarnEngine.SkinnedMeshRenderer::SetBlendShapeWeight">(this, shape, weight);
    }
    /// Set this if a script renders a camera several times in a frame, with another pose each time: or else all
    /// pictures show the first pose.
    void SetForceMatrixRecalculationPerRender(bool forces)
    {
        CallEngine<"QuarnEngine.SkinnedMeshRenderer::set_forceMatrixRecalculationPerRender">(this, forces);
    }
    /// Writes the mesh in its present pose.
    void BakeMesh(Mesh* mesh, bool useScale = false)
    {
        CallEngine<"QuarnEngine.SkinnedMeshRenderer::BakeMesh">(this, mesh, useScale);
    }
};

enum class LineAlignment : int32_t
{
    kView,       ///< the line turns to the camera
    kTransformZ, ///< the line faces along the z axis of its game object: skid marks lie flat if that points up
};

/// Draws a line through positions.
struct LineRenderer : Renderer
{
    LineRenderer() {}

    int32_t GetPositionCount() { return CallEngine<"QuarnEngine.LineRenderer::get_positionCount", int32_t>(this); }
    void SetPositions(Array<Vector3>* positions)
    {
        CallEngine<"QuarnEngine.LineRenderer::set_positionCount">(this, int32_t(positions->Length()));
        CallEngine<"QuarnEngine.LineRenderer::SetPositions">(this, positions);
    }
    Vector3 GetPosition(int32_t index)
    {
        return CallEngine<"QuarnEngine.LineRenderer::GetPosition_Injected", Vector3>(this, index);
    }
    void SetWidth(float start, float end)
    {
        CallEngine<"QuarnEngine.LineRenderer::set_startWidth">(this, start);
        CallEngine<"QuarnEngine.LineRenderer::set_endWidth">(this, end);
    }
    float GetEndWidth() { return CallEngine<"QuarnEngine.LineRenderer::get_endWidth", float>(this); }
    void SetColors(const Color& start, const Color& end)
    {
        CallEngine<"QuarnEngine.LineRenderer::set_startColor_Injected">(this, start);
        CallEngine<"QuarnEngine.LineRenderer::set_endColor_Injected">(this, end);
    }
    Color GetStartColor() { return CallEngine<"QuarnEngine.LineRenderer::get_startColor_Injected", Color>(this); }
    /// When this is off, positions are seen from the line's game object, and move with it.
    void SetUsesWorldSpace(bool uses) { CallEngine<"QuarnEngine.LineRenderer::set_useWorldSpace">(this, uses); }
    void SetAlignment(LineAlignment alignment)
    {
        CallEngine<"QuarnEngine.LineRenderer::set_alignment">(this, alignment);
    }
    /// Sets whether a line leads from the last position back to the first.
    void SetLoop(bool isClosed) { CallEngine<"QuarnEngine.LineRenderer::set_loop">(this, isClosed); }
    /// Lit materials need this: or else lamps and the sun don't reach them, and ropes are nearly black.
    void SetGenerateLightingData(bool generates)
    {
        CallEngine<"QuarnEngine.LineRenderer::set_generateLightingData">(this, generates);
    }
};

/// Draws where its game object has been.
struct TrailRenderer : Renderer
{
    TrailRenderer() {}

    float GetTime() { return CallEngine<"QuarnEngine.TrailRenderer::get_time", float>(this); }
    /// Sets how many seconds each point lasts.
    void SetTime(float seconds) { CallEngine<"QuarnEngine.TrailRenderer::set_time">(this, seconds); }
    // The start is at the game object.
    void SetWidth(float start, float end)
    {
        CallEngine<"QuarnEngine.TrailRenderer::set_startWidth">(this, start);
        CallEngine<"QuarnEngine.TrailRenderer::set_endWidth">(this, end);
    }
    void SetColors(const Color& start, const Color& end)
    {
        CallEngine<"QuarnEngine.TrailRenderer::set_startColor_Injected">(this, start);
        CallEngine<"QuarnEngine.TrailRenderer::set_endColor_Injected">(this, end);
    }
    void SetAlignment(LineAlignment alignment)
    {
        CallEngine<"QuarnEngine.TrailRenderer::set_alignment">(this, alignment);
    }
    /// Lit materials need this, as in LineRenderer.
    void SetGenerateLightingData(bool generates)
    {
        CallEngine<"QuarnEngine.TrailRenderer::set_generateLightingData">(this, generates);
    }
    int32_t GetPositionCount() { return CallEngine<"QuarnEngine.TrailRenderer::get_positionCount", int32_t>(this); }
    /// While this is off, nothing is added to the trail. What is there already stays.
    void SetEmitting(bool isEmitting) { CallEngine<"QuarnEngine.TrailRenderer::set_emitting">(this, isEmitting); }
    void Clear() { CallEngine<"QuarnEngine.TrailRenderer::Clear">(this); }
};

/// One of several levels of detail.
struct LOD
{
    float screenRelativeTransitionHeight; ///< the next level takes over if less of the screen's height is filled
    float fadeTransitionWidth;
    Array<Renderer*>* renderers;
};

enum class LODFadeMode : int32_t
{
    kNone,
    kCrossFade,
    kSpeedTree, ///< shaders hear how far a level has come; only the last ones cross-fade
};

/// Shows one of several levels of detail, by the part of the screen that they fill.
///
/// They fade into each other if their shaders have a variant for LOD_FADE_CROSSFADE, which leaves out some pixels:
/// quarn_LODFade.x is the part that the more detailed one keeps, and negative for the other one, which has the rest.
struct LODGroup : Component
{
    LODGroup() {}

    Array<LOD>* GetLODs() { return CallEngine<"QuarnEngine.LODGroup::GetLODs", Array<LOD>*>(this); }
    /// Sets the levels, of which the first is the most detailed.
    void SetLODs(Array<LOD>* lods) { CallEngine<"QuarnEngine.LODGroup::SetLODs">(this, lods); }
    float GetSize() { return CallEngine<"QuarnEngine.LODGroup::get_size", float>(this); }
    LODFadeMode GetFadeMode() { return CallEngine<"QuarnEngine.LODGroup::get_fadeMode", LODFadeMode>(this); }
    void SetFadeMode(LODFadeMode mode) { CallEngine<"QuarnEngine.LODGroup::set_fadeMode">(this, mode); }
    /// Sets whether levels fade in a fixed time. Otherwise they fade over a part of their range:
    /// LOD::fadeTransitionWidth.
    void SetAnimateCrossFading(bool animates)
    {
        CallEngine<"QuarnEngine.LODGroup::set_animateCrossFading">(this, animates);
    }
    /// Sets the duration for all groups.
    static void SetCrossFadeAnimationDuration(float seconds)
    {
        CallEngine<"QuarnEngine.LODGroup::set_crossFadeAnimationDuration">(seconds);
    }
    /// Fixes the level for all cameras. With a negative index, it follows from what they see.
    void ForceLOD(int32_t index) { CallEngine<"QuarnEngine.LODGroup::ForceLOD">(this, index); }
};

/// The pictures that a BillboardRenderer shows.
struct BillboardAsset : Object
{
    BillboardAsset() { CallEngine<"QuarnEngine.BillboardAsset::Internal_Create">(this); }

    float GetWidth() { return CallEngine<"QuarnEngine.BillboardAsset::get_width", float>(this); }
    void SetWidth(float width) { CallEngine<"QuarnEngine.BillboardAsset::set_width">(this, width); }
    Array<Vector2>* GetVertices()
    {
        return CallEngine<"QuarnEngine.BillboardAsset::GetVertices", Array<Vector2>*>(this);
    }
    void SetVertices(Array<Vector2>* vertices)
    {
        CallEngine<"QuarnEngine.BillboardAsset::SetVertices">(this, vertices);
    }
};

/// Draws a flat picture that turns to the camera.
struct BillboardRenderer : Renderer
{
    BillboardRenderer() {}

    BillboardAsset* GetBillboard()
    {
        return CallEngine<"QuarnEngine.BillboardRenderer::get_billboard", BillboardAsset*>(this);
    }
    void SetBillboard(BillboardAsset* billboard)
    {
        CallEngine<"QuarnEngine.BillboardRenderer::set_billboard">(this, billboard);
    }
};

} // namespace QuarnEngine
