#pragma once

#include "Modules/UI/CanvasBatchData.h"
#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

class Camera;
class CanvasRenderer;
class Material;
class RectTransform;
class Transform;

/// The message after which canvases and their renderers look again for the canvas that they are in.
inline MessageIdentifier kOnCanvasHierarchyChanged("OnCanvasHierarchyChanged", kMessageToScripts);

/// Draws the canvas renderers below its game object: over everything else, in front of a camera, or as a thing in the
/// world.
///
///     canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
///     canvas.SetScaleFactor(2);                 // a unit is two pixels
///
/// Canvases may lie in each other. The highest one, the root, decides how all are drawn. Each has batches of its own,
/// so that a change costs no more than the canvas that it is in. One that overrides sorting, and each root, is a
/// sorting root: the CanvasManager draws it at a place of its own. All others are drawn where they stand in their
/// parent.
///
/// Main thread only; see CanvasBatchData for its jobs.
class Canvas : public Behaviour
{
    DECLARE_NATIVE_CLASS(Canvas, Behaviour, 223)
    DECLARE_OBJECT_TRANSFER()

public:
    enum RenderMode : int32_t
    {
        kScreenSpaceOverlay,
        kScreenSpaceCamera, ///< without a camera an overlay
        kWorldSpace
    };
    /// The channels of vertices besides position, colour and the first texture coordinate.
    enum ShaderChannels : uint32_t
    {
        kTexCoord1 = 1,
        kTexCoord2 = 2,
        kTexCoord3 = 4,
        kNormal = 8,
        kTangent = 16
    };

    Canvas(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void WillDestroyComponent() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- Where it stands ---

    Canvas* GetParentCanvas() const { return m_ParentCanvas; } ///< null for a root
    Canvas& GetRootCanvas();
    const Canvas& GetRootCanvas() const { return const_cast<Canvas*>(this)->GetRootCanvas(); }
    /// The nearest canvas, from this one upwards, that has a place of its own in the drawing order.
    Canvas& GetSortingRoot();
    const Canvas& GetSortingRoot() const { return const_cast<Canvas*>(this)->GetSortingRoot(); }
    const dynamic_array<Canvas*>& GetNestedCanvases() const { return m_NestedCanvases; } ///< those drawn with this one
    RectTransform* GetRectTransform() const; ///< null when the game object has a plain transform

    // --- How it is drawn. What the root decides is the same for all below it, and set through any of them unless a
    //     function says otherwise. ---

    RenderMode GetRenderMode() const;
    void SetRenderMode(RenderMode mode);
    PPtr<Camera> GetWorldCamera() const { return GetRootCanvas().m_Camera; }
    void SetWorldCamera(PPtr<Camera> camera);
    float GetScaleFactor() const { return GetRootCanvas().m_ScaleFactor; }
    void SetScaleFactor(float factor); ///< of a root only
    float GetReferencePixelsPerUnit() const { return GetRootCanvas().m_ReferencePixelsPerUnit; }
    void SetReferencePixelsPerUnit(float pixels);
    int32_t GetTargetDisplay() const { return GetRootCanvas().m_TargetDisplay; }
    void SetTargetDisplay(int32_t display); ///< of a root that is an overlay
    /// The size of a cell in the grid by which renderers are sorted, as a part of the canvas's size. Only renderers in
    /// the same cell are compared.
    float GetNormalizedSortingGridSize() const;
    void SetNormalizedSortingGridSize(float size); ///< of a root only

    float GetPlaneDistance() const { return m_PlaneDistance; } ///< in front of the camera
    void SetPlaneDistance(float distance);
    bool GetPixelPerfect() const; ///< of the nearest canvas that decides for itself
    void SetPixelPerfect(bool isPixelPerfect);
    bool GetOverridePixelPerfect() const { return m_OverridePixelPerfect; }
    void SetOverridePixelPerfect(bool overrides);
    uint32_t GetAdditionalShaderChannels() const { return m_AdditionalShaderChannels; }
    void SetAdditionalShaderChannels(uint32_t channels);
    bool GetVertexColorAlwaysGammaSpace() const { return m_VertexColorAlwaysGammaSpace; }
    void SetVertexColorAlwaysGammaSpace(bool isAlways);
    /// Whether the canvas is laid out again when a script has a camera render by itself. 0 means that it is.
    uint32_t GetUpdateRectTransformForStandalone() const { return m_UpdateRectTransformForStandalone; }
    void SetUpdateRectTransformForStandalone(uint32_t mode) { m_UpdateRectTransformForStandalone = mode; }

    // --- In which order. Only sorting roots have one: nothing happens when it is set for others. ---

    bool GetOverrideSorting() const { return m_OverrideSorting; }
    void SetOverrideSorting(bool overrides); ///< not of a root
    int16_t GetSortingOrder() const { return GetSortingRoot().m_SortingOrder; }
    void SetSortingOrder(int16_t order);
    uint32_t GetSortingLayerID() const { return GetSortingRoot().m_SortingLayerID; }
    void SetSortingLayerID(uint32_t uniqueID); ///< overlays are in none
    core::string GetSortingLayerName() const;  ///< of its own
    void SetSortingLayerName(core::string_ref name);
    int16_t GetSortingLayerValue() const { return m_SortingLayerValue; } ///< of its own
    uint32_t GetRenderOrder() const;                                     ///< among all sorting roots

    // --- Its rectangle ---

    /// Fits a root canvas of the screen to its display or camera. With `align`, it also moves in front of that camera.
    void UpdateCanvasRectTransform(bool align);
    void AlignWithCamera();
    Rectf GetPixelRect() const;
    Vector2f GetRenderingDisplaySize() const;

    // --- For its renderers and the CanvasManager ---

    /// Whether the canvas is being destroyed, so that nobody may join it any more.
    bool IsBeingDestroyed() const { return m_IsBeingDestroyed; }
    CanvasBatchData& GetBatchData() { return m_BatchData; }
    /// Has the next update look at a renderer that has changed. Nothing happens while the canvas is not active.
    void AddDirtyRenderer(CanvasRenderer& renderer);
    void RemoveDirtyRenderer(CanvasRenderer& renderer);
    void MarkRebuild() { m_BatchData.Mark(CanvasBatchData::kRebuild); }
    /// Marks the canvas for a rebuild, and those above it that may not know yet that there is something to draw here.
    void MarkRebuildUpwards();
    /// Whether all canvases above draw this one where it stands, as soon as there is something to draw here.
    bool HasPlaceInParents() const;
    void RaiseTexCoordDimension(uint32_t dimension);

    // --- For the CanvasManager, which asks sorting roots. See Rendering/. ---

    /// Handles the changes of transforms and rectangles since the last call, for all canvases. Scripts may hear of it.
    static void ProcessChanges();
    void UpdateBatches();
    void RenderOverlays(GfxDevice& device);
    /// Hands the canvas's batches to a camera, numbered from `order` on.
    void EmitBatches(Camera& camera, uint16_t& order);
    /// The box around everything that the canvas draws, with its nested canvases, in its own space.
    const MinMaxAABB& GetBounds();

    /// The material of renderers without one. Null when the game has neither its shader nor the error shader.
    static Material* GetDefaultMaterial();
    static Material* GetETC1SupportedMaterial();

    static void InitializeClass();
    static void CleanupClass();

private:
    friend class CanvasManager;

    /// The values that were applied last. When the fields differ from them, they are applied again.
    struct AppliedValues
    {
        float planeDistance = 100;
        bool isPixelPerfect = false;
        bool overridesSorting = false;
        float sortingGridSize = 0;
        bool isAlwaysGamma = false;
    };

    ~Canvas() override = default;

    void OnCanvasHierarchyChanged();
    static void OnParentHierarchyChanged(const TransformAccess* transforms, uint32_t count);
    void BroadcastHierarchyChanged();
    void BroadcastDimensionsChange();
    void SetTransformInterests(const TransformAccess& transform, bool isInterested);
    Canvas* FindParentCanvas() const;
    void UpdateParentCanvas();
    void UpdateOverrideSorting();
    dynamic_array<CanvasRenderer*> TakeDirtyRenderers();
    void ForgetDirtyRenderers();
    void AddNestedCanvas(Canvas& canvas);
    void RemoveNestedCanvas(Canvas& canvas);
    void ChangeListForSorting();
    void LeaveParentOrManager();
    void MarkBoundsDirtyUpwards();
    void RefreshSortingLayerValue();
    void ApplyChangedValues();
    void PlaceOnScreen(RectTransform& transform, const Vector2f& size, float scale);
    void OnPlaneDistanceChanged();

    void ForgetDestroyedTextures();
    bool UpdateOwnBatches();
    void RebuildInstructions();
    void CollectHandles(const Transform& transform, dynamic_array<CanvasRendererHandle*>& handles);
    void AssignDepths(uint32_t& depth);
    template <class Draw, class DrawNested>
    void ForEachBatch(Draw draw, DrawNested drawNested);
    bool IsClippedBatch(const CanvasBatch& batch) const;
    void DrawOverlayBatch(GfxDevice& device, const CanvasBatch& batch);
    void EmitBatch(const CanvasBatch& batch, Camera& camera, uint16_t order);
    Camera* FindCamera() const; ///< null also when a damaged scene has it without a game object
    bool IsSortingRoot() const { return !m_ParentCanvas || m_OverrideSorting; }

    // These belong to the TransformChangeDispatch.
    static inline TransformChangeSystemHandle s_TransformSystem = -1;
    static inline TransformChangeSystemHandle s_SiblingSystem = -1;

    RenderMode m_RenderMode = kWorldSpace;
    PPtr<Camera> m_Camera;
    float m_PlaneDistance = 100;
    float m_SortingBucketNormalizedSize = 0; // 0: the usual one
    uint32_t m_AdditionalShaderChannels = 0;
    uint32_t m_UpdateRectTransformForStandalone = 0;
    uint32_t m_SortingLayerID = 0;
    int16_t m_SortingOrder = 0;
    int8_t m_TargetDisplay = 0;
    bool m_PixelPerfect = false;
    bool m_OverridePixelPerfect = false;
    bool m_ReceivesEvents = true; // for scripts
    bool m_OverrideSorting = false;
    bool m_VertexColorAlwaysGammaSpace = false;

    // These aren't stored.
    float m_ScaleFactor = 1;
    float m_ReferencePixelsPerUnit = 100;
    AppliedValues m_Applied;
    int16_t m_SortingLayerValue = 0; // its place among the layers
    bool m_IsBeingDestroyed = false;
    bool m_AreBoundsDirty = true;
    MinMaxAABB m_Bounds;
    uint32_t m_TexCoordDimension = 2; // the largest that any mesh has had

    Canvas* m_ParentCanvas = nullptr;
    CanvasRendererHandle m_PlaceInParent; // attached while this one draws something there
    dynamic_array<Canvas*> m_NestedCanvases{kMemRenderer};
    dynamic_array<CanvasRenderer*> m_DirtyRenderers{kMemRenderer}; // each knows its place here
    CanvasBatchData m_BatchData;
    uint32_t m_Arrival = 0; // when it came into the manager's list: the later, the greater
};
