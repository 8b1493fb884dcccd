/*
 * Works out how light passes between a few rectangles and packs the results into binary files,
 * held in a map from path to bytes. For each texel of a rectangle and each probe, FindTransfers
 * traces rays against all rectangles, and TransferTables turns the lists into bytes. Sources of
 * light are known by number alone: first the 96 cells of the surroundings, then the points of the
 * rectangles in the order of the list. FindTransfers, PointTable and the inputs in TransferTables
 * rely on that order, so it has to change in all of them at once.
 */
#include "GameData/Illumination.h"

#include "GameData/ByteWriter.h"

#include <bit>
#include <cmath>
#include <limits>
#include <numbers>

namespace GameData
{

using Vec3 = std::array<float, 3>;
static constexpr float kPi = std::numbers::pi_v<float>;
static constexpr float kInfinity = std::numeric_limits<float>::infinity();

// --- Names ---

static Hash128 MakeGuid(const std::string& name)
{
    // A 64-bit FNV-1a hash that is not restarted between the words, so that the same text gives
    // four different ones. Equal names give equal identifiers on every run.
    Hash128 guid;
    uint64_t hash = 14695981039346656037U;
    for (uint32_t& word : guid)
    {
        for (const char c : name + '.')
            hash = (hash ^ uint8_t(c)) * 1099511628211U;
        word = uint32_t(hash >> 32);
    }
    return guid;
}

Hash128 LitRectangle::SystemGuid() const
{
    return MakeGuid(name + " system");
}
Hash128 LitRectangle::DataHash() const
{
    return MakeGuid(name + " data");
}
Hash128 LitRectangle::SurfaceGuid() const
{
    return MakeGuid(name + " surface");
}
Hash128 LitProbes::SetGuid() const
{
    return MakeGuid(name + " probes");
}
Hash128 LitProbes::DataHash() const
{
    return MakeGuid(name + " probe data");
}

// --- Geometry ---

static Vec3 operator+(Vec3 a, Vec3 b)
{
    return {a[0] + b[0], a[1] + b[1], a[2] + b[2]};
}
static Vec3 operator-(Vec3 a, Vec3 b)
{
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}
static Vec3 operator*(Vec3 a, float factor)
{
    return {a[0] * factor, a[1] * factor, a[2] * factor};
}
static float Dot(Vec3 a, Vec3 b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
static float Length(Vec3 a)
{
    return std::sqrt(Dot(a, a));
}
static Vec3 Cross(Vec3 a, Vec3 b)
{
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

/// The normal in the left-handed world of the engine.
Vec3 LitRectangle::Normal() const
{
    // Columns (1, 0, 0) and rows (0, 1, 0) give (0, 0, -1), towards someone who looks along +z.
    // The edges must be neither zero nor parallel, or this divides by 0.
    const Vec3 normal = Cross(rows, columns);
    return normal * (1 / Length(normal));
}

static Vec3 PlaceOn(const LitRectangle& rectangle, float column, float row)
{
    return rectangle.corner + rectangle.columns * column + rectangle.rows * row;
}

/// How far a ray goes until it hits something.
static float Trace(const std::vector<LitRectangle>& rectangles, Vec3 from, Vec3 direction)
{
    float nearest = kInfinity;
    for (const LitRectangle& rectangle : rectangles)
    {
        const Vec3 normal = rectangle.Normal();
        const float distance = Dot(rectangle.corner - from, normal) / Dot(direction, normal);
        // A ray parallel to the plane divides by 0 and gives an infinity or NaN, which both fail
        // this negated test; written as "distance <= 1e-4F || ..." it would let NaN through. The
        // lower bound keeps a ray from hitting the surface that it starts on.
        if (!(distance > 1e-4F && distance < nearest))
            continue;
        const Vec3 place = from + direction * distance - rectangle.corner;
        // Projecting on each edge by itself gives the right fractions only because the edges are
        // perpendicular.
        const float column = Dot(place, rectangle.columns) / Dot(rectangle.columns, rectangle.columns);
        const float row = Dot(place, rectangle.rows) / Dot(rectangle.rows, rectangle.rows);
        if (column >= 0 && column <= 1 && row >= 0 && row <= 1)
            nearest = distance;
    }
    return nearest;
}

/// A texel of a cube around a point, as the faces of cube textures lie.
struct CubeTexel
{
    CubeTexel(int index, int size)
    {
        static constexpr Vec3 kColumns[] = {{0, 0, -1}, {0, 0, 1}, {1, 0, 0}, {1, 0, 0}, {1, 0, 0}, {-1, 0, 0}};
        static constexpr Vec3 kRows[] = {{0, -1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}, {0, -1, 0}, {0, -1, 0}};
        static constexpr Vec3 kFront[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
        // At size 4, index 21 is column 1 and row 1 of face 1. Its middle lies at -0.25 both ways,
        // on a face that reaches from -1 to 1.
        const int face = index / (size * size);
        const float column = (2 * float(index % size) + 1) / float(size) - 1;
        const float row = (2 * float(index / size % size) + 1) / float(size) - 1;
        direction = kFront[face] + kColumns[face] * column + kRows[face] * row;
        const float distance = Length(direction);
        direction = direction * (1 / distance);
        // The texel's area, (2 / size) squared, is divided by the squared distance and once more
        // by the distance for its slant. Over the whole cube this adds up to about 4 pi.
        solidAngle = 4 / (float(size) * float(size) * distance * distance * distance);
    }

    Vec3 direction;
    float solidAngle;
};

// --- Light ---

/// Light leaves a rectangle at the middles of pairs of texels.
static Vec3 PointOn(const LitRectangle& rectangle, int column, int row)
{
    // A lightmap 8 texels wide has four such columns, at 0.125, 0.375, 0.625 and 0.875.
    return PlaceOn(rectangle, (2 * float(column) + 1) / float(rectangle.width),
                   (2 * float(row) + 1) / float(rectangle.height));
}

struct Transfer
{
    uint32_t source;
    float weight;
    Vec3 direction;
};

/// Finds the surfaces whose light reaches a point. A point without a normal gets light from all sides.
static std::vector<Transfer> FindTransfers(const std::vector<LitRectangle>& rectangles, Vec3 point, const Vec3* normal)
{
    constexpr int kCellsAlongEdge = 4;
    constexpr uint32_t kCellCount = 6 * kCellsAlongEdge * kCellsAlongEdge;
    std::vector<Transfer> transfers;
    // Weighted by the cosine, a half space adds up to pi; a full sphere without it, to 4 pi. So a
    // point with light all around gets weights of about 1 in total.
    const float whole = normal ? kPi : 4 * kPi;
    const auto add = [&](uint32_t source, float solidAngle, Vec3 direction)
    {
        const float cosine = normal ? Dot(direction, *normal) : 1;
        if (cosine > 0)
            transfers.push_back({source, cosine * solidAngle / whole, direction});
    };
    // The surroundings count where the ray through the middle of a cell hits no rectangle.
    for (uint32_t cell = 0; cell < kCellCount; ++cell)
        if (const CubeTexel texel(int(cell), kCellsAlongEdge); Trace(rectangles, point, texel.direction) == kInfinity)
            add(cell, texel.solidAngle, texel.direction);

    uint32_t source = kCellCount;
    for (const LitRectangle& rectangle : rectangles)
    {
        const int columns = rectangle.width / 2, rows = rectangle.height / 2;
        const float area = Length(Cross(rectangle.rows, rectangle.columns)) / float(columns * rows);
        // `source` also counts the points that give nothing, so a number means the same point to
        // every receiver: two rectangles of 8 by 8 have 96 to 111 and 112 to 127.
        for (int i = 0; i < columns * rows; ++i, ++source)
        {
            const Vec3 way = PointOn(rectangle, i % columns, i / columns) - point;
            const float distance = Length(way);
            const Vec3 direction = way * (1 / distance);
            const float cosine = -Dot(direction, rectangle.Normal());
            // The cosine is positive in front of the source alone, so backs give no light. The ray
            // also meets the source's own surface at about this distance; the factor 0.999 keeps
            // rounding from making it shade itself. Near by, area / kPi limits the solid angle, to
            // pi at distance 0; far away it hardly counts.
            if (cosine > 0 && Trace(rectangles, point, direction) > distance * 0.999F)
                add(source, cosine * area / (distance * distance + area / kPi), direction);
        }
    }

    // A sum of 1.25 scales all weights by 0.8, while one of 0.6 stays, as the rest is simply dark.
    // Without the limit, the coarse solid angles could make light grow from bounce to bounce.
    float sum = 0;
    for (const Transfer& transfer : transfers)
        sum += transfer.weight;
    for (Transfer& transfer : transfers)
        transfer.weight /= std::max(sum, 1.0F);
    return transfers;
}

// --- Tables ---

static void Float(ByteWriter& out, float value)
{
    out.U32(std::bit_cast<uint32_t>(value));
}
static void Floats(ByteWriter& out, Vec3 values)
{
    for (const float value : values)
        Float(out, value);
}
static std::string_view View(const Hash128& guid)
{
    return {reinterpret_cast<const char*>(guid.data()), sizeof(guid)};
}

static ByteWriter Table(std::string_view signature, size_t first, size_t second = 0, size_t third = 0)
{
    ByteWriter out;
    out.Raw(signature);
    // Counts that a table has no use for are written as 0, so the heads of all tables have the
    // same layout.
    for (const size_t count : {first, second, third})
        out.U32(count);
    return out;
}

struct TransferTables
{
    TransferTables(const std::vector<LitRectangle>& inputs, const std::vector<std::vector<Transfer>>& targets)
    {
        size_t count = 0;
        for (const std::vector<Transfer>& transfers : targets)
            count += transfers.size();
        ByteWriter out = Table("TRF1", targets.size(), inputs.size(), count);
        for (const LitRectangle& input : inputs)
        {
            out.Raw(View(input.SystemGuid()));
            out.U64(uint64_t(input.width / 2 * (input.height / 2)));
        }
        // Where the transfers of each target begin, with the total at the end: lists of 3, 0 and 2
        // give 0, 3, 3, 5. The length of a list is the difference to the next entry.
        size_t begin = 0;
        for (const std::vector<Transfer>& transfers : targets)
        {
            out.U32(begin);
            begin += transfers.size();
        }
        out.U32(begin);
        // Directions have no index of their own: they lie in the same order as the weights, so
        // both have to be written in the same loop. A component of -0.5 becomes -64, stored as
        // 192, and a 0 fills each entry up to four bytes.
        ByteWriter rays = Table("DIR1", count);
        for (const std::vector<Transfer>& transfers : targets)
            for (const Transfer& transfer : transfers)
            {
                out.U32(transfer.source);
                Float(out, transfer.weight);
                for (const float component : transfer.direction)
                    rays.U8(uint8_t(int8_t(std::lround(component * 127))));
                rays.U8(0);
            }
        weights = out.Bytes();
        directions = rays.Bytes();
    }

    std::string weights, directions;
};

static std::string PointTable(const LitRectangle& rectangle)
{
    const int columns = rectangle.width / 2, rows = rectangle.height / 2;
    ByteWriter out = Table("PNT1", size_t(columns * rows));
    for (int i = 0; i < columns * rows; ++i)
    {
        Floats(out, PointOn(rectangle, i % columns, i / columns));
        Floats(out, rectangle.Normal());
        // The index in the lightmap of the pair's first texel: point 5 at width 8 is in column 1
        // and row 1 of the pairs, which gives 1 * 2 * 8 + 1 * 2 = 18.
        out.U32(uint64_t(i / columns * 2 * rectangle.width + i % columns * 2));
    }
    return out.Bytes();
}

static std::string VisibilityTable(const std::vector<LitRectangle>& rectangles, const LitRectangle& rectangle)
{
    constexpr int kFaceSize = 8;
    const int columns = rectangle.width / 2, rows = rectangle.height / 2;
    ByteWriter out = Table("VIS1", size_t(columns * rows), kFaceSize);
    // Each point has 6 * 8 * 8 = 384 distances in the order of CubeTexel, with infinity where a
    // ray hits nothing. The directions behind the rectangle are traced as well.
    for (int i = 0; i < columns * rows; ++i)
        for (int texel = 0; texel < 6 * kFaceSize * kFaceSize; ++texel)
            Float(out, Trace(rectangles, PointOn(rectangle, i % columns, i / columns),
                             CubeTexel(texel, kFaceSize).direction));
    return out.Bytes();
}

static std::string MaterialTable(const LitRectangle& rectangle)
{
    const int columns = rectangle.width / 2, rows = rectangle.height / 2;
    ByteWriter out = Table("MAT1", size_t(columns * rows), 1);
    for (int i = 0; i < columns * rows; ++i)
    {
        out.U16(uint64_t(i % columns));
        out.U16(uint64_t(i / columns));
        out.U32(0);
    }
    return out.Bytes();
}

// --- Files ---

static std::string Object(uint32_t version, const ByteWriter& fixedPart, size_t fixedSize,
                          const std::vector<std::string>& blocks)
{
    ByteWriter out;
    out.U32(0xAD105174);
    out.U32(version);
    out.Raw(fixedPart.Bytes());
    // The fixed part must not be larger than fixedSize, as the unsigned difference would wrap
    // round to a huge length.
    out.Raw(std::string(fixedSize - fixedPart.Size(), '\0'));
    // The kind follows from the place in the list. Empty blocks are therefore written too, with
    // size 0, and callers pass "" to keep the places of the others.
    for (size_t i = 0; i < blocks.size(); ++i)
    {
        out.U16(i + 1); // kind
        out.U16(1);     // "sse"
        out.U32(blocks[i].size());
        out.Raw(blocks[i]);
    }
    return out.Bytes();
}

static std::string Picture(const LitRectangle& rectangle)
{
    ByteWriter out;
    out.U32(0xAD105174);
    out.U32(1);
    out.U32(uint64_t(rectangle.width));
    out.U32(uint64_t(rectangle.height));
    for (int i = 0; i < rectangle.width * rectangle.height; ++i)
    {
        // Maps -1 to 1 onto 0 to 255: the normal (0, 0, -1) becomes 128, 128, 0.
        for (const float component : rectangle.Normal())
            out.U8(uint64_t(std::lround((component + 1) * 127.5F)));
        out.U8(255);
    }
    return out.Bytes();
}

static std::string GroupMap(const LitRectangle& rectangle)
{
    ByteWriter out;
    out.U32(uint64_t(rectangle.width));
    out.U32(uint64_t(rectangle.height));
    for (int i = 0; i < rectangle.width * rectangle.height; ++i)
        out.U32(7);
    return out.Bytes();
}

static std::string PathOf(const Hash128& hash, const char* extension)
{
    std::string digits;
    // Bytes go in the order of memory, upper half first: 3F A0 ... gives "3f/3fa0...". The cast to
    // uint8_t matters where char is signed, as the shift could give a negative index otherwise.
    for (const char byte : View(hash))
        for (const int digit : {uint8_t(byte) >> 4, byte & 15})
            digits += "0123456789abcdef"[digit];
    return digits.substr(0, 2) + "/" + digits + "." + extension;
}

static void AddSystem(const std::vector<LitRectangle>& all, const LitRectangle& rectangle,
                      std::map<std::string, std::string>& files)
{
    const auto add = [&](const char* extension, std::string bytes)
    { files[PathOf(rectangle.DataHash(), extension)] = std::move(bytes); };
    ByteWriter guid;
    guid.Raw(View(rectangle.SystemGuid()));

    const Vec3 normal = rectangle.Normal();
    std::vector<std::vector<Transfer>> texels;
    // Light arrives at the middle of every texel but leaves from points shared by two by two of
    // them: 8 by 8 texels are 64 targets, yet 16 sources.
    for (int y = 0; y < rectangle.height; ++y)
        for (int x = 0; x < rectangle.width; ++x)
            texels.push_back(FindTransfers(all,
                                           PlaceOn(rectangle, (float(x) + 0.5F) / float(rectangle.width),
                                                   (float(y) + 0.5F) / float(rectangle.height)),
                                           &normal));
    const TransferTables transfers(all, texels);
    ByteWriter core = guid;
    core.U32(uint64_t(rectangle.width));
    core.U32(uint64_t(rectangle.height));

    const std::string visibility = VisibilityTable(all, rectangle);
    ByteWriter sized;
    // This table goes without the head that Object writes, so its size stands before it.
    sized.U32(visibility.size());
    sized.Raw(visibility);

    add("iws.sse", Object(17, guid, 16, {PointTable(rectangle), "", "", ""}));
    add("vis", sized.Bytes());
    // The two texts take the places of kinds 2 and 4, which makes the directions kind 3. For
    // probes they are kind 2.
    add("rsc.sse", Object(37, core, 48, {transfers.weights, "not for games", transfers.directions, "nor this"}));
    add("rgb", Picture(rectangle));
    add("ecm", GroupMap(rectangle));
    add("caw", Object(12, guid, 16, {MaterialTable(rectangle), std::string(View(rectangle.SurfaceGuid()))}));
}

static void AddProbes(const std::vector<LitRectangle>& all, const LitProbes& probes,
                      std::map<std::string, std::string>& files)
{
    ByteWriter core, positions;
    core.Raw(View(probes.SetGuid()));
    core.U32(probes.positions.size());
    positions.U32(probes.positions.size());
    std::vector<std::vector<Transfer>> targets;
    for (const Vec3& position : probes.positions)
    {
        targets.push_back(FindTransfers(all, position, nullptr));
        Floats(positions, position);
        Float(positions, 1);
    }
    const TransferTables transfers(all, targets);
    files[PathOf(probes.DataHash(), "rpc.sse")] =
        Object(40, core, 192, {transfers.weights, transfers.directions, "", "", ""});
    files[PathOf(probes.DataHash(), "pos")] = positions.Bytes();
}

std::map<std::string, std::string> Illumination(const std::vector<LitRectangle>& rectangles,
                                                const std::vector<LitProbes>& probes)
{
    std::map<std::string, std::string> files;
    // Every call gets the whole list, since any rectangle may light or shade another. Files are
    // named after DataHash, so a second rectangle with the same name would replace the files of
    // the first.
    for (const LitRectangle& rectangle : rectangles)
        AddSystem(rectangles, rectangle, files);
    for (const LitProbes& set : probes)
        AddProbes(rectangles, set, files);
    return files;
}

} // namespace GameData
