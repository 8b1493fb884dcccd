#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Files/AsyncUploadHandle.h"
#include "Runtime/Files/StreamedResource.h"
#include "Runtime/GameCode/NotificationLinks.h"
#include "Runtime/Graphics/CollisionMeshData.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Mono/ScriptingException.h"

#include <memory>
#include <span>

struct CombinedGeometry;
class CollisionMeshBaking;
class VertexFormat;
class ColorRGBA32;
class ColorRGBAf;
class Component;
class GraphicsBuffer;
class Vector4f;
struct MeshUploadRecord;
struct SubMeshParams;
struct VertexAttributeDescriptor;

// These messages go to the users of a mesh, with the mesh as parameter.
inline MessageIdentifier kOnDidModifyMesh("OnDidModifyMesh");             ///< vertices or indices
inline MessageIdentifier kOnDidModifyMeshBounds("OnDidModifyMeshBounds"); ///< only its bounds
inline MessageIdentifier kOnDidModifyMeshDelete("OnDidModifyMeshDelete", 0, "Mesh");

/// Hears from a mesh without being an object.
class MeshListener
{
public:
    virtual void OnMeshDestroyed() = 0;
    virtual void OnMeshModified() {}

protected:
    ~MeshListener() = default;

private:
    friend class Mesh;
    ListNode<MeshListener> m_MeshNode{this};
};

/// The steps that an edit leaves out. Scripts pass these bits.
enum MeshEditOptions : uint32_t
{
    kMeshEditDefault = 0,
    kMeshEditSkipIndexChecks = 1,
    kMeshEditKeepBoneBounds = 2,
    kMeshEditSilent = 4, ///< users don't hear of it
    kMeshEditKeepBounds = 8
};

/// Options of Mesh::SetIndicesWithOptions.
enum SetIndicesOptions : uint32_t
{
    kSetIndices16Bit = 1, ///< the given indices have 16 bits
    kSetIndicesSizeOnly = 8,
    kSetIndicesWholeMesh = 16, ///< sub-mesh 0 gets the mesh's vertices and bounds
    kSetIndicesKeepBounds = 32,
    kSetIndicesUnchecked = 64
};

/// Triangles, lines or points as an asset, from a file or from scripts.
///
///     mesh.SetVertices(positions, 3);
///     const uint32_t triangle[] = {0, 1, 2};
///     mesh.SetIndices(triangle, 3, 0, kPrimitiveTriangles);
///
/// The geometry itself lies in a SharedMeshData, and its buffers on the graphics device in a SharedMeshRenderingData.
/// Renderers and jobs hold references to both, and so go on with what they have when the mesh is edited: before it
/// writes, the mesh makes sure that it is the only one (UnshareMeshData). The device gets to know of edits when
/// somebody next draws the mesh.
///
/// Main thread only. Most operations stand in the source file of their subject, in Runtime/Graphics/Mesh/.
class Mesh : public NamedObject
{
    DECLARE_NATIVE_CLASS(Mesh, NamedObject, 43)
    DECLARE_OBJECT_TRANSFER()

public:
    Mesh(MemLabelId label, ObjectCreationMode mode);

    /// Makes a mesh like one that a script makes: empty, and ready.
    static Mesh* Create();

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override;
    size_t GetRuntimeMemorySize() const override;

    // --- The records ---

    const SharedMeshData& GetSharedMeshData() const { return *m_SharedData; }
    const SharedMeshRenderingData& GetSharedMeshRenderingData() const { return *m_RenderingData; }
    // The caller gets a reference.
    SharedMeshData* AcquireSharedMeshData() const;
    SharedMeshRenderingData* AcquireSharedMeshRenderingData() const;
    /// Uses geometry that was built elsewhere from now on, and takes a reference to it.
    void SetSharedMeshData(SharedMeshData& data);
    /// Does the same for a mesh that was made of others, whose bones and texture coordinates it has.
    void TakeCombinedGeometry(const CombinedGeometry& geometry, std::span<const Mesh* const> sources);
    /// Call it before every edit. If others hold the old geometry, they keep it, and the mesh goes on with a copy.
    SharedMeshData& UnshareMeshData();

    uint32_t GetVertexCount() const { return m_SharedData->vertices.GetVertexCount(); }
    uint32_t GetAvailableChannels() const { return m_SharedData->vertices.GetChannelMask(); }
    MeshIndexFormat GetIndexFormat() const { return m_SharedData->indexFormat; }
    uint32_t GetTotalIndexCount() const { return uint32_t(m_SharedData->GetIndexCount()); }
    uint32_t GetSubMeshCount() const { return uint32_t(m_SharedData->subMeshes.size()); }
    /// Whether the vertices and indices are still here, and not only on the graphics device.
    bool CanAccess() const { return m_IsReadable; }
    /// Keeps the indices in memory, even when nobody may read them any more.
    void SetKeepsIndices(bool keeps) { m_KeepIndices = keeps; }
    /// The number is the same for all who draw this mesh, and for no other. 0 before it has awoken.
    uint32_t GetMeshID() const { return m_MeshID; }
    CollisionMeshData& GetCollisionMeshData() { return m_CollisionMeshData; }
    /// The work that still makes the collision meshes, after a large mesh was read. To awake, the mesh waits for it.
    /// May be null.
    const std::shared_ptr<CollisionMeshBaking>& GetBaking() const { return m_Baking; }

    // --- Who hears of changes ---

    /// Objects that draw the mesh or depend on it attach a node here, and get the messages above.
    NotificationLinks& GetUsers() { return m_Users; }
    /// The listener hears from the mesh until one of them dies.
    void AddListener(MeshListener& listener) { m_Listeners.PushBack(listener.m_MeshNode); }

    /// Call it after an edit: the buffers are out of date, and users hear of it.
    void SetChannelsDirty(uint32_t channels, bool indicesChanged, uint32_t options = kMeshEditDefault);
    static constexpr bool kSameIndices = false, kIndicesChanged = true;
    /// Tells users to look again, though nothing has changed here.
    void MarkModified();
    /// Tells the device that the buffers will be written often.
    void MarkDynamic();
    // Until ResumeNotifications, nobody hears anything.
    void SuspendNotifications() { m_State |= kNotificationsSuspended; }
    void ResumeNotifications();

    // --- Drawing and upload (MeshUpload.cpp, MeshStreaming.cpp) ---

    /// Gives all that a draw of the mesh needs, with the streams of up to two others behind its own. Returns false when
    /// it has no buffers. The caller takes references if it keeps the data.
    bool GetDrawData(DrawMeshData& data, Mesh* additional = nullptr, Mesh* secondAdditional = nullptr);
    /// Returns false, with an error, when there are too many streams: then the list has those that fit.
    bool GetMeshBuffers(MeshDrawBufferList& buffers, const Mesh* additional = nullptr);
    bool GetMeshBuffersWithAdditionalStreams(MeshDrawBufferList& buffers, const Mesh* first, const Mesh* second);
    /// Returns null before the first upload.
    const VertexFormat* GetVertexFormat() const { return m_VertexFormat; }
    bool HasPendingChanges() const { return (m_State & (kVerticesDirty | kIndicesDirty)) != 0; }
    /// Brings the device's buffers up to date. A mesh with infinite bounds loses its vertices, with an error.
    void CreateMesh();
    /// Uploads the mesh at once. The bytes in memory go when nobody is to read them any more.
    void UploadMeshData(bool markNoLongerReadable);
    /// Converts the vertices to formats that the device can read.
    void ConvertToDeviceVertexFormats();
    // GfxBufferTarget bits besides the usual ones.
    void SetVertexBufferTarget(uint32_t target);
    void SetIndexBufferTarget(uint32_t target);
    // These let compute shaders use the buffer.
    void AddVertexBufferComputeTarget();
    void AddIndexBufferComputeTarget();
    /// The upload of vertices that are on their way from a resource file to the graphics device.
    AsyncUploadHandle GetUploadHandle() const;

    // --- Layout (MeshGeometry.cpp, OptimizeMesh.cpp) ---

    /// Leaves exactly these channels. Those that are new, or in `changedFormats`, get the given formats. What new
    /// vertices and channels hold is for the caller to say.
    void ResizeVertices(uint32_t vertexCount, uint32_t channels, uint32_t changedFormats = 0,
                        const VertexAttributeFormats& formats = kDefaultVertexChannelFormats);
    void ResizeVertices(uint32_t vertexCount, uint32_t channels, uint32_t changedFormats,
                        const VertexAttributeFormats& formats, const VertexChannelOrder& order);
    // For callers that have unshared the geometry, and mark it dirty themselves.
    void FormatVertices(uint32_t channels, const VertexAttributeFormats& formats = kDefaultVertexChannelFormats);
    void RemoveVertexChannels(uint32_t channels);

    /// Vertex i becomes a copy of the old vertex oldPlaces[i]; newPlaces leads from the old numbers to the new ones.
    /// The caller changes the indices.
    void ReorderVertices(const dynamic_array<uint32_t>& oldPlaces, const dynamic_array<uint32_t>& newPlaces);

    /// Without `keepLayout`, the channels go as well.
    void Clear(bool keepLayout);
    void ClearBlendShapes();
    void SetSubMeshCount(uint32_t count, bool recalculateBounds);
    BlendShapeData& GetWritableBlendShapeData();
    void RecalculateNormals(uint32_t options = kMeshEditDefault);
    void RecalculateTangents(uint32_t options = kMeshEditDefault);

    /// Finds a triangle by its number, which counts through all sub-meshes. Returns false when there is none.
    bool GetTriangle(uint32_t triangle, uint32_t (&vertices)[3]) const;
    /// Appends the corners of all triangles, also of those in strips and quads. Triangles whose vertices don't exist
    /// are left out.
    void CollectTriangles(dynamic_array<uint32_t>& triangles) const;
    bool IndicesFitVertexCount(uint32_t vertexCount) const;
    /// Whether the sub-meshes lie in the index buffer one after the other.
    bool ValidateSubMeshIndices() const;

    // These write into arrays with room for all vertices.
    void ExtractChannelToArray(uint32_t channel, VertexAttributeFormat format, uint32_t dimension, void* out) const;
    void ExtractVertexArray(Vector3f* out) const { ExtractChannelToArray(kChannelPosition, kVertexFloat, 3, out); }
    void ExtractColorArray(ColorRGBA32* out) const { ExtractChannelToArray(kChannelColor, kVertexUNorm8, 4, out); }
    void ExtractColorArrayConverting(ColorRGBAf* out) const
    {
        ExtractChannelToArray(kChannelColor, kVertexFloat, 4, out);
    }
    void ExtractUvArray(uint32_t set, float* out, uint32_t dimension) const
    {
        ExtractChannelToArray(kChannelTexCoord0 + set, kVertexFloat, dimension, out);
    }

    // --- Bounds (MeshBounds.cpp) ---

    const AABB& GetLocalBounds() const { return m_LocalAABB; }
    void SetBounds(const AABB& bounds);
    void RecalculateBounds(uint32_t options = kMeshEditDefault);
    void RecalculateSubMeshBounds(uint32_t subMesh, uint32_t options = kMeshEditDefault);
    /// Returns the first vertex.
    uint32_t RecalculateSubMeshVertexRange(uint32_t subMesh);

    /// How large the mesh is, compared with its texture coordinates, for texture streaming. There are sets 0 and 1.
    float GetUVDistributionMetric(int32_t uvSet) const;
    void SetUVDistributionMetric(int32_t uvSet, float metric);
    void RecalculateUVDistributionMetric(int32_t uvSet, float areaThreshold);
    void RecalculateUVDistributionMetrics(float areaThreshold);

    // --- Vertices (MeshAttributes.cpp). No data removes the channel. ---

    void SetVertices(const Vector3f* positions, size_t count, uint32_t options = kMeshEditDefault);
    void SetNormals(const Vector3f* normals, size_t count, uint32_t options = kMeshEditDefault);
    void SetTangents(const Vector4f* tangents, size_t count, uint32_t options = kMeshEditDefault);
    void SetColors(const ColorRGBAf* colors, size_t count, uint32_t options = kMeshEditDefault);
    void SetColors32(const ColorRGBA32* colors, size_t count, uint32_t options = kMeshEditDefault);
    void SetUv(int32_t set, const float* coordinates, int32_t dimension, size_t count,
               uint32_t options = kMeshEditDefault);
    /// Writes bytes into one stream, as they are.
    void SetVertexData(const void* source, size_t elementSize, size_t count, size_t firstElement, uint32_t stream,
                       uint32_t options = kMeshEditDefault);
    void SetVertexBufferParams(uint32_t vertexCount, const VertexAttributeDescriptor* attributes, size_t attributeCount,
                               ScriptingExceptionPtr* exception);
    void PrintErrorCantAccessChannel(uint32_t channel) const;

    // --- Indices and sub-meshes (MeshIndexEditing.cpp) ---

    // Returns false, with an error, when something does not fit.
    bool SetIndices(const uint32_t* indices, size_t count, uint32_t subMesh, GfxPrimitiveType topology,
                    bool calculateBounds = true, uint32_t baseVertex = 0);
    bool SetIndices(const uint16_t* indices, size_t count, uint32_t subMesh, GfxPrimitiveType topology,
                    bool calculateBounds = true, uint32_t baseVertex = 0);
    bool SetIndicesWithOptions(const void* indices, size_t count, uint32_t subMesh, GfxPrimitiveType topology,
                               uint32_t options, uint32_t baseVertex = 0, size_t reserveCount = 0);
    /// Writes indices without checks, and without telling anybody.
    void SetIndexData(uint32_t subMesh, size_t count, const void* indices, GfxPrimitiveType topology, uint32_t options,
                      size_t reserveCount = 0);
    /// A change of the format drops all indices.
    void SetIndexFormat(MeshIndexFormat format);
    void ResizeIndexBuffer(size_t indexCount);
    void SetIndexBufferParams(size_t indexCount, MeshIndexFormat format, ScriptingExceptionPtr* exception);
    void SetIndexBufferData(const void* source, size_t count, size_t firstElement, size_t elementSize, uint32_t options,
                            ScriptingExceptionPtr* exception);

    void GetTriangles(dynamic_array<uint32_t>& triangles, uint32_t subMesh, bool applyBaseVertex) const;
    void GetAllTriangles(dynamic_array<uint32_t>& triangles) const;
    void GetIndices(dynamic_array<uint32_t>& indices, uint32_t subMesh, bool applyBaseVertex) const;
    uint32_t GetTrianglesCount(uint32_t subMesh) const;

    void SetSubMesh(int32_t subMesh, const SubMeshParams& params, uint32_t options, ScriptingExceptionPtr* exception);
    void SetSubMeshes(const SubMeshParams* params, size_t start, size_t count, uint32_t options,
                      ScriptingExceptionPtr* exception);

    // --- Bones (MeshBoneWeights.cpp) ---

    /// The most bones that any vertex has: 0, 1, 2, 4, or SharedMeshData::kVariableBoneCount for more.
    uint32_t GetBonesPerVertex() const;
    /// Takes any number of bones for each vertex; `weights` holds them one after the other. Returns false, with an
    /// error, when something does not fit. With no vertices, the mesh loses its bones.
    bool SetBoneWeights(const uint8_t* bonesPerVertex, size_t vertexCount, const BoneWeight1* weights,
                        size_t weightCount);
    bool SetBoneWeights4(const BoneWeights4* weights, size_t vertexCount);
    // The bones that weigh anything, in the form in which scripts set them.
    const dynamic_array<uint8_t>& GetBonesPerVertexArray();
    const dynamic_array<BoneWeight1>& GetAllBoneWeightsArray();
    /// How many bones a vertex has in the device's buffer. 0, with an error, when it holds other things, too.
    uint32_t GetBoneWeightBufferLayout() const;
    GraphicsBuffer* GetBoneWeightBuffer(int32_t bonesPerVertex, ScriptingExceptionPtr* exception);
    /// The device's own buffer. Null without bones.
    GfxBuffer* GetBoneWeightGfxBuffer(uint32_t bonesPerVertex);

    void SetBindposes(const Matrix4x4f* bindPoses, size_t count);
    // The CRC-32 of the paths of the bones' transforms, for animators that know bones by these. Set by who has made the
    // mesh; 0, and none, when nobody has.
    void SetBoneNameHashes(const dynamic_array<uint32_t>& bones, uint32_t rootBone);
    const dynamic_array<uint32_t>& GetBoneNameHashes() const { return m_BoneNameHashes; }
    uint32_t GetRootBoneNameHash() const { return m_RootBoneNameHash; }
    /// For each bone, the box around what it moves, in the space of its bind pose. Empty, with an error, when bones and
    /// bind poses don't match. Jobs may only ask when the boxes are known already.
    const dynamic_array<MinMaxAABB>& GetBonesAABB();
    bool IsBonesAABBKnown() const { return m_BonesAABB.size() == m_SharedData->bindPoses.size(); }
    static constexpr int32_t kHasNegativeBoneIndex = -2;
    /// Returns 0 without bones.
    int32_t GetMaxBoneIndex();
    bool BoneIndicesWithinRange(uint32_t boneCount)
    {
        return GetMaxBoneIndex() >= 0 && uint32_t(GetMaxBoneIndex()) < boneCount;
    }
    /// Without checks: for callers that have unshared the geometry, and mark it dirty themselves.
    void WriteBoneWeights4(const BoneWeights4* weights);
    /// Drops derived data, after bones or their number have changed.
    void DropSkinCaches();

    // --- Blend shapes (MeshBlendShapes.cpp). Numbers are those of shapes, and of the frames in each. ---

    uint32_t GetBlendShapeCount() const { return uint32_t(m_SharedData->blendShapes.channels.size()); }
    /// The frame, or null with an exception.
    const MeshBlendShape* FindBlendShapeFrame(int32_t shape, int32_t frame, ScriptingExceptionPtr* exception) const;
    /// Finds how a frame moves all vertices. Arrays that are not wanted have no data.
    void GetBlendShapeFrameVertices(int32_t shape, int32_t frame, std::span<Vector3f> vertices,
                                    std::span<Vector3f> normals, std::span<Vector3f> tangents,
                                    ScriptingExceptionPtr* exception) const;
    /// Adds a frame to a new shape, or to the last one, with a greater weight than its frames before. Normals and
    /// tangents may have no data.
    void AddBlendShapeFrame(core::string_ref name, float weight, std::span<const Vector3f> vertices,
                            std::span<const Vector3f> normals, std::span<const Vector3f> tangents,
                            ScriptingExceptionPtr* exception);
    GraphicsBuffer* GetBlendShapeBuffer(int32_t layout, ScriptingExceptionPtr* exception);
    /// The device's own buffer, of BlendShapeVertex records. Null when no vertex moves.
    GfxBuffer* GetBlendShapeGfxBuffer();

    // --- Snapshots (MeshSnapshots.cpp) ---

    /// Takes over a record that a script has filled, if its indices are good.
    void ApplyMeshData(SharedMeshData& data, uint32_t options, ScriptingExceptionPtr* exception);
    /// A stream of -1 stands for the index buffer. Null, with an exception, when there is none.
    GraphicsBuffer* GetGraphicsBuffer(int32_t stream, ScriptingExceptionPtr* exception);

protected:
    ~Mesh() override;

private:
    enum State : uint8_t
    {
        kVerticesDirty = 1,
        kIndicesDirty = 2,
        kDynamic = 4,
        kClearing = 16, ///< holds messages back
        kNotificationsSuspended = 32
    };

    void ReportChange();
    void SendToUsers(const MessageIdentifier& message);
    void NotifyBoundsChanged();
    SharedMeshRenderingData& UnshareMeshRenderingData();
    void UploadBuffers(GfxDevice& device);
    void DropUploadedData();
    void DropDamagedGeometry();
    VertexChannelOrder ChooseChannelOrder(uint32_t channels) const;
    void WarnIfTooLarge() const;
    template <class T>
    void SetChannel(uint32_t channel, const T* values, size_t count, VertexAttributeFormats::Attribute attribute,
                    uint32_t options);
    void UpdateBonesAABB();
    void BuildBoneWeight1Lists();
    void WriteBoneStream(const void* weights, size_t size);
    template <class TransferFunction>
    void TransferGeometry(TransferFunction& transfer);
    template <class TransferFunction>
    void TransferCollisionMeshes(TransferFunction& transfer);
    void FinishStreamedUpload();
    void DropStreamedUpload();

    SharedMeshData* m_SharedData;
    SharedMeshRenderingData* m_RenderingData;
    const VertexFormat* m_VertexFormat = nullptr;
    BlendShapeGPUBuffers m_BlendShapeBuffers;
    BoneWeightGPUBuffers m_BoneWeightBuffers;
    uint8_t m_MeshCompression = 0; ///< 0 to 3
    bool m_IsReadable = true;
    bool m_KeepVertices = false; ///< also when nobody may read them, and the indices with them
    bool m_KeepIndices = false;
    uint8_t m_State = kVerticesDirty | kIndicesDirty;
    AABB m_LocalAABB = AABB::kZero;
    dynamic_array<MinMaxAABB> m_BonesAABB; ///< empty until somebody asks
    int32_t m_MaxBoneIndex = -1;           ///< -1 until somebody asks
    dynamic_array<uint8_t> m_BonesPerVertex;
    dynamic_array<BoneWeight1> m_AllBoneWeights;
    dynamic_array<uint32_t> m_BoneNameHashes;
    uint32_t m_RootBoneNameHash = 0;
    CollisionMeshData m_CollisionMeshData;
    uint32_t m_MeshUsageFlags = 0; ///< CollisionMeshData::UsageFlags
    uint32_t m_MeshID = 0;
    NotificationLinks m_Users{*this};
    IntrusiveList<MeshListener> m_Listeners;
    int32_t m_OwnerID = 0; ///< the component for which it was instantiated
    MeshUploadRecord* m_Upload = nullptr;
    StreamingInfo m_StreamData; ///< where the vertices are, if not here
    float m_MeshMetrics[2] = {1, 1};
    std::shared_ptr<CollisionMeshBaking> m_Baking; ///< stays, since a loading thread may look at it at any time

    friend Mesh* GetInstantiatedMesh(Mesh* mesh, Component& owner);
};

/// Returns a mesh that only this owner has: the given one if it is that already, else a copy.
Mesh* GetInstantiatedMesh(Mesh* mesh, Component& owner);

// Returns a number for geometry that is no Mesh. No mesh has the same one, and it is never 0.
uint32_t AllocateMeshID();
void ReleaseMeshID(uint32_t id);
