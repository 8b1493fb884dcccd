#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/OptimizeMesh.h"
#include "Runtime/Graphics/Mesh/SubMeshParams.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DrawRecorder.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <list>
#include <map>
#include <numeric>
#include <vector>

// Random edits of a mesh, as scripts make them. Each must leave all that follows from the geometry as it would be in a
// mesh that has it from the beginning.

namespace
{
using Edit = std::function<void(Mesh&)>;

float PickNumber(ToldStory& story)
{
    return float(story.Pick(33) - 16) / 4;
}
template <class T = Vector3f>
std::vector<T> PickVectors(ToldStory& story, size_t count)
{
    std::vector<T> vectors(count);
    for (T& vector : vectors)
        for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
            (&vector.x)[i] = PickNumber(story);
    return vectors;
}
uint32_t PickOptions(ToldStory& story)
{
    return story.Pick(
        {kMeshEditDefault, kMeshEditDefault, kMeshEditSkipIndexChecks, kMeshEditSilent, kMeshEditKeepBounds});
}
template <class Index>
std::vector<Index> PickIndices(ToldStory& story, const Mesh& mesh, uint32_t count)
{
    std::vector<Index> indices(mesh.GetVertexCount() == 0 ? 0 : count);
    for (Index& index : indices)
        index = Index(story.Pick(int(mesh.GetVertexCount())));
    return indices;
}
SubMeshParams PickSubMesh(ToldStory& story, const Mesh& mesh)
{
    const auto count = int32_t(mesh.GetTotalIndexCount());
    const int32_t start = story.Pick(count + 1);
    const auto topology = story.Pick({kPrimitiveTriangles, kPrimitiveTriangles, kPrimitiveQuads, kPrimitiveLines,
                                      kPrimitiveLineStrip, kPrimitivePoints});
    return {AABB::kZero, int32_t(topology), start, story.Pick(count - start + 1), story.Pick({0, 0, 1}), 0, 0};
}

/// Scripts declare a layout, and fill its streams.
Edit PickLayout(ToldStory& story, const Mesh&)
{
    static const std::vector<VertexAttributeDescriptor> kLayouts[] = {
        {{kChannelPosition, kVertexFloat, 3, 0}},
        {{kChannelPosition, kVertexFloat, 3, 0},
         {kChannelNormal, kVertexFloat, 3, 0},
         {kChannelColor, kVertexUNorm8, 4, 0}},
        {{kChannelPosition, kVertexFloat, 3, 0},
         {kChannelColor, kVertexFloat, 4, 1},
         {kChannelTexCoord0, kVertexFloat16, 2, 1}},
        {{kChannelPosition, kVertexFloat, 4, 0}, {kChannelNormal, kVertexSNorm8, 4, 1}},
        {{kChannelPosition, kVertexFloat, 3, 0}, {kChannelTexCoord0, kVertexFloat, 2, 2}},
    };
    const auto& layout = story.Pick(kLayouts);
    const auto count = uint32_t(story.Pick(9));
    const auto values = PickVectors<Vector4f>(story, size_t(count) * 4);
    return [=, &layout](Mesh& mesh)
    {
        ScriptingExceptionPtr exception = nullptr;
        mesh.SetVertexBufferParams(count, layout.data(), layout.size(), &exception);
        for (uint32_t i = 0; i < VertexDataLayout::kMaxStreams; ++i)
            if (const uint32_t stride = mesh.GetSharedMeshData().vertices.GetStream(i).stride; stride && count)
                mesh.SetVertexData(values.data(), stride, count, 0, i);
    };
}

Edit PickBones(ToldStory& story, const Mesh& mesh)
{
    const int most = story.Pick({1, 2, 4, 6});
    std::vector<uint8_t> counts(mesh.GetVertexCount());
    std::vector<BoneWeight1> weights;
    for (uint8_t& count : counts)
    {
        count = uint8_t(1 + story.Pick(most));
        for (int i = 0; i < count; ++i)
            weights.push_back({1 / float(count), story.Pick(3)});
    }
    return [=](Mesh& mesh) { mesh.SetBoneWeights(counts.data(), counts.size(), weights.data(), weights.size()); };
}

template <class Index>
Edit PickSetIndices(ToldStory& story, const Mesh& mesh)
{
    const auto topology = story.Pick(
        {kPrimitiveTriangles, kPrimitiveTriangles, kPrimitiveTriangleStrip, kPrimitiveQuads, kPrimitiveLines});
    const auto indices = PickIndices<Index>(story, mesh, uint32_t(story.Pick(5)) * 3);
    const auto subMesh = uint32_t(story.Pick(3)), baseVertex = uint32_t(story.Pick({0, 0, 1}));
    const bool calculatesBounds = story.Toss();
    return [=](Mesh& mesh)
    { mesh.SetIndices(indices.data(), indices.size(), subMesh, topology, calculatesBounds, baseVertex); };
}

/// What picks an edit for a mesh like this one.
const struct
{
    const char* name;
    Edit (*pick)(ToldStory& story, const Mesh& mesh);
} kEdits[] = {
    {"vertices",
     [](ToldStory& story, const Mesh&) -> Edit
     {
         const auto positions = PickVectors(story, size_t(story.Pick(9)));
         return [=, options = PickOptions(story)](Mesh& mesh)
         { mesh.SetVertices(positions.data(), positions.size(), options); };
     }},
    {"positions alone",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const auto positions = PickVectors(story, mesh.GetVertexCount());
         return [=](Mesh& mesh) { mesh.SetVertices(positions.data(), positions.size()); };
     }},
    {"normals",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const auto normals = PickVectors(story, story.Pick(4) ? mesh.GetVertexCount() : 0);
         return [=](Mesh& mesh) { mesh.SetNormals(normals.data(), normals.size()); };
     }},
    {"colours",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const std::vector<ColorRGBA32> colors(mesh.GetVertexCount(), ColorRGBA32(uint8_t(story.Pick(256)), 1, 2, 3));
         return [=](Mesh& mesh) { mesh.SetColors32(colors.data(), colors.size()); };
     }},
    {"texture coordinates",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const auto values = PickVectors<Vector4f>(story, story.Pick(4) ? mesh.GetVertexCount() : 0);
         const int set = story.Pick(3), dimension = 1 + story.Pick(4);
         return [=](Mesh& mesh) { mesh.SetUv(set, &values.data()->x, dimension, values.size()); };
     }},
    {"layout", &PickLayout},
    {"16-bit indices", &PickSetIndices<uint16_t>},
    {"32-bit indices", &PickSetIndices<uint32_t>},
    {"index format",
     [](ToldStory& story, const Mesh&) -> Edit
     { return [format = MeshIndexFormat(story.Pick(2))](Mesh& mesh) { mesh.SetIndexFormat(format); }; }},
    {"index buffer size",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const size_t count = mesh.GetTotalIndexCount() + size_t(story.Pick(9)); // fewer would cut sub-meshes off
         return [=, format = mesh.GetIndexFormat()](Mesh& mesh)
         {
             ScriptingExceptionPtr exception = nullptr;
             mesh.SetIndexBufferParams(count, format, &exception);
         };
     }},
    {"index buffer data",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const size_t size = mesh.GetSharedMeshData().GetIndexSize();
         const size_t first = size_t(story.Pick(int(mesh.GetTotalIndexCount()) + 1));
         const size_t count =
             mesh.GetVertexCount() ? size_t(story.Pick(int(mesh.GetTotalIndexCount() - first) + 1)) : 0;
         const auto narrow = PickIndices<uint16_t>(story, mesh, uint32_t(count));
         return
             [=, options = PickOptions(story), wide = std::vector<uint32_t>(narrow.begin(), narrow.end())](Mesh& mesh)
         {
             ScriptingExceptionPtr exception = nullptr;
             const void* data = size == 2 ? static_cast<const void*>(narrow.data()) : wide.data();
             mesh.SetIndexBufferData(data, count, first, size, options, &exception);
         };
     }},
    {"number of sub-meshes",
     [](ToldStory& story, const Mesh&) -> Edit
     {
         return [count = uint32_t(story.Pick(4)), recalculates = story.Toss()](Mesh& mesh)
         { mesh.SetSubMeshCount(count, recalculates); };
     }},
    {"sub-mesh",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         return [params = PickSubMesh(story, mesh), index = story.Pick(3), options = PickOptions(story)](Mesh& mesh)
         {
             if (uint32_t(index) >= mesh.GetSubMeshCount())
                 return;
             ScriptingExceptionPtr exception = nullptr;
             mesh.SetSubMesh(index, params, options, &exception);
         };
     }},
    {"all sub-meshes",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         std::vector<SubMeshParams> params(size_t(story.Pick(4)));
         std::ranges::generate(params, [&] { return PickSubMesh(story, mesh); });
         return [=, options = PickOptions(story)](Mesh& mesh)
         {
             ScriptingExceptionPtr exception = nullptr;
             mesh.SetSubMeshes(params.data(), 0, params.size(), options, &exception);
         };
     }},
    {"bones", &PickBones},
    {"no bones", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.SetBoneWeights4(nullptr, 0); }; }},
    {"bind poses",
     [](ToldStory& story, const Mesh&) -> Edit
     {
         std::vector<Matrix4x4f> poses(size_t(2 + story.Pick(2)), Matrix4x4f::identity);
         poses[0].SetTranslate(PickVectors(story, 1)[0]);
         return [=](Mesh& mesh) { mesh.SetBindposes(poses.data(), poses.size()); };
     }},
    {"blend shape",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const BlendShapeData& shapes = mesh.GetSharedMeshData().blendShapes;
         const bool isFrame = !shapes.IsEmpty() && story.Toss(); // of the last one
         const std::string name =
             isFrame ? shapes.channels.back().name.c_str() : std::to_string(shapes.channels.size());
         const float weight = isFrame ? shapes.fullWeights.back() + 10 : 50;
         const auto moves = PickVectors(story, mesh.GetVertexCount());
         return [=, bends = story.Toss()](Mesh& mesh)
         {
             ScriptingExceptionPtr exception = nullptr;
             mesh.AddBlendShapeFrame(name.c_str(), weight, moves, bends ? moves : std::span<const Vector3f>(), {},
                                     &exception);
         };
     }},
    {"no blend shapes", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.ClearBlendShapes(); }; }},
    {"normals made", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.RecalculateNormals(); }; }},
    {"tangents made", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.RecalculateTangents(); }; }},
    {"bounds made", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.RecalculateBounds(); }; }},
    {"optimised", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { OptimizeMesh(mesh); }; }},
    {"uploaded", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.UploadMeshData(false); }; }},
    {"geometry of a job",
     [](ToldStory& story, const Mesh& mesh) -> Edit
     {
         const auto indices = PickIndices<uint16_t>(story, mesh, uint32_t(story.Pick(4)) * 3);
         return [=, options = PickOptions(story)](Mesh& mesh)
         {
             const SharedObjectRef<SharedMeshData> data(
                 NewWithLabel<SharedMeshData>(kMemVertexData, mesh.GetSharedMeshData(), kMemVertexData));
             data->Release();
             data->indexFormat = kMeshIndices16;
             data->SetSubMeshCount(0);
             data->SetSubMeshCount(1);
             data->indices.assign(reinterpret_cast<const uint8_t*>(indices.data()),
                                  reinterpret_cast<const uint8_t*>(indices.data() + indices.size()));
             data->subMeshes[0].indexCount = uint32_t(indices.size());
             ScriptingExceptionPtr exception = nullptr;
             mesh.ApplyMeshData(*data, options, &exception);
         };
     }},
    {"dynamic", [](ToldStory&, const Mesh&) -> Edit { return [](Mesh& mesh) { mesh.MarkDynamic(); }; }},
    {"cleared",
     [](ToldStory& story, const Mesh&) -> Edit
     { return [keepsLayout = story.Toss()](Mesh& mesh) { mesh.Clear(keepsLayout); }; }},
};

/// All that can be asked of a mesh, by name.
using Answers = std::map<std::string, std::vector<float>>;

template <class Range>
std::vector<float> AsNumbers(const Range& range)
{
    return {range.begin(), range.end()};
}

Answers Ask(Mesh& mesh, DrawRecorder& device)
{
    Answers answers;
    const SharedMeshData& data = mesh.GetSharedMeshData();
    const uint32_t count = mesh.GetVertexCount();
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (const ChannelInfo& channel = data.vertices.GetChannel(i); channel.IsPresent())
        {
            const std::string name = "channel " + std::to_string(i);
            answers["place of " + name] = {float(channel.stream), float(channel.offset), float(channel.format),
                                           float(channel.dimension)};
            const uint32_t dimension = i <= kChannelNormal ? 3 : channel.dimension;
            answers[name].resize(size_t(count) * dimension);
            mesh.ExtractChannelToArray(i, kVertexFloat, dimension, answers[name].data());
        }
    answers["bones of each vertex"] = AsNumbers(mesh.GetBonesPerVertexArray());
    for (const BoneWeight1& weight : mesh.GetAllBoneWeightsArray())
        answers["bone weights"].insert(answers["bone weights"].end(), {weight.weight, float(weight.boneIndex)});
    answers["greatest bone"] = {float(mesh.GetMaxBoneIndex())};
    if (data.HasBoneWeights() && mesh.BoneIndicesWithinRange(uint32_t(data.bindPoses.size())))
        for (const MinMaxAABB& box : mesh.GetBonesAABB())
            for (const Vector3f& corner : {box.m_Min, box.m_Max})
                answers["bounds of bones"].insert(answers["bounds of bones"].end(), {corner.x, corner.y, corner.z});
    if (!data.blendShapes.vertices.empty())
    {
        ScriptingExceptionPtr exception = nullptr;
        GraphicsBuffer* packed = mesh.GetBlendShapeBuffer(1, &exception);
        answers["packed blend shapes"] = AsNumbers(data.blendShapes.packedWords);
        DeleteWithLabel(packed, kMemUtility);
    }
    const AABB& bounds = mesh.GetLocalBounds();
    answers["bounds"] = {bounds.GetMin().x, bounds.GetMin().y, bounds.GetMax().x, bounds.GetMax().y};

    DrawMeshData draw;
    if (!mesh.GetDrawData(draw))
        return answers;
    for (uint32_t i = 0; i < mesh.GetSubMeshCount(); ++i)
    {
        const DrawBuffersRange range = PrepareSubMeshDraw(device, draw, i);
        DrawVertexBuffers(device, draw, mesh.GetAvailableChannels()).Draw(&range, 1);
        const SubMesh& subMesh = data.subMeshes[i];
        answers["bounds of sub-mesh " + std::to_string(i)] = {subMesh.localAABB.GetMin().x,
                                                              subMesh.localAABB.GetMax().x};
    }
    for (uint32_t i = 0; i < draw.streamCount; ++i)
        answers["buffer " + std::to_string(i)] = AsNumbers(DrawRecorder::GetBytes(*draw.streams[i]));
    for (const DrawRecorder::Draw& drawn : device.TakeDraws())
    {
        if (drawn.x.empty())
            continue;
        std::vector<float>& draws = answers["draws"];
        draws.push_back(float(drawn.topology));
        draws.insert(draws.end(), drawn.x.begin(), drawn.x.end());
    }
    return answers;
}

/// What differs, with its values. Empty when all is the same.
std::string Compare(const Answers& expected, const Answers& other)
{
    Answers all = expected;
    all.insert(other.begin(), other.end());
    std::string differences;
    for (const auto& entry : all)
    {
        const auto print = [&](const Answers& answers)
        {
            const auto found = answers.find(entry.first);
            return found == answers.end() ? "none" : testing::PrintToString(found->second);
        };
        if (print(expected) != print(other))
            differences += entry.first + ": " + print(expected) + " or " + print(other) + "\n";
    }
    return differences;
}

/// Whoever moves or copies the vertices of a sub-mesh goes by its range.
bool ReachesItsVertices(const SharedMeshData& data, const SubMesh& subMesh)
{
    const MeshIndices indices = data.GetSubMeshIndices(subMesh);
    for (size_t i = 0; i < indices.GetCount(); ++i)
        if (indices[i] < subMesh.firstVertex || indices[i] >= subMesh.firstVertex + subMesh.vertexCount)
            return false;
    return true;
}

/// Draws and jobs go on with what they have.
struct HeldGeometry
{
    explicit HeldGeometry(const Mesh& mesh) : data(mesh.AcquireSharedMeshData()), bytes(GetBytes()) {}
    HeldGeometry(const HeldGeometry&) = delete;
    ~HeldGeometry() { data->Release(); }
    std::vector<uint8_t> GetBytes() const
    {
        std::vector<uint8_t> all(data->indices.begin(), data->indices.end());
        if (const uint8_t* vertices = data->vertices.GetData())
            all.insert(all.end(), vertices, vertices + data->vertices.GetDataSize());
        const auto* subMeshes = reinterpret_cast<const uint8_t*>(data->subMeshes.data());
        all.insert(all.end(), subMeshes, subMeshes + data->subMeshes.size() * sizeof(SubMesh));
        return all;
    }

    SharedMeshData* const data;
    const std::vector<uint8_t> bytes;
};

struct MeshStoriesTest : testing::Test, GameObjectSystem
{
    MeshStoriesTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        std::ranges::fill(GetGraphicsCaps().m_VertexFormatDimensions, 15);
    }

    DrawRecorder device;
    CapturedLog log;
};
} // namespace

TEST_F(MeshStoriesTest, WhatFollowsFromTheGeometryFollowsEachEdit)
{
    TellStories({.count = 3000, .length = 10},
                [&](ToldStory& story) -> std::string
                {
                    Mesh& mesh = *Mesh::Create();
                    Mesh& asked = *Mesh::Create(); // in between
                    std::list<HeldGeometry> held;
                    while (story.NextStep())
                    {
                        const auto& [name, pick] = story.Pick(kEdits);
                        story.Tell("%s", name);
                        const Edit edit = pick(story, mesh);
                        edit(mesh);
                        edit(asked);
                        Ask(asked, device);
                        if (story.Toss())
                            held.emplace_back(asked);
                    }
                    Mesh& clone = *Mesh::Create();
                    CopySerialized(mesh, clone);
                    Answers answers = Ask(mesh, device);
                    std::string fault = Compare(answers, Ask(asked, device));
                    Answers others = Ask(clone, device);
                    for (Answers* each : {&answers, &others}) // what is loaded gets the best order
                        std::erase_if(*each,
                                      [](const auto& entry) {
                                          return entry.first.starts_with("place") || entry.first.starts_with("buffer");
                                      });
                    if (fault.empty() && !(fault = Compare(answers, others)).empty())
                        fault = "of its clone, " + fault;
                    for (const SubMesh& subMesh : mesh.GetSharedMeshData().subMeshes)
                        if (!ReachesItsVertices(mesh.GetSharedMeshData(), subMesh))
                            fault = "a sub-mesh doesn't reach its vertices";
                    for (const HeldGeometry& geometry : held)
                        if (geometry.GetBytes() != geometry.bytes)
                            fault = "others' geometry has changed";
                    for (Mesh* each : {&mesh, &asked, &clone})
                        DeleteObjectInternal(each);
                    log.TakeText();
                    return fault;
                });
}
