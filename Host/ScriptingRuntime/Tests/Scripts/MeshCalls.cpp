#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

#include <algorithm>

using namespace QuarnEngine;

namespace
{
constexpr Vector3 kCorners[] = {{0, 0, 0}, {0, 2, 0}, {2, 2, 0}, {2, 0, 0}};
constexpr int32_t kTriangles[] = {0, 1, 2, 0, 2, 3};

Mesh* MakeSquare()
{
    auto* square = New<Mesh>("Square");
    square->SetVertices(kCorners);
    square->SetTriangles(kTriangles);
    return square;
}

template <class T, class U>
bool AreEqual(Array<T>* a, U&& b)
{
    return std::equal(a->begin(), a->end(), std::begin(b), std::end(b));
}

void CheckGeometry()
{
    Mesh* square = MakeSquare();
    Expect(square->GetName() == "Square" && square->GetVertexCount() == 4 && square->IsReadable());
    Expect(AreEqual(square->GetVertices(), kCorners) && AreEqual(square->GetTriangles(), kTriangles));
    Expect(square->GetBounds().center == Vector3{1, 1, 0} && square->GetBounds().extents == Vector3{1, 1, 0});

    Expect(square->GetNormals()->Length() == 0 && square->GetColors()->Length() == 0);
    square->RecalculateNormals();
    Expect((*square->GetNormals())[3] == Vector3{0, 0, -1});
    const Color32 colors[4] = {{255, 0, 0, 255}};
    square->SetColors(colors);
    Expect((*square->GetColors())[0].r == 1 && (*square->GetColors())[1].r == 0);
    const Vector2 uvs[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
    square->SetUVs(5, uvs);
    Expect((*square->GetUVs(5))[2].x == 1);

    const int32_t outline[] = {0, 1, 2, 3, 0};
    square->SetSubMeshCount(2);
    square->SetIndices(outline, MeshTopology::kLineStrip, 1);
    Expect(CallEngine<"QuarnEngine.Mesh::GetIndexStartImpl", int32_t>(square, 1) == 6);
    Expect(CallEngine<"QuarnEngine.Mesh::GetIndexCountImpl", int32_t>(square, 1) == 5);

    auto* filter = New<GameObject>("Window")->AddComponent<MeshFilter>();
    filter->SetSharedMesh(square);
    Expect(filter->GetSharedMesh() == square);
    Mesh* own = filter->GetMesh();
    own->Clear();
    Expect(own != square && own->GetVertexCount() == 0 && square->GetVertexCount() == 4);

    Matrix4x4 above;
    above.m[13] = 2;
    auto* tower = New<Mesh>("Tower");
    for (const bool merges : {true, false})
    {
        tower->CombineMeshes(Array<CombineInstance>::New({{square, {}}, {square, above}}), merges);
        Expect(tower->GetVertexCount() == 8 && tower->GetBounds().extents == Vector3{1, 2, 0});
        Expect(tower->GetSubMeshCount() == (merges ? 1 : 2));
    }

    Object::DestroyImmediate(square);
    ExpectThrows<System::NullReferenceException>([=] { square->GetVertexCount(); });
}

void CheckBonesAndShapes()
{
    Mesh* flag = MakeSquare();
    auto* weights = Array<BoneWeight>::New(4);
    for (BoneWeight& weight : *weights)
        weight = {{0.75F, 0.25F}, {1, 0}};
    flag->SetBoneWeights(weights);
    flag->SetBindPoses(Array<Matrix4x4>::New(2));
    Array<BoneWeight>* stored = flag->GetBoneWeights();
    Expect(stored->Length() == 4 && (*stored)[3].weights[0] == 0.75F && (*stored)[3].bones[0] == 1);
    Expect(CallEngine<"QuarnEngine.Mesh::GetAllBoneWeightsArraySize", int32_t>(flag) == 8);

    auto* wind = Array<Vector3>::New({{}, {}, {0, 0, 1}, {0, 0, 1}});
    flag->AddBlendShapeFrame("wind", 50, wind);
    flag->AddBlendShapeFrame("wind", 100, wind, wind);
    Expect(flag->GetBlendShapeCount() == 1);
    Expect(CallEngine<"QuarnEngine.Mesh::GetBlendShapeIndex", int32_t>(flag, "wind") == 0);
    Expect(CallEngine<"QuarnEngine.Mesh::GetBlendShapeFrameWeight", float>(flag, 0, 1) == 100);
    auto* moved = Array<Vector3>::New(4);
    Array<Vector3>* const nothing = nullptr;
    CallEngine<"QuarnEngine.Mesh::GetBlendShapeFrameVertices">(flag, 0, 1, moved, nothing, nothing);
    Expect(AreEqual(moved, *wind));
    ExpectThrows<System::ArgumentException>([=] { flag->AddBlendShapeFrame("wind", 100, wind); });
    ExpectThrows<System::ArgumentException>([=] { flag->AddBlendShapeFrame("rain", 100, Array<Vector3>::New(3)); });
}

struct VertexAttributeDescriptor
{
    int32_t attribute, format, dimension, stream;
};

struct SubMesh
{
    Bounds bounds;
    int32_t topology = 0, indexStart = 0, indexCount = 3, baseVertex = 0, firstVertex = 0, vertexCount = 0;
};

/// Fills the buffers of a mesh as the graphics device has them.
void CheckBuffers()
{
    auto* square = New<Mesh>("Square");
    constexpr int32_t kCount = 4, kShort = 0;
    constexpr uint32_t kNoFlags = 0;
    const VertexAttributeDescriptor attributes[] = {{0, 0, 3, 0}, {4, 0, 2, 1}}; // texture coordinates of their own
    CallEngine<"QuarnEngine.Mesh::SetVertexBufferParamsFromPtr">(square, kCount, &attributes[0], 2);
    const auto fill = [=]<class T>(int32_t stream, std::initializer_list<T> values, int32_t first)
    {
        CallEngine<"QuarnEngine.Mesh::InternalSetVertexBufferDataFromArray">(square, stream, Array<T>::New(values),
                                                                             first, 0, int32_t(values.size()) - first,
                                                                             int32_t(sizeof(T)), kNoFlags);
    };
    fill(0, {kCorners[0], kCorners[1], kCorners[2], kCorners[3]}, 0);
    fill(1, {Vector2{1, 2}, Vector2{3, 4}, Vector2{5, 6}}, 1);
    Expect(AreEqual(square->GetVertices(), kCorners));
    Expect((*square->GetUVs(0))[1] == Vector2{5, 6} && (*square->GetUVs(0))[2] == Vector2{});

    CallEngine<"QuarnEngine.Mesh::SetIndexBufferParams">(square, 6, kShort);
    CallEngine<"QuarnEngine.Mesh::InternalSetIndexBufferDataFromArray">(
        square, Array<uint16_t>::New({0, 1, 2, 0, 2, 3}), 0, 0, 6, int32_t(sizeof(uint16_t)), kNoFlags);
    const SubMesh halves[] = {{}, {.indexStart = 3}};
    CallEngine<"QuarnEngine.Mesh::SetAllSubMeshesAtOnceFromNativeArray">(square, &halves[0], 0, 2, kNoFlags);
    Expect(AreEqual(square->GetTriangles(1), std::span(kTriangles).subspan(3)));
    Expect(square->GetBounds().extents == Vector3{1, 1, 0});
}

/// Reads and writes meshes through MeshData, as jobs do.
void CheckMeshData()
{
    Mesh* square = MakeSquare();
    void* before;
    CallEngine<"QuarnEngine.Mesh/MeshDataArray::AcquireReadOnlyMeshData", void*>(square, &before);

    void* data;
    CallEngine<"QuarnEngine.Mesh/MeshDataArray::CreateNewMeshDatas">(&data, 1);
    const VertexAttributeDescriptor position = {0, 0, 3, 0};
    CallEngine<"QuarnEngine.Mesh/MeshData::SetVertexBufferParamsFromPtr">(data, 3, &position, 1);
    std::copy_n(kCorners, 3, CallEngine<"QuarnEngine.Mesh/MeshData::GetVertexDataPtr", Vector3*>(data, 0));
    CallEngine<"QuarnEngine.Mesh/MeshData::SetIndexBufferParamsImpl">(data, 3, 0);
    auto* indices = CallEngine<"QuarnEngine.Mesh/MeshData::GetIndexDataPtr", uint16_t*>(data);
    std::copy_n(kTriangles, 3, indices);
    indices[2] = 3; // there is no such vertex

    CallEngine<"QuarnEngine.Mesh/MeshData::SetSubMeshCount">(data, 1);
    const auto setSubMesh = [=]
    { CallEngine<"QuarnEngine.Mesh/MeshData::SetSubMeshImpl_Injected">(data, 0, SubMesh(), 0); };
    const auto apply = [=] { CallEngine<"QuarnEngine.Mesh/MeshDataArray::ApplyToMeshImpl">(square, data, 0); };
    ExpectThrows<System::ArgumentException>(setSubMesh);
    ExpectThrows<System::ArgumentException>(apply);
    Expect(square->GetVertexCount() == 4);
    indices[2] = 2;
    setSubMesh();
    apply();
    Expect(square->GetVertexCount() == 3 && square->GetTriangles()->Length() == 3);
    Expect(CallEngine<"QuarnEngine.Mesh/MeshData::GetSubMesh_Injected", SubMesh>(data, 0).bounds.extents ==
           Vector3{1, 1, 0});

    // Whoever has asked before keeps what there was.
    uint16_t copy[6];
    CallEngine<"QuarnEngine.Mesh/MeshData::CopyIndicesIntoPtr">(before, 0, true, 2, &copy);
    Expect(std::equal(copy, copy + 6, kTriangles));
    Vector2 flat[4];
    CallEngine<"QuarnEngine.Mesh/MeshData::CopyAttributeIntoPtr">(before, 0, 0, 2, &flat);
    Expect(flat[3].x == 2 && flat[3].y == 0);

    void* handles[] = {data, before};
    CallEngine<"QuarnEngine.Mesh/MeshDataArray::ReleaseMeshDatas">(&handles[0], 2);
    Expect(AreEqual(square->GetVertices(), std::span(kCorners, 3)));
    ExpectThrows<System::NullReferenceException>(
        [&]
        {
            CallEngine<"QuarnEngine.Mesh/MeshDataArray::AcquireReadOnlyMeshDatas">(Array<Mesh*>::New({square, nullptr}),
                                                                                   &handles[0], 2);
        });
}

const auto s_MeshCalls = Class<void>("Game.MeshCalls")
                             .StaticMethod("CheckGeometry", &CheckGeometry)
                             .StaticMethod("CheckBonesAndShapes", &CheckBonesAndShapes)
                             .StaticMethod("CheckBuffers", &CheckBuffers)
                             .StaticMethod("CheckMeshData", &CheckMeshData);

} // namespace
