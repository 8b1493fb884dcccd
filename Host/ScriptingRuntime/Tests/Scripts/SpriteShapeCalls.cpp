/*
 * Drives the engine's sprite shape calls from script code in two ways. CheckGeneration has
 * SpriteShapeUtility build a mesh from a square outline, then repeats the call with one input
 * spoiled at a time and expects a refusal. DrawOwnTriangles skips generation and writes vertices,
 * indices and segments straight into the buffers of a SpriteShapeRenderer. Both take inputs from
 * Square, so the running scene must hold an object named sprite, and for drawing another named
 * shape.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/SpriteShapes.h"

using namespace QuarnEngine;

namespace
{
/// A square with one sprite all around.
struct Square
{
    // Members are initialized in this order, and settings and sprites read edge, so it has to stay
    // first.
    Sprite* edge = GameObject::Find("sprite")->GetComponent<SpriteRenderer>()->GetSprite();
    ShapeGenerationSettings settings{.fillTexture = edge->GetTexture(), .splineDetail = 4};
    Array<ShapePoint>* points = Array<ShapePoint>::New({{{0, 0, 0}}, {{0, 2, 0}}, {{2, 2, 0}}, {{2, 0, 0}}});
    Array<ShapePointMetaData>* metaData = Array<ShapePointMetaData>::New(4);
    // One range from -180 to 180 covers the full turn. It lists 0 and 7 although sprites has a
    // single entry, and CheckGeneration still expects success.
    Array<ShapeAngleRange>* ranges = Array<ShapeAngleRange>::New({{-180, 180, 0, Array<int32_t>::New({0, 7})}});
    Array<Sprite*>* sprites = Array<Sprite*>::New({edge});
    Array<Sprite*>* corners = nullptr;

    Array<int32_t>* Generate(Mesh* mesh) const
    {
        return SpriteShapeUtility::Generate(mesh, settings, points, metaData, ranges, sprites, corners);
    }
};

void CheckGeneration()
{
    auto* mesh = New<Mesh>("shape");
    const Square square;
    Array<int32_t>* parts = square.Generate(mesh);
    Expect(parts->Length() == 2 && (*parts)[0] == 0 && (*parts)[1] == 1);
    Expect(mesh->GetSubMeshCount() == 2);
    const int32_t vertexCount = mesh->GetVertexCount();

    const auto expectRefusal = [&](auto change)
    {
        // A fresh Square with new arrays for each case keeps one spoiled input from reaching the
        // next.
        Square wrong;
        change(wrong);
        ExpectThrows<System::ArgumentException>([&] { wrong.Generate(mesh); });
        Expect(mesh->GetVertexCount() == vertexCount);
    };
    // A detail of 4 passed above, so 3 and 33 probe below and above the accepted range.
    expectRefusal([](Square& square) { square.settings.splineDetail = 3; });
    expectRefusal([](Square& square) { square.settings.splineDetail = 33; });
    expectRefusal([](Square& square) { square.metaData = Array<ShapePointMetaData>::New(3); });
    expectRefusal([](Square& square) { square.corners = Array<Sprite*>::New(9); });
    expectRefusal(
        [](Square& square) {
            square.sprites = Array<Sprite*>::New({Sprite::Create({0, 0, 8, 8}, {0, 0}, 8)});
        });
    ExpectThrows<System::ArgumentException>([&] { square.Generate(nullptr); });
}

struct DataInfo
{
    void* buffer;
    int32_t count, offset, stride;

    // With offset 0 and stride 16, element 2 starts at byte 32. The caller must keep index below
    // count and choose a T that fits the stride.
    template <class T>
    T& Get(int32_t index) const
    {
        return *reinterpret_cast<T*>(static_cast<char*>(buffer) + offset + index * stride);
    }
};
struct Segment
{
    // Four 32-bit numbers make up the 16 bytes that DrawOwnTriangles expects as the stride of
    // segments.
    int32_t unused, indexCount, vertexCount, sprite;
};
struct JobHandle
{
    uint64_t group = 0;
    uint32_t version = 0;
};

/// A red triangle on the left, then the inside on the right. Old segments behind them don't count.
void DrawOwnTriangles()
{
    const Square square;
    auto* renderer = GameObject::Find("shape")->GetComponent<SpriteShapeRenderer>();
    const auto getData = [=](int32_t type)
    { return CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::GetDataInfo_Injected", DataInfo>(renderer, type); };
    const auto getChannel = [=](int32_t channel)
    { return CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::GetChannelInfo_Injected", DataInfo>(renderer, channel); };
    const auto setSegmentCount = [=](int32_t count)
    { CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::SetSegmentCount">(renderer, count); };

    // The sizes are set before the buffers are fetched, since the pointers and counts below
    // describe 7 vertices and 9 indices.
    CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::SetMeshDataCount">(renderer, 7, 9);
    setSegmentCount(4);
    // A negative count must leave the four segments in place, which the check of segments.count
    // confirms.
    setSegmentCount(-1);
    const DataInfo indices = getData(0), segments = getData(1), bounds = getData(2);
    Expect(indices.count == 9 && indices.stride == 2);
    Expect(segments.count == 4 && segments.stride == 16);
    Expect(bounds.count == 1 && bounds.stride == sizeof(Bounds));
    Expect(!getData(3).buffer && !getChannel(3).buffer && !getChannel(-1).buffer);

    const DataInfo positions = getChannel(0), uvs = getChannel(4);
    Expect(positions.count == 7);
    const Vector3 places[] = {{-1.5F, -1, 0}, {-1.5F, 1, 0}, {-0.5F, -1, 0}, {0.5F, -1, 0},
                              {0.5F, 1, 0},   {1.5F, 1, 0},  {1.5F, -1, 0}};
    for (int i = 0; i < 7; ++i)
    {
        positions.Get<Vector3>(i) = places[i];
        // The corners of one part share a texture coordinate, so each part takes its colour from a
        // single spot.
        uvs.Get<Vector2>(i) = i < 3 ? Vector2{0.1F, 0.9F} : Vector2{0.9F, 0.1F};
    }
    // Indices count from the first vertex of their segment. The second segment starts at vertex 3,
    // so its 0, 2, 3 mean vertices 3, 5 and 6.
    constexpr uint16_t kIndices[] = {0, 1, 2, 0, 1, 2, 0, 2, 3};
    for (int i = 0; i < 9; ++i)
        indices.Get<uint16_t>(i) = kIndices[i];
    segments.Get<Segment>(0) = {0, 3, 3, 0};
    // Together with the first segment this uses up 3 + 6 indices and 3 + 4 vertices. The inside
    // has no entry in sprites, hence -1.
    segments.Get<Segment>(1) = {0, 6, 4, -1};
    segments.Get<Segment>(2) = {0, 3, 3, 0}; // there are no such vertices
    segments.Get<Segment>(3) = {0, -3, -3, 0};
    bounds.Get<Bounds>(0) = {{0, 0, 0}, {2, 1, 0}};
    CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::Prepare_Injected">(renderer, JobHandle(), square.settings,
                                                                        square.sprites);
}

const auto s_SpriteShapeCalls = Class<void>("Game.SpriteShapeCalls")
                                    .StaticMethod("CheckGeneration", &CheckGeneration)
                                    .StaticMethod("DrawOwnTriangles", &DrawOwnTriangles);
} // namespace
