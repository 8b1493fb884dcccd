#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/GfxDevice/VertexChannelLayout.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Rectf.h"

class CanvasBatchData;
class ShaderPropertySheet;
struct CanvasBatchCache;

/// Draws one thing at its place in a canvas: a renderer's mesh, or a nested canvas.
struct CanvasRenderInstruction
{
    static constexpr uint32_t kMaxDraws = 8; ///< parts of the mesh, each with a material

    enum Flags : uint8_t
    {
        kTextureSampleAdd = 1, ///< the main texture has nothing but alpha
        kRectClipping = 2,
        kNestedCanvas = 4, ///< only keeps the place of a nested canvas
        kInCanvasPlane = 8,
        kCulled = 16,
        kCullTransparent = 32 ///< if no vertex has any alpha
    };

    uint8_t flags = kInCanvasPlane;
    int32_t materials[kMaxDraws] = {}; ///< instance IDs
    uint32_t drawCount = 0;
    TextureID mainTexture = kNoTextureID;
    TextureID alphaTexture = kNoTextureID;
    Vector4f mainTextureInfo = Vector4f(0, 0, 0, 0); ///< size of a texel, then of the texture
    SharedObjectRef<const SharedMeshData> mesh;
    Matrix4x4f toCanvas = Matrix4x4f::identity;
    MinMaxAABB localBox;
    MinMaxAABB canvasBox;
    ColorRGBAf color = ColorRGBAf(1, 1, 1, 1);
    float inheritedAlpha = 1; ///< of the canvas groups
    Rectf clipRect = Rectf(0, 0, 0, 0);
    Vector2f clipSoftness = Vector2f(0, 0);
};

/// A place in the order in which a canvas draws. The canvas renderer that stands there owns it, or the nested canvas;
/// the batch data know it.
struct CanvasRendererHandle
{
    bool IsAttached() const { return batchData != nullptr; }

    CanvasBatchData* batchData = nullptr;
    int32_t slot = -1; ///< among the handles
    int32_t run = -1;  ///< see CanvasBatchCache
    // Only for renderers that aren't hidden
    int32_t relativeDepth = -1; ///< in its canvas
    int32_t absoluteDepth = -1; ///< in the order of drawing, among all renderers of the sorting root
    bool isHidden = false;
    CanvasRenderInstruction instruction; ///< jobs read it: see CanvasBatchData::ChangeInstruction
};

/// The buffers of a canvas, for its draws. The device keeps them until it has drawn all that was asked for before.
struct CanvasBuffers
{
    GfxBuffer* vertices = nullptr;
    GfxBuffer* indices = nullptr;
};

/// The buffers of a canvas. Draws hold references; as long as they do, the next batching makes new buffers. Main thread
/// only.
class CanvasGeometryBuffers : public SharedObject, public CanvasBuffers
{
public:
    using SharedObject::SharedObject;

private:
    ~CanvasGeometryBuffers() override;
};

/// A single draw of a canvas.
struct CanvasSubBatch
{
    ShaderPropertySheet* properties = nullptr; ///< a reference
    DrawBuffersRange range;
};

/// Draws that follow each other with the same material.
struct CanvasBatch
{
    bool isNestedCanvas = false; ///< the next nested canvas is drawn here, and nothing else
    int32_t material = 0;        ///< instance ID
    uint32_t firstSubBatch = 0;
    uint32_t subBatchCount = 0;
};

/// The data that a canvas is drawn with. Jobs fill it: call Sync before reading.
struct CanvasBatchOutput
{
    /// Waits for the jobs. Batches and buffers are final then, until the next batching. Main thread.
    void Sync();
    /// Lets go of everything.
    void Release();

    dynamic_array<CanvasBatch> batches{kMemRenderer};
    dynamic_array<CanvasSubBatch> subBatches{kMemRenderer}; ///< more than are used: their sheets are used again
    uint32_t usedSubBatchCount = 0;
    MinMaxAABB bounds; ///< in the canvas
    SharedObjectRef<CanvasGeometryBuffers> buffers;
    VertexChannelLayout layout; ///< of the vertices
    uint32_t vertexStride = 0;

    JobFence batchingFence;         ///< of all but the vertices
    GeometryJobFence geometryFence; ///< of the vertices
};

/// What a canvas draws, in the order of its hierarchy, and what batching makes of it.
///
///     batchData.SetHandles(handles);                          // when others have come, or changed places
///     batchData.ChangeInstruction(handle).color = color;      // whenever the renderer has changed
///     ScheduleCanvasBatching(batchData, parameters, true);    // once a frame, if anything has
///
/// Main thread only. Jobs read the instructions until the output's fence is done.
class CanvasBatchData
{
public:
    enum Flags : uint16_t
    {
        kRebatch = 2,  ///< something looks different
        kRebuild = 4,  ///< the instructions or their order have changed
        kRenumber = 8, ///< instructions were hidden, shown or removed
        kRetell = 16,  ///< with a rebuild, each renderer tells everything again, not only what has changed
        kRetellAndRebuild = kRetell | kRebuild,
        kRebatchAndRebuild = kRebatch | kRetellAndRebuild ///< as if nothing had been told yet
    };

    CanvasBatchData() = default;
    CanvasBatchData(const CanvasBatchData&) = delete;
    ~CanvasBatchData() { ClearAndFree(); }

    void Mark(Flags changes) { flags |= changes; }

    /// Sets everything that there is to draw. Handles that were there keep their instructions; all others let go of
    /// theirs.
    void SetHandles(dynamic_array<CanvasRendererHandle*> newHandles);
    /// Removes the handle's instruction, if it has one. Its place stays empty until the next rebuild.
    static void RemoveInstruction(CanvasRendererHandle& handle);
    /// Hides the instruction: the handle keeps its place, and can show it again.
    static void HideInstruction(CanvasRendererHandle& handle);
    /// Gives access to an instruction that changes. Batching looks at it again.
    CanvasRenderInstruction& ChangeInstruction(CanvasRendererHandle& handle);
    /// Waits for the jobs, and detaches all handles.
    void Clear();
    void ClearAndFree();

    dynamic_array<CanvasRendererHandle*> handles{kMemRenderer}; ///< in the order of the hierarchy; null: gone
    // These are the sums of all renderers' meshes.
    uint32_t vertexTotal = 0;
    uint32_t indexTotal = 0;
    uint16_t flags = 0;
    uint32_t destroyedTextureCount = 0; ///< when the instructions were last searched for them
    CanvasBatchOutput output;
    CanvasBatchCache* cache = nullptr; ///< what the last batching has left for the next; there when there are handles
};
