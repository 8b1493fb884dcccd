#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

#include <span>

namespace QuarnEngine
{

enum class MeshTopology : int32_t
{
    kTriangles = 0,
    kQuads = 2,
    kLines = 3,
    kLineStrip = 4,
    kPoints = 5,
};

/// The four bones that move a vertex. Their weights add up to 1.
struct BoneWeight
{
    float weights[4] = {};
    int32_t bones[4] = {};
};

struct CombineInstance;

/// Triangles, lines or points, for MeshFilters to show:
///
///     const Vector3 corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
///     const int32_t triangle[] = {0, 1, 2};
///     auto* sail = New<Mesh>("Sail");
///     sail->SetVertices(corners);
///     sail->SetTriangles(triangle);
///     sail->RecalculateNormals();
///     New<GameObject>("Boat")->AddComponent<MeshFilter>()->SetSharedMesh(sail);
///
/// The positions say how many vertices there are: set them first.
struct Mesh : Object
{
    Mesh() {}
    explicit Mesh(std::string_view name)
    {
        CallEngine<"QuarnEngine.Mesh::Internal_Create">(this);
        SetName(name);
    }

    int32_t GetVertexCount() { return CallEngine<"QuarnEngine.Mesh::get_vertexCount", int32_t>(this); }
    /// Returns false if only the graphics device still has the vertices.
    bool IsReadable() { return CallEngine<"QuarnEngine.Mesh::get_isReadable", bool>(this); }

    // These take a value for each vertex, or none.
    void SetVertices(std::span<const Vector3> positions) { SetChannel(kPosition, kFloat, positions); }
    void SetNormals(std::span<const Vector3> normals) { SetChannel(kNormal, kFloat, normals); }
    void SetTangents(std::span<const Vector4> tangents) { SetChannel(kTangent, kFloat, tangents); }
    void SetColors(std::span<const Color> colors) { SetChannel(kColor, kFloat, colors); }
    void SetColors(std::span<const Color32> colors) { SetChannel(kColor, kUNorm8, colors); }
    /// Sets texture coordinates. There are eight sets of them.
    void SetUVs(int32_t set, std::span<const Vector2> uvs) { SetChannel(kTexCoord0 + set, kFloat, uvs); }

    // These return an empty array for what the mesh doesn't have.
    Array<Vector3>* GetVertices() { return GetChannel<Vector3>(kPosition, kFloat); }
    Array<Vector3>* GetNormals() { return GetChannel<Vector3>(kNormal, kFloat); }
    Array<Vector4>* GetTangents() { return GetChannel<Vector4>(kTangent, kFloat); }
    Array<Color>* GetColors() { return GetChannel<Color>(kColor, kFloat); }
    Array<Vector2>* GetUVs(int32_t set) { return GetChannel<Vector2>(kTexCoord0 + set, kFloat); }

    /// Sub-meshes are parts of a mesh. Each is drawn with a material of its own.
    int32_t GetSubMeshCount() { return CallEngine<"QuarnEngine.Mesh::get_subMeshCount", int32_t>(this); }
    void SetSubMeshCount(int32_t count) { CallEngine<"QuarnEngine.Mesh::set_subMeshCount">(this, count); }
    /// Sets triangles. Each has three vertices, clockwise as seen from its front.
    void SetTriangles(std::span<const int32_t> vertices, int32_t subMesh = 0)
    {
        SetIndices(vertices, MeshTopology::kTriangles, subMesh);
    }
    void SetIndices(std::span<const int32_t> vertices, MeshTopology topology, int32_t subMesh = 0)
    {
        const int32_t format = 1, start = 0, baseVertex = 0;
        const bool findBounds = true;
        CallEngine<"QuarnEngine.Mesh::SetIndicesNativeArrayImpl">(
            this, subMesh, topology, format, vertices.data(), start, int32_t(vertices.size()), findBounds, baseVertex);
    }
    Array<int32_t>* GetTriangles(int32_t subMesh = 0)
    {
        return CallEngine<"QuarnEngine.Mesh::GetTrianglesImpl", Array<int32_t>*>(this, subMesh, true);
    }
    /// Sets whether each index has 32 bits, which meshes with more than 65,535 vertices need. Call it before you set
    /// indices.
    void SetLargeIndices(bool large) { CallEngine<"QuarnEngine.Mesh::set_indexFormat">(this, int32_t(large)); }

    Bounds GetBounds() { return CallEngine<"QuarnEngine.Mesh::get_bounds_Injected", Bounds>(this); }
    void SetBounds(const Bounds& bounds) { CallEngine<"QuarnEngine.Mesh::set_bounds_Injected">(this, bounds); }
    void RecalculateBounds() { CallEngine<"QuarnEngine.Mesh::RecalculateBoundsImpl">(this, 0); }
    void RecalculateNormals() { CallEngine<"QuarnEngine.Mesh::RecalculateNormalsImpl">(this, 0); }
    /// Computes the tangents from the normals and the first texture coordinates.
    void RecalculateTangents() { CallEngine<"QuarnEngine.Mesh::RecalculateTangentsImpl">(this, 0); }

    /// Removes all vertices and triangles. With `keepLayout`, their channels stay for others of the same kind.
    void Clear(bool keepLayout = true) { CallEngine<"QuarnEngine.Mesh::ClearImpl">(this, keepLayout); }
    /// Makes this mesh what the parts are together. Unless they are merged, each is a sub-mesh. For more than 65,535
    /// vertices, call SetLargeIndices before.
    void CombineMeshes(Array<CombineInstance>* parts, bool mergeSubMeshes = true)
    {
        constexpr bool kUseMatrices = true, kHasLightmapData = false;
        CallEngine<"QuarnEngine.Mesh::CombineMeshesImpl">(this, parts, mergeSubMeshes, kUseMatrices, kHasLightmapData);
    }
    /// Call this for meshes that change in most frames.
    void MarkDynamic() { CallEngine<"QuarnEngine.Mesh::MarkDynamicImpl">(this); }
    /// Sends the mesh to the graphics device now, not at the first draw. Scripts that won't read it again can save its
    /// memory.
    void UploadMeshData(bool markNoLongerReadable)
    {
        CallEngine<"QuarnEngine.Mesh::UploadMeshDataImpl">(this, markNoLongerReadable);
    }

    // There is one for each vertex.
    void SetBoneWeights(Array<BoneWeight>* weights)
    {
        CallEngine<"QuarnEngine.Mesh::SetBoneWeightsImpl">(this, weights);
    }
    Array<BoneWeight>* GetBoneWeights()
    {
        return CallEngine<"QuarnEngine.Mesh::GetBoneWeightsImpl", Array<BoneWeight>*>(this);
    }
    /// The matrices that take the mesh's space into that of each bone.
    void SetBindPoses(Array<Matrix4x4>* poses) { CallEngine<"QuarnEngine.Mesh::set_bindposes">(this, poses); }

    int32_t GetBlendShapeCount() { return CallEngine<"QuarnEngine.Mesh::get_blendShapeCount", int32_t>(this); }
    /// Adds a frame of a blend shape: how far each vertex moves at the given weight. Normals and tangents may be null.
    /// Further frames of the shape have to follow at once, with growing weights.
    void AddBlendShapeFrame(std::string_view shape, float weight, Array<Vector3>* vertices,
                            Array<Vector3>* normals = nullptr, Array<Vector3>* tangents = nullptr)
    {
        CallEngine<"QuarnEngine.Mesh::AddBlendShapeFrame">(this, shape, weight, vertices, normals, tangents);
    }

private:
    enum Channel : int32_t
    {
        kPosition,
        kNormal,
        kTangent,
        kColor,
        kTexCoord0
    };
    enum Format : int32_t
    {
        kFloat = 0,
        kUNorm8 = 2
    };

    template <class T>
    static constexpr int32_t kDimension = sizeof(T) / (std::is_same_v<T, Color32> ? 1 : 4);

    /// Returns whether the mesh is readable. If it isn't, the log says so.
    bool CheckAccess(int32_t channel)
    {
        const bool isReadable = IsReadable();
        if (!isReadable)
            CallEngine<"QuarnEngine.Mesh::PrintErrorCantAccessChannel">(this, channel);
        return isReadable;
    }
    template <class T>
    void SetChannel(int32_t channel, Format format, std::span<const T> values)
    {
        if (!CheckAccess(channel))
            return;
        const auto count = int32_t(values.size());
        CallEngine<"QuarnEngine.Mesh::SetNativeArrayForChannelImpl">(this, channel, format, kDimension<T>,
                                                                     values.data(), count, 0, count, 0);
    }
    template <class T>
    Array<T>* GetChannel(int32_t channel, Format format)
    {
        if (!CheckAccess(channel) || !CallEngine<"QuarnEngine.Mesh::HasVertexAttribute", bool>(this, channel))
            return Array<T>::New(0);
        return CallEngine<"QuarnEngine.Mesh::GetAllocArrayFromChannelImpl", Array<T>*>(this, channel, format,
                                                                                       kDimension<T>);
    }
};

/// A part of a combined mesh:
///
///     house->CombineMeshes(Array<CombineInstance>::New({{wall, wallPlace}, {roof, roofPlace}}));
struct CombineInstance
{
    CombineInstance() = default;
    CombineInstance(Mesh* mesh, const Matrix4x4& place, int32_t part = 0)
        : meshID(mesh->GetInstanceID()), subMesh(part), transform(place)
    {
    }

    int32_t meshID = 0;
    int32_t subMesh = 0;
    Matrix4x4 transform;
    Vector4 lightmapScaleOffset, realtimeLightmapScaleOffset;
};

} // namespace QuarnEngine
