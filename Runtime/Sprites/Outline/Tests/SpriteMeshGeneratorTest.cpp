/*
 * Checks that meshes made from painted images cover each solid pixel, follow the outline as
 * closely as asked for, and can be made from paths too. Image paints its pixels from a function,
 * MakeMesh sends them through a generator, and Mesh tells whether a point lies in one of its
 * triangles and how large these are together. The round shapes are centred on (50, 40), the middle
 * of the 100 by 80 images.
 */
#include "Runtime/Sprites/Outline/SpriteMeshGenerator.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

namespace
{
struct Image
{
    /// Solid where the function says so, for the centre of each pixel.
    Image(int inWidth, int inHeight, const std::function<bool(float, float)>& isSolid)
        : width(inWidth), height(inHeight), pixels(size_t(inWidth) * inHeight, ColorRGBA32(0, 0, 0, 0))
    {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (isSolid(float(x) + 0.5F, float(y) + 0.5F))
                    pixels[size_t(y) * width + x].a = 255;
    }

    int width, height;
    dynamic_array<ColorRGBA32> pixels;
};

struct Mesh
{
    bool Covers(const Vector2f& point) const
    {
        // The value is twice the signed area of the triangle a, b, point; the small allowance lets
        // points on an edge count as inside.
        const auto isLeft = [&](const Vector2f& a, const Vector2f& b)
        { return (b.x - a.x) * (point.y - a.y) - (b.y - a.y) * (point.x - a.x) >= -1e-3F; };
        for (size_t i = 0; i < indices.size(); i += 3)
        {
            const Vector2f &a = vertices[indices[i]], &b = vertices[indices[i + 1]], &c = vertices[indices[i + 2]];
            // Accepts both directions, so the winding of the triangles isn't tested here.
            if ((isLeft(a, b) && isLeft(b, c) && isLeft(c, a)) || (isLeft(b, a) && isLeft(c, b) && isLeft(a, c)))
                return true;
        }
        return false;
    }
    float GetArea() const
    {
        float area = 0;
        for (size_t i = 0; i < indices.size(); i += 3)
        {
            const Vector2f u = vertices[indices[i + 1]] - vertices[indices[i]];
            const Vector2f v = vertices[indices[i + 2]] - vertices[indices[i]];
            area += std::abs(u.x * v.y - u.y * v.x) / 2;
        }
        return area;
    }

    dynamic_array<Vector2f> vertices;
    dynamic_array<uint16_t> indices;
};

Mesh MakeMesh(const Image& image, const SpriteMeshOptions& options)
{
    SpriteMeshGenerator generator(image.width, image.height);
    generator.MakeShape(image.pixels.data(), options);
    Mesh mesh;
    EXPECT_TRUE(generator.Decompose(true, mesh.vertices, mesh.indices));
    return mesh;
}

float GetDistance(float x, float y)
{
    return std::hypot(x - 50, y - 40);
}
bool IsInStar(float x, float y)
{
    // The edge lies between 12 and 38 pixels from the middle and has five tips, one of them along
    // positive x.
    return GetDistance(x, y) < 25 + 13 * std::cos(5 * std::atan2(y - 40, x - 50));
}

TEST(SpriteMeshGeneratorTest, CoversAllThatIsSolid)
{
    // The seed is fixed and the images are filled in order, so the specks and the sponge are the
    // same in each run.
    std::mt19937 random(3);
    // The disc of radius 48 is cut off at two edges, which are only 40 from the middle. The line
    // fills just the first of its 3 rows.
    const std::pair<const char*, Image> images[] = {
        {"disc", Image(100, 80, [](float x, float y) { return GetDistance(x, y) < 35; })},
        {"beyond the edges", Image(100, 80, [](float x, float y) { return GetDistance(x, y) < 48; })},
        {"star", Image(100, 80, &IsInStar)},
        {"ring", Image(100, 80, [](float x, float y) { return std::abs(GetDistance(x, y) - 25) < 8; })},
        {"an island in a lake",
         Image(100, 80,
               [](float x, float y) { return GetDistance(x, y) < 5 || std::abs(GetDistance(x, y) - 30) < 6; })},
        {"all", Image(100, 80, [](float, float) { return true; })},
        {"specks", Image(100, 80, [&](float, float) { return random() % 60 == 0; })},
        {"sponge", Image(100, 80, [&](float, float) { return random() % 4 != 0; })},
        {"a line", Image(70, 3, [](float, float y) { return y < 1; })}};
    for (const auto& [name, image] : images)
        for (const float detail : {-1.0F, 0.0F, 0.3F, 1.0F})
        {
            const Mesh mesh = MakeMesh(image, {.detail = detail});
            int missingCount = 0;
            for (int y = 0; y < image.height; ++y)
                for (int x = 0; x < image.width; ++x)
                    missingCount += image.pixels[size_t(y) * image.width + x].a > 0 &&
                                    !mesh.Covers({float(x) + 0.5F, float(y) + 0.5F});
            EXPECT_EQ(missingCount, 0) << name << ", detail " << detail;
        }
}

TEST(SpriteMeshGeneratorTest, FollowsTheOutlineAsCloselyAsAskedFor)
{
    const Image star(100, 80, &IsInStar);
    const auto solidArea = float(
        std::count_if(star.pixels.begin(), star.pixels.end(), [](const ColorRGBA32& pixel) { return pixel.a > 0; }));
    const Mesh rough = MakeMesh(star, {.detail = 0}), fine = MakeMesh(star, {.detail = 1});
    EXPECT_LT(rough.vertices.size(), 10);
    EXPECT_LT(fine.GetArea(), solidArea * 1.4F);
    EXPECT_GT(rough.GetArea(), fine.GetArea() * 1.4F);

    const Image ring(100, 80, [](float x, float y) { return std::abs(GetDistance(x, y) - 25) < 8; });
    // The point is in the hole, 17 pixels from the ring's inner edge; without hole detection the
    // mesh fills it.
    EXPECT_FALSE(MakeMesh(ring, {.detail = 1}).Covers({50, 40}));
    EXPECT_TRUE(MakeMesh(ring, {.holeDetection = false, .detail = 1}).Covers({50, 40}));
    // No alpha is above 255, so nothing is solid and the mesh is empty, but Decompose still has to
    // return true.
    EXPECT_TRUE(MakeMesh(ring, {.alphaTolerance = 255}).indices.empty());
}

TEST(SpriteMeshGeneratorTest, TakesPathsInPlaceOfPixels)
{
    SpriteMeshGenerator generator(10, 10);
    generator.AddPath({{0, 0}, {5, 0}, {10, 0}, {10, 10}, {0, 10}});
    generator.AddPath({{2, 2}, {2, 8}, {8, 8}, {8, 2}});
    generator.AddPath({{1, 1}, {NAN, 1}, {1, 2}});
    Mesh mesh;
    EXPECT_TRUE(generator.Decompose(false, mesh.vertices, mesh.indices));
    // The point (5, 0) lies on a straight edge and is dropped, and the path with NAN adds nothing,
    // which leaves 4 + 4 = 8.
    EXPECT_EQ(mesh.vertices.size(), 8);
    // A hole costs two more triangles: 8 corners + 2 - 2 = 8.
    EXPECT_EQ(mesh.indices.size(), 8 * 3);
    // The outer square has 100, less 36 for the hole.
    EXPECT_EQ(mesh.GetArea(), 64);
    EXPECT_FALSE(mesh.Covers({5, 5}));
}
} // namespace
