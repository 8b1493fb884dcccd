#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Modules/UIToolkit/Shapes/VectorImageBackground.h"
#include "Modules/UIToolkit/Tests/MeshSample.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{
/// How far a point is from the edge of a rectangle with elliptical corners, about; less than 0 is outside.
float GetDepth(const Rectf& rect, const CornerRadii& radii, float x, float y)
{
    float depth = std::min({x - rect.x, y - rect.y, rect.GetRight() - x, rect.GetBottom() - y});
    for (int corner = 0; corner < 4; ++corner)
    {
        const Vector2f r = radii[corner];
        const float dx = r.x - (corner == 1 || corner == 2 ? rect.GetRight() - x : x - rect.x);
        const float dy = r.y - (corner >= 2 ? rect.GetBottom() - y : y - rect.y);
        if (r.x > 0.0F && r.y > 0.0F && dx > 0.0F && dy > 0.0F)
            depth = std::min(depth, (1.0F - std::hypot(dx / r.x, dy / r.y)) * std::min(r.x, r.y));
    }
    return depth;
}

struct ShapesTest : testing::Test
{
    float Draw(float from, float to) { return std::uniform_real_distribution(from, to)(random); }
    template <class T>
    T Pick(std::initializer_list<T> values)
    {
        return values.begin()[random() % values.size()];
    }
    std::mt19937 random{35};
};

constexpr ColorRGBAf kRed(1.0F, 0.0F, 0.0F), kGreen(0.0F, 1.0F, 0.0F), kBlue(0.0F, 0.0F, 1.0F);

RectParams MakeRect(const Rectf& rect)
{
    RectParams params{};
    params.rect = rect;
    params.subRect = params.uv = params.uvRegion = Rectf(0.0F, 0.0F, 1.0F, 1.0F);
    params.color = ColorRGBAf::kWhite;
    params.textureSize = params.spriteSize = Vector2f(64.0F, 64.0F);
    params.texelsPerSlice = params.sliceScale = 1.0F;
    return params;
}
} // namespace

TEST_F(ShapesTest, RectanglesCoverTheirPlaceOnce)
{
    for (int round = 0; round < 300; ++round)
    {
        RectParams params = MakeRect(Rectf(Draw(-50, 50), Draw(-50, 50), Draw(5, 100), Draw(5, 100)));
        const bool isRound = round % 3 != 0;
        CornerRadii radii{};
        for (int i = 0; i < 4 && isRound; ++i)
        {
            params.radii[i] = Vector2f(Pick({0.0F, 0.0005F, 4.0F, 10.0F, 80.0F}), Pick({0.0F, 4.0F, 20.0F}));
            if (params.radii[i].x > 0.001F && params.radii[i].y > 0.001F)
                radii[i] = Vector2f(std::min(params.radii[i].x, params.rect.width / 2),
                                    std::min(params.radii[i].y, params.rect.height / 2));
        }
        const MeshWriteData mesh = MeshBuilder::MakeSolidRect(params, 0.0F);
        for (int i = 0; i < 300; ++i)
        {
            const float x = params.rect.x + Draw(-5, params.rect.width + 5);
            const float y = params.rect.y + Draw(-5, params.rect.height + 5);
            const float depth = GetDepth(params.rect, radii, x, y);
            if (std::abs(depth) > 0.01F)
            {
                ASSERT_EQ(Look(mesh, x, y).count, depth > 0) << round << ": " << x << ", " << y << ", " << depth;
            }
        }
    }
}

TEST_F(ShapesTest, BordersCoverTheirPlaceOnce)
{
    for (int round = 0; round < 1000; ++round)
    {
        BorderParams params{};
        params.rect = Rectf(Draw(-50, 50), Draw(-50, 50), Draw(20, 100), Draw(20, 100));
        params.colors = {kRed, kGreen, kBlue, ColorRGBAf::kWhite};
        for (int i = 0; i < 4; ++i)
        {
            params.widths[i] = Pick({-1.0F, 0.0F, 2.0F, 4.0F, 7.0F, 12.0F, 20.0F});
            if (round % 4)
                params.radii[i] = Vector2f(Pick({0.0F, 3.0F, 4.0F, 10.0F, 18.0F}), Pick({3.0F, 4.0F, 10.0F, 18.0F}));
        }
        const MeshWriteData mesh = MeshBuilder::MakeBorder(params, 0.0F);

        const Vector2f half = params.rect.GetSize() * 0.5F;
        CornerRadii outer = params.radii, inner;
        float widths[4];
        for (int i = 0; i < 4; ++i)
        {
            widths[i] = std::clamp(params.widths[i], 0.0F, i % 2 ? half.y : half.x);
            outer[i] = Vector2f(std::min(outer[i].x, half.x), std::min(outer[i].y, half.y));
        }
        const Rectf hole(params.rect.x + widths[0], params.rect.y + widths[1],
                         params.rect.width - widths[0] - widths[2], params.rect.height - widths[1] - widths[3]);
        for (int i = 0; i < 4; ++i)
            inner[i] = Vector2f(std::max(0.0F, outer[i].x - widths[i == 1 || i == 2 ? 2 : 0]),
                                std::max(0.0F, outer[i].y - widths[i >= 2 ? 3 : 1]));
        for (int i = 0; i < 300; ++i)
        {
            const float x = params.rect.x + Draw(-5, params.rect.width + 5);
            const float y = params.rect.y + Draw(-5, params.rect.height + 5);
            const float outerDepth = GetDepth(params.rect, outer, x, y);
            const float innerDepth = GetDepth(hole, inner, x, y);
            if (std::abs(outerDepth) > 0.02F && std::abs(innerDepth) > 0.02F)
            {
                ASSERT_EQ(Look(mesh, x, y).count, outerDepth > 0 && innerDepth < 0)
                    << "round " << round << " at " << x - params.rect.x << ", " << y - params.rect.y << " of "
                    << params.rect.width << ", " << params.rect.height << "; widths "
                    << testing::PrintToString(params.widths) << ", radii " << outer[0].x << ", " << outer[0].y << "; "
                    << outer[1].x << ", " << outer[1].y << "; " << outer[2].x << ", " << outer[2].y << "; "
                    << outer[3].x << ", " << outer[3].y;
            }
        }
    }
}

TEST_F(ShapesTest, SidesMeetOnTheLineToTheInnerCorner)
{
    BorderParams params{};
    params.rect = Rectf(0.0F, 0.0F, 100.0F, 60.0F);
    params.colors = {kRed, kGreen, kBlue, ColorRGBAf::kWhite};
    params.widths = {12.0F, 6.0F, 4.0F, 20.0F};
    for (const float radius : {0.0F, 5.0F, 10.0F})
    {
        params.radii.fill(Vector2f(radius, radius));
        const MeshWriteData mesh = MeshBuilder::MakeBorder(params, 0.0F);
        EXPECT_EQ(Look(mesh, 8.0F, 4.5F).tint, ColorRGBA32(kRed)) << radius;
        EXPECT_EQ(Look(mesh, 8.0F, 3.5F).tint, ColorRGBA32(kGreen)) << radius;
        EXPECT_EQ(Look(mesh, 98.0F, 40.0F).tint, ColorRGBA32(kBlue)) << radius;
        EXPECT_EQ(Look(mesh, 97.0F, 48.0F).tint, ColorRGBA32(ColorRGBAf::kWhite)) << radius;
    }
}

TEST_F(ShapesTest, SlicesKeepTheirSizeInTheTexture)
{
    RectParams params = MakeRect(Rectf(0.0F, 0.0F, 100.0F, 60.0F));
    params.slices = {8, 8, 8, 8};
    EXPECT_EQ(MeshBuilder::MakeTexturedRect(params, 0.0F).vertexCount, 44U);
    params.slices = {4, 10, 20, 6};
    const MeshWriteData mesh = MeshBuilder::MakeTexturedRect(params, 0.0F);
    EXPECT_EQ(mesh.vertexCount, 60U);
    const auto expect = [](float size, float texture, float first, float last, float at)
    {
        if (at < first)
            return at / texture;
        if (at > size - last)
            return 1.0F - (size - at) / texture;
        return (first + (at - first) / (size - first - last) * (texture - first - last)) / texture;
    };
    for (int i = 0; i < 3000; ++i)
    {
        const float x = Draw(-5, 105), y = Draw(-5, 65);
        const Sample sample = Look(mesh, x, y);
        ASSERT_EQ(sample.count, x > 0 && x < 100 && y > 0 && y < 60) << x << ", " << y;
        if (sample.count)
        {
            ASSERT_NEAR(sample.uv.x, expect(100, 64, 4, 20, x), 1e-4F) << x << ", " << y;
            ASSERT_NEAR(1.0F - sample.uv.y, expect(60, 64, 10, 6, y), 1e-4F) << x << ", " << y;
        }
    }

    params.slices = {8, 4, 8, 12};
    params.subRect = Rectf(0.0F, 0.0F, 1.0F, 0.5F);
    const MeshWriteData half = MeshBuilder::MakeTexturedRect(params, 0.0F);
    EXPECT_EQ(half.vertexCount, 24U);
    EXPECT_NEAR(half.vertices[23].position.y, 29.6667F, 1e-3F);
    EXPECT_EQ(half.vertices[23].uv, Vector2f(1.0F, 0.0F));

    params.slices = {32, 4, 32, 12};
    EXPECT_EQ(MeshBuilder::MakeTexturedRect(params, 0.0F).vertexCount, 16U) << "two columns, and none between them";
}

// On a coarse grid, so that corners meet edges and each other. The triangles' u and v are their place in the image.
TEST_F(ShapesTest, VectorImagesAreCutAndStretchedWithoutATear)
{
    for (int round = 0; round < 2000; ++round)
    {
        std::array<UIRVertex, 3> vertices{};
        for (UIRVertex& vertex : vertices)
        {
            vertex.position = Vector3f(float(random() % 11) * 10.0F, float(random() % 11) * 10.0F, 0.0F);
            vertex.uv = Vector2f(vertex.position.x, vertex.position.y);
        }
        const uint16_t indices[] = {0, 1, 2};
        const MeshWriteData original{vertices.data(), indices, 3, 3};
        const VectorImageBackground image{
            vertices, indices, Vector2f(100, 100), Rectf(0, 0, 200, 120), ColorRGBAf::kWhite, {}, 0};
        MeshBuildBuffer cropped, sliced;
        image.MakeStretch(Rectf(0, 0, 1, 1), VectorImageBackground::kScaleAndCrop, cropped);
        image.MakeNineSlice({10.0F, 20.0F, 10.0F, 5.0F}, sliced);
        for (int i = 0; i < 50; ++i)
        {
            const float x = Draw(0, 100), y = Draw(0, 100);
            const Sample expected = Look(original, x, y);
            const Sample inCropped = Look(cropped.GetResult(), x * 2, y * 2 - 40);
            ASSERT_EQ(inCropped.count, y > 20 && y < 80 ? expected.count : 0) << round << ": " << x << ", " << y;

            const float stretched = x < 10 ? x : x >= 90 ? x + 100 : 10 + (x - 10) * 180 / 80;
            const float down = y < 20 ? y : y >= 95 ? y + 20 : 20 + (y - 20) * 95 / 75;
            const Sample inSliced = Look(sliced.GetResult(), stretched, down);
            ASSERT_EQ(inSliced.count, expected.count) << round << ": " << x << ", " << y;
            for (const Sample& sample : {inCropped, inSliced})
                if (sample.count)
                {
                    ASSERT_NEAR(sample.uv.x, x, 0.01F);
                    ASSERT_NEAR(sample.uv.y, y, 0.01F);
                }
        }
    }
}
