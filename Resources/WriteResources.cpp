// Writes "quarn default resources", the file of built-in assets that every game carries.

#include "GameData/ComputeShader.h"
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "GameData/Text.h"
#include "GameData/Texture.h"
#include "Resources/GameSkin.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <numbers>

using namespace GameData;

/// A round spot of light with a soft edge, as wide as the texture. Spotlights shine through it. All levels are dark at
/// their edge, which shaders get for places beside the light, too: even the smallest, near the plane of the lamp.
static StoredObject MakeSpot()
{
    constexpr int kSize = 64, kAlphaOnly = 1;
    constexpr float kEdge = 0.97F, kSoftness = 0.4F; // nothing shines beyond the texture
    // The loop counts the levels as it makes them: 64, 32 and so on down to 1 are seven, one byte
    // for each pixel and 5461 bytes in all.
    Texture2DDescription spot{.name = "Soft", .width = kSize, .height = kSize, .mipCount = 0, .format = kAlphaOnly};
    for (int size = kSize; size > 0; size /= 2, ++spot.mipCount)
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x)
            {
                // Takes the center of a pixel to the range from -1 to 1. At size 64 the first
                // pixel is at -0.984 and the last at 0.984.
                const auto getOffset = [&](int pixel) { return (float(pixel) * 2 + 1) / float(size) - 1; };
                const float distance = std::hypot(getOffset(x), getOffset(y));
                // In small levels the distance alone would not do: at size 2 each pixel is only
                // 0.71 from the middle and would be lit. As all pixels of sizes 2 and 1 lie at the
                // edge, those levels are black.
                const bool isEdge = std::min(x, y) == 0 || std::max(x, y) == size - 1;
                const float light = isEdge ? 0 : std::clamp((kEdge - distance) / kSoftness, 0.0F, 1.0F);
                // The curve is flat at both ends, so the soft edge shows no rings: a light of 0.5
                // gives 127. It is full up to a distance of 0.57 and gone from 0.97.
                spot.pixels += char(uint8_t(255 * light * light * (3 - 2 * light)));
            }
    return Texture2D(spot);
}

/// From top to bottom along the outline of a round thing. Its ends are in the middle.
struct OutlinePoint
{
    float radius, height;
    std::array<float, 2> normal; ///< outwards, and up
    bool isLid = false;          ///< has a picture of its own
};

// Turns the outline around the upright axis, so that each point becomes a row of 25 vertices. The
// last vertex of a row lies on the first but has 1 instead of 0 as its texture coordinate; with a
// shared one the whole picture would run backwards across the last side. Two points at one place
// with different normals make a sharp edge.
static StoredObject MakeRoundMesh(std::string name, const std::vector<OutlinePoint>& outline)
{
    constexpr int kSides = 24;
    constexpr float kFullTurn = 2 * std::numbers::pi_v<float>;
    MeshDescription mesh{.name = std::move(name), .subMeshes = {{}}};
    // The outline must go down from its first point to its last, as texture coordinates are
    // divided by this length.
    const float top = outline.front().height, length = top - outline.back().height;
    for (size_t row = 0; row < outline.size(); ++row)
        for (int side = 0; side <= kSides; ++side)
        {
            const auto& [radius, height, normal, isLid] = outline[row];
            const float x = std::cos(kFullTurn * float(side) / kSides), z = std::sin(kFullTurn * float(side) / kSides);
            MeshVertex& vertex =
                mesh.vertices.emplace_back(MeshVertex{.position = {radius * x, height, radius * z},
                                                      .normal = {normal[0] * x, normal[1], normal[0] * z},
                                                      .texture = {float(side) / kSides, 1 - (top - height) / length},
                                                      .right = {-z, 0, x}});
            if (isLid)
            {
                // A lid shows its picture flat, and a radius of 0.5 just fills it. The normal of
                // the lower lid is -1, which turns the picture over so that it is not mirrored
                // when seen from below.
                vertex.texture = {radius * x + 0.5F, radius * z * normal[1] + 0.5F};
                vertex.right = {1, 0, 0};
            }
            // The last row and the doubled last vertex start no cell of their own.
            if (row + 1 == outline.size() || side == kSides)
                continue;
            // The next row lies at the same place and differs at most in its normals, so a strip
            // between them would have no area.
            const bool isEdge = outline[row + 1].radius == radius && outline[row + 1].height == height;
            const int first = int(row) * (kSides + 1) + side, below = first + kSides + 1;
            const auto addTriangle = [&](std::initializer_list<int> corners)
            { mesh.subMeshes[0].insert(mesh.subMeshes[0].end(), corners.begin(), corners.end()); };
            // The first and last rows are single points in the middle, so their strips need one
            // triangle a side instead of two. Elsewhere vertex 25 makes the triangles 25, 26, 50
            // and 50, 26, 51.
            if (row > 0 && !isEdge)
                addTriangle({first, first + 1, below});
            if (row + 2 < outline.size() && !isEdge)
                addTriangle({below, first + 1, below + 1});
        }
    return Mesh(mesh);
}

/// A ball whose halves are drawn apart.
static StoredObject MakeBall(std::string name, float gap)
{
    constexpr int kRings = 8; // of each half
    constexpr float kRadius = 0.5F;
    std::vector<OutlinePoint> outline;
    for (const int half : {0, 1})
        for (int ring = 0; ring <= kRings; ++ring)
        {
            // Goes from 0 at the top to a half turn at the bottom. Both halves have a ring at the
            // widest place: without a gap they coincide and MakeRoundMesh leaves out the strip,
            // with a gap the strip becomes the straight wall.
            const float angle = std::numbers::pi_v<float> / 2 * (float(half) + float(ring) / kRings);
            const float out = std::sin(angle), up = std::cos(angle);
            outline.push_back({kRadius * out, kRadius * up + (half == 0 ? gap : -gap) / 2, {out, up}});
        }
    return MakeRoundMesh(std::move(name), outline);
}

static StoredObject MakeCylinder()
{
    // Each rim is there twice, once facing up or down for the lid and once facing outwards for the
    // wall, so that light breaks sharply between them.
    return MakeRoundMesh("Cylinder", {{0, 1, {0, 1}, true},
                                      {0.5F, 1, {0, 1}, true},
                                      {0.5F, 1, {1, 0}},
                                      {0.5F, -1, {1, 0}},
                                      {0.5F, -1, {0, -1}, true},
                                      {0, -1, {0, -1}, true}});
}

/// A square of `count` by `count` cells, between two of the axes.
static StoredObject MakeSquare(std::string name, int count, int upAxis, const std::array<float, 3>& normal)
{
    MeshDescription mesh{.name = std::move(name), .subMeshes = {{}}};
    for (int row = 0; row <= count; ++row)
        for (int column = 0; column <= count; ++column)
        {
            MeshVertex& vertex = mesh.vertices.emplace_back();
            vertex.position[0] = float(column) - float(count) / 2;
            // Rows run along this axis: 2 lays the square flat, 1 stands it upright. The side is
            // as long as the count, so ten cells reach from -5 to 5.
            vertex.position[size_t(upAxis)] = float(row) - float(count) / 2;
            vertex.normal = normal;
            vertex.texture = {float(column) / float(count), float(row) / float(count)};
            vertex.right = {1, 0, 0};
            if (row == count || column == count)
                continue;
            const int first = row * (count + 1) + column, above = first + count + 1;
            // Both triangles of a cell turn the same way, so both face the same side. For a single
            // cell they are 0, 2, 1 and 1, 2, 3.
            for (const int corner : {first, above, first + 1, first + 1, above, above + 1})
                mesh.subMeshes[0].push_back(uint16_t(corner));
        }
    return Mesh(mesh);
}

// A file that cannot be opened gives an empty string.
static std::string ReadFile(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// The engine knows each asset by its number.
static SerializedFile MakeResources(const std::filesystem::path& folder, const std::filesystem::path& font)
{
    SerializedFile file;
    const auto add = [&](int64_t pathID, StoredObject object)
    {
        object.pathID = pathID;
        file.Add(std::move(object));
    };
    const auto shader = [&](const char* name) { return Shader(ReadShaderFile(folder / "Shaders" / name)); };
    // The prefix is only in the asset's name: "Skinning" is read from Skinning.compute and stored
    // as "Internal-Skinning".
    const auto compute = [&](const char* name, const char* prefix = "Internal-")
    {
        return ComputeShader(prefix + std::string(name),
                             ReadComputeFile(folder / "Shaders" / (std::string(name) + ".compute")));
    };
    add(17, shader("ErrorShader.shader"));
    add(68, shader("Clear.shader"));
    add(69, shader("Colored.shader"));
    add(70, shader("Loading.shader"));
    add(300, compute("Skinning"));
    add(301, compute("BlendShape"));
    add(400, compute("TranslationTableReplace", "Internal-VT-"));
    add(401, compute("TranslationTableUpsample", "Internal-VT-"));
    add(10001, MakeSpot());
    // What stands in for every font that is missing.
    constexpr char kFontName[] = "LegacyRuntime";
    // These four refer to each other by number within this file, so a reference may come before
    // the object it names.
    constexpr int64_t kFontMaterial = 10100, kFontShader = 10101, kFont = 10102, kFontTexture = 10103;
    add(kFontMaterial,
        Material({.name = kFontName, .shader = {0, kFontShader}, .textures = {{"_MainTex", {{0, kFontTexture}}}}}));
    add(kFontShader, shader("Font.shader"));
    add(kFont, Font({.name = kFontName,
                     .texture = {0, kFontTexture},
                     .material = {0, kFontMaterial},
                     .lineSpacing = 18.4F,
                     .ascent = 14.48F,
                     .descent = -3.39F,
                     .data = ReadFile(font),
                     .names = {"Liberation Sans"}}));
    add(kFontTexture, Texture2D({.name = kFontName, .isReadable = true}));
    // The skin refers to the font above by its number, 10102.
    AddGameSkin(file);
    add(10202, Mesh(CubeMesh()));
    add(10206, MakeCylinder());
    add(10207, MakeBall("Sphere", 0));
    // A gap of 1 between halves of radius 0.5 makes the capsule 2 high, as high as the cylinder.
    add(10208, MakeBall("Capsule", 1));
    add(10209, MakeSquare("Plane", 10, 2, {0, 1, 0}));
    add(10210, MakeSquare("Quad", 1, 1, {0, 0, -1}));
    return file;
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 4)
    {
        fprintf(stderr, "usage: WriteResources <source folder> <font file> <file>\n");
        return 2;
    }
    // All is made in memory before the file is opened, so an exception on the way leaves an older
    // file untouched.
    const std::string bytes = MakeResources(arguments[1], arguments[2]).Bytes();
    std::filesystem::create_directories(std::filesystem::path(arguments[3]).parent_path());
    std::ofstream file(arguments[3], std::ios::binary);
    file << bytes;
    // Buffered bytes may fail only when they are flushed, so the exit code waits for that.
    return file.flush() ? 0 : 1;
}
