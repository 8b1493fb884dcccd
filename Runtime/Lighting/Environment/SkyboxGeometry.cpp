/*
 * Builds and draws two meshes for skies: a cube whose sides can be drawn one by one, and a sphere.
 * The first draw of a shape creates its vertex buffer, which is kept in a global and reused until
 * ReleaseSkyboxMeshes deletes it. The sphere starts as an octahedron, is refined evenly, and then
 * gets extra triangles near the horizon. Neither shape has an index buffer: vertices are repeated
 * for each triangle, and a draw is just a range of vertices.
 */
#include "Runtime/Lighting/Environment/SkyboxGeometry.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{
constexpr uint32_t kWhite = 0xFFFFFFFF;
constexpr uint32_t kChannels = 1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0;

// Takes 24 bytes. The format of the cube is made from a mask of channels without offsets, so
// members stay in the order position, colour, texture coordinates.
struct CubeVertex
{
    Vector3f position;
    uint32_t color;
    Vector2f texCoord;
};
// Its texture coordinates have three components, so GetSphereLayout spells out the offsets.
// Changes here have to be matched there.
struct SphereVertex
{
    Vector3f position;
    uint32_t color;
    Vector3f texCoord;
};
using Triangle = std::array<Vector3f, 3>;

VertexChannelLayout GetSphereLayout()
{
    VertexChannelLayout layout;
    layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    layout.channels[kChannelColor] = {0, offsetof(SphereVertex, color), kVertexUNorm8, 4};
    layout.channels[kChannelTexCoord0] = {0, offsetof(SphereVertex, texCoord), kVertexFloat, 3};
    return layout;
}

StaticVertexFormat s_CubeFormat(kChannels);
StaticVertexFormat s_SphereFormat(GetSphereLayout());
// Null until the shape is first drawn, and again after the release.
GfxBuffer* s_Cube;
GfxBuffer* s_Sphere;

template <class Vertex>
GfxBuffer* CreateVertexBuffer(GfxDevice& device, const Vertex* vertices, size_t count)
{
    GfxBufferDesc desc;
    desc.size = count * sizeof(Vertex);
    desc.stride = sizeof(Vertex);
    desc.target = kGfxBufferVertex;
    return device.CreateAndInitBuffer(desc, vertices);
}

GfxBuffer* CreateCube(GfxDevice& device)
{
    // The order of sides is that of the passes, since a pass number picks its side. Corners run
    // from the top left to the top right, bottom right and bottom left, as seen from inside, which
    // matches the texture coordinates below.
    constexpr Vector3f kCorners[kSkyboxFaceCount][4] = {
        {{-1, 1, 1}, {1, 1, 1}, {1, -1, 1}, {-1, -1, 1}}, {{1, 1, -1}, {-1, 1, -1}, {-1, -1, -1}, {1, -1, -1}},
        {{1, 1, 1}, {1, 1, -1}, {1, -1, -1}, {1, -1, 1}}, {{-1, 1, -1}, {-1, 1, 1}, {-1, -1, 1}, {-1, -1, -1}},
        {{-1, 1, -1}, {1, 1, -1}, {1, 1, 1}, {-1, 1, 1}}, {{-1, -1, 1}, {1, -1, 1}, {1, -1, -1}, {-1, -1, -1}}};
    constexpr Vector2f kTexCoords[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
    dynamic_array<CubeVertex> vertices(kMemTempAlloc);
    // Two triangles for a side share the diagonal from corner 0 to corner 2. That makes 6 vertices
    // for a side and 36 in total.
    for (const auto& corners : kCorners)
        for (const int corner : {0, 1, 2, 0, 2, 3})
            vertices.push_back({corners[corner], kWhite, kTexCoords[corner]});
    return CreateVertexBuffer(device, vertices.data(), vertices.size());
}

// --- The sphere ---

Vector3f GetMiddle(const Vector3f& a, const Vector3f& b)
{
    // Normalizing lifts the middle of an edge onto the sphere: between (1, 0, 0) and (0, 1, 0) it
    // moves from (0.5, 0.5, 0) to about (0.707, 0.707, 0).
    return Normalize((a + b) * 0.5F);
}

/// Each triangle becomes four.
dynamic_array<Triangle> Refine(const dynamic_array<Triangle>& triangles)
{
    dynamic_array<Triangle> result(kMemTempAlloc);
    for (const auto& [a, b, c] : triangles)
    {
        const Vector3f ab = GetMiddle(a, b), bc = GetMiddle(b, c), ca = GetMiddle(c, a);
        // Three corner pieces and the one in the middle, all wound the same way as the triangle
        // they come from.
        for (const Triangle& part : {Triangle{a, ab, ca}, {ab, b, bc}, {bc, ca, ab}, {c, ca, bc}})
            result.push_back(part);
    }
    return result;
}

/// Skies change fastest at the horizon. Triangles below `height` become three: their flattest side stays whole.
dynamic_array<Triangle> RefineHorizon(const dynamic_array<Triangle>& triangles, float height)
{
    dynamic_array<Triangle> result(kMemTempAlloc);
    for (const Triangle& triangle : triangles)
    {
        // One corner above the height, on either side of the horizon, is enough to keep the
        // triangle as it is.
        if (std::ranges::any_of(triangle, [height](const Vector3f& v) { return std::abs(v.y) > height; }))
        {
            result.push_back(triangle);
            continue;
        }
        const auto getSlope = [&](int from) { return std::abs(triangle[from].y - triangle[(from + 1) % 3].y); };
        const float ab = getSlope(0), bc = getSlope(1), ca = getSlope(2);
        // The apex is the corner opposite the flattest side. With heights 0, 0 and 0.2 the side
        // from 0 to 1 is the flattest, so the apex is corner 2. Ties that leave no single flattest
        // side choose corner 1.
        const int apexIndex = ab < bc && ab < ca ? 2 : bc < ab && bc < ca ? 0 : 1;
        const Vector3f& apex = triangle[apexIndex];
        const Vector3f& next = triangle[(apexIndex + 1) % 3];
        const Vector3f& previous = triangle[(apexIndex + 2) % 3];
        const Vector3f toNext = GetMiddle(apex, next), toPrevious = GetMiddle(apex, previous);
        result.push_back({apex, toNext, toPrevious});
        // Cutting off the apex leaves a shape with four corners. It is split along its shorter
        // diagonal, which avoids thin triangles.
        if (SqrMagnitude(toPrevious - next) <= SqrMagnitude(toNext - previous))
        {
            result.push_back({toNext, next, toPrevious});
            result.push_back({next, previous, toPrevious});
        }
        else
        {
            result.push_back({toNext, next, previous});
            result.push_back({toNext, previous, toPrevious});
        }
    }
    return result;
}

GfxBuffer* CreateSphere(GfxDevice& device)
{
    constexpr Vector3f kUp(0, 1, 0), kDown(0, -1, 0), kRight(1, 0, 0), kLeft(-1, 0, 0), kFront(0, 0, 1),
        kBack(0, 0, -1);
    dynamic_array<Triangle> triangles(kMemTempAlloc);
    for (const Triangle& triangle : {Triangle{kUp, kBack, kRight},
                                     {kUp, kRight, kFront},
                                     {kUp, kFront, kLeft},
                                     {kUp, kLeft, kBack},
                                     {kDown, kRight, kBack},
                                     {kDown, kFront, kRight},
                                     {kDown, kLeft, kFront},
                                     {kDown, kBack, kLeft}})
        triangles.push_back(triangle);
    // Three rounds turn 8 triangles into 32, 128 and then 512.
    for (int i = 0; i < 3; ++i)
        triangles = Refine(triangles);
    // The bands are nested: a triangle near the horizon can be split in both rounds, and so become
    // up to nine. Farther up, one round or none applies.
    triangles = RefineHorizon(triangles, 0.5F);
    triangles = RefineHorizon(triangles, 0.25F);

    dynamic_array<SphereVertex> vertices(kMemTempAlloc);
    for (const Triangle& triangle : triangles)
        for (const Vector3f& corner : triangle)
            vertices.push_back({corner, kWhite, corner});
    return CreateVertexBuffer(device, vertices.data(), vertices.size());
}

void Draw(GfxDevice& device, const StaticVertexFormat& format, GfxBuffer* buffer, uint32_t channels,
          uint32_t firstVertex, uint32_t vertexCount)
{
    // Filled in by the call below, and decides whether the device's default vertex buffer is bound
    // as a second stream.
    bool usesDefaultStream = false;
    VertexDeclaration* const declaration = format->GetVertexDeclaration(device, channels, usesDefaultStream);
    GfxBuffer* const streams[] = {buffer, device.GetDefaultVertexBuffer(0)};
    DrawBuffersRange range;
    range.firstVertex = firstVertex;
    range.vertexCount = vertexCount;
    device.DrawBuffersWithArgs(nullptr, 0, streams, nullptr, usesDefaultStream ? 2 : 1, &range, 1, declaration);
}
} // namespace

void DrawSkyboxCubeFace(GfxDevice& device, uint32_t channels, uint32_t face)
{
    constexpr uint32_t kVertexCount = 6;
    if (!s_Cube)
        s_Cube = CreateCube(device);
    // Side 2, the right one, starts at vertex 12. The side has to be below kSkyboxFaceCount, or
    // the range leaves the buffer.
    Draw(device, s_CubeFormat, s_Cube, channels, face * kVertexCount, kVertexCount);
}

void DrawSkyboxSphere(GfxDevice& device, uint32_t channels)
{
    if (!s_Sphere)
        s_Sphere = CreateSphere(device);
    const GfxBufferDesc& desc = s_Sphere->GetDesc();
    // The number of vertices follows from the buffer itself, so the refinement above can change
    // without a constant to keep in step.
    Draw(device, s_SphereFormat, s_Sphere, channels, 0, uint32_t(desc.size / desc.stride));
}

void ReleaseSkyboxMeshes()
{
    // Clearing the pointer first lets a later draw build the mesh anew, and makes a second call
    // harmless. The device is asked for only if there is a buffer to delete.
    for (GfxBuffer** buffer : {&s_Cube, &s_Sphere})
        if (GfxBuffer* const released = std::exchange(*buffer, nullptr))
            GetGfxDevice()->DeleteBuffer(released);
}
