#include "Modules/FontEngine/Atlas/DistanceFields.h"

#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <emmintrin.h>

static constexpr float kFar = 1e22F;

/// `distance` is as large as `reach` where the field ends.
static uint8_t EncodeDistance(float distance, float reach, bool isInside)
{
    const float depth = std::clamp(distance * (127.5F / reach), 0.0F, 127.5F);
    return uint8_t(127.5F + (isInside ? depth : -depth) + 0.5F);
}

static GrayPicture MakeField(int32_t width, int32_t height, int32_t spread)
{
    GrayPicture field;
    field.width = width + 2 * spread;
    field.height = height + 2 * spread;
    field.pixels.resize_uninitialized(size_t(field.width) * field.height);
    return field;
}

// --- Shapes of whole pixels. First, how far the nearest pixel of the other kind is in each column, then the nearest of
// all columns. Pixels count by their centres. ---

namespace
{
class SampledField
{
public:
    SampledField(const GrayPicture& shape, int32_t factor, int32_t spread);
    GrayPicture Compute();

private:
    static constexpr float kNever = 1e9F;

    float GetCenter(int32_t fieldPixel) const { return (float(fieldPixel - m_Spread) + 0.5F) * float(m_Factor); }
    const uint8_t* GetShapeRow(int32_t y) const;
    void NoteChanges(int32_t y);
    void FindRuns();
    void MeasureColumns(int32_t fieldY);
    float FindNearest(const float* columns) const;

    const GrayPicture& m_Shape;
    const int32_t m_Factor;
    const int32_t m_Spread;
    const int32_t m_Reach; ///< in pixels of the shape, as all that follows
    const int32_t m_Margin;
    const float m_Own; ///< squared distance from a pixel of the field to the nearest column or row
    GrayPicture m_Field;
    dynamic_array<uint8_t> m_EmptyRow{kMemTempJobAlloc};

    // In a column, pixels of one kind follow each other in runs. For each row of the field, where the run begins and
    // ends that its centre lies in.
    dynamic_array<float> m_Changes{kMemTempJobAlloc};
    dynamic_array<float> m_RunBegins{kMemTempJobAlloc};
    dynamic_array<float> m_RunEnds{kMemTempJobAlloc};

    // For one row of the field the squared distances, up or down, with a margin of empty columns.
    dynamic_array<float> m_ToInside{kMemTempJobAlloc};
    dynamic_array<float> m_ToOutside{kMemTempJobAlloc};
    dynamic_array<float> m_Across{kMemTempJobAlloc}; ///< to the columns around a pixel of the field
};
} // namespace

SampledField::SampledField(const GrayPicture& shape, int32_t factor, int32_t spread)
    : m_Shape(shape)
    , m_Factor(factor)
    , m_Spread(spread)
    , m_Reach((spread + 1) * factor)
    , m_Margin(m_Reach + spread * factor)
    , m_Own(factor % 2 == 0 ? 0.25F : 0.0F)
    , m_Field(MakeField(DivideUp(shape.width, factor), DivideUp(shape.height, factor), spread))
    , m_EmptyRow(shape.width, 0, kMemTempJobAlloc)
    , m_Changes(shape.width, 0.0F, kMemTempJobAlloc)
{
    const size_t columnCount = 2 * m_Margin + size_t(m_Field.width) * factor + 4;
    m_ToInside.resize(columnCount, kFar);
    m_ToOutside.resize(columnCount, m_Own);

    // A whole number of vectors. What that adds is out of reach.
    const float first = float(m_Reach) - (factor % 2 == 0 ? 0.5F : 0.0F);
    for (int32_t i = 0; i < ((2 * m_Reach + 4) & ~3); ++i)
        m_Across.push_back((float(i) - first) * (float(i) - first));
}

const uint8_t* SampledField::GetShapeRow(int32_t y) const
{
    return y >= 0 && y < m_Shape.height ? m_Shape.pixels.data() + size_t(y) * m_Shape.width : m_EmptyRow.data();
}

/// Notes the places where the row differs from the one before.
void SampledField::NoteChanges(int32_t y)
{
    const uint8_t* before = GetShapeRow(y - 1);
    const uint8_t* row = GetShapeRow(y);
    const int32_t width = m_Shape.width;
    for (int32_t begin = 0; begin < width; begin += 16)
    {
        const int32_t end = std::min(begin + 16, width);
        if (memcmp(row + begin, before + begin, end - begin) == 0)
            continue;
        for (int32_t x = begin; x < end; ++x)
            if ((row[x] != 0) != (before[x] != 0))
                m_Changes[x] = float(y);
    }
}

void SampledField::FindRuns()
{
    m_RunBegins.reserve(size_t(m_Field.height) * m_Shape.width);
    m_Changes.assign(m_Shape.width, -kNever);
    int32_t y = 0;
    for (int32_t fieldY = 0; fieldY < m_Field.height; ++fieldY)
    {
        for (; y <= std::min(int32_t(floorf(GetCenter(fieldY))), m_Shape.height); ++y)
            NoteChanges(y);
        m_RunBegins.insert(m_RunBegins.end(), m_Changes.begin(), m_Changes.end());
    }
    m_RunEnds.resize_uninitialized(m_RunBegins.size());
    m_Changes.assign(m_Shape.width, kNever);
    y = m_Shape.height;
    for (int32_t fieldY = m_Field.height - 1; fieldY >= 0; --fieldY)
    {
        for (; y > std::max(int32_t(floorf(GetCenter(fieldY))), -1); --y)
            NoteChanges(y);
        std::copy(m_Changes.begin(), m_Changes.end(), m_RunEnds.begin() + size_t(fieldY) * m_Shape.width);
    }
}

void SampledField::MeasureColumns(int32_t fieldY)
{
    const float center = GetCenter(fieldY);
    const uint8_t* row = GetShapeRow(int32_t(floorf(center)));
    const float* begins = m_RunBegins.data() + size_t(fieldY) * m_Shape.width;
    const float* ends = m_RunEnds.data() + size_t(fieldY) * m_Shape.width;
    for (int32_t x = 0; x < m_Shape.width; ++x)
    {
        const float other = std::min(center - begins[x], ends[x] - center) + 0.5F;
        m_ToInside[m_Margin + x] = row[x] ? m_Own : other * other;
        m_ToOutside[m_Margin + x] = row[x] ? other * other : m_Own;
    }
}

float SampledField::FindNearest(const float* columns) const
{
    __m128 least = _mm_set1_ps(kFar);
    for (size_t i = 0; i < m_Across.size(); i += 4)
        least = _mm_min_ps(least, _mm_add_ps(_mm_loadu_ps(columns + i), _mm_loadu_ps(m_Across.data() + i)));
    least = _mm_min_ps(least, _mm_movehl_ps(least, least));
    return _mm_cvtss_f32(_mm_min_ss(least, _mm_shuffle_ps(least, least, 1)));
}

GrayPicture SampledField::Compute()
{
    FindRuns();
    uint8_t* out = m_Field.pixels.data();
    for (int32_t fieldY = 0; fieldY < m_Field.height; ++fieldY)
    {
        MeasureColumns(fieldY);
        const uint8_t* row = GetShapeRow(int32_t(floorf(GetCenter(fieldY))));
        for (int32_t fieldX = 0; fieldX < m_Field.width; ++fieldX)
        {
            const int32_t x = int32_t(floorf(GetCenter(fieldX)));
            const bool isInside = x >= 0 && x < m_Shape.width && row[x];
            const dynamic_array<float>& columns = isInside ? m_ToOutside : m_ToInside;
            const float squared = FindNearest(columns.data() + m_Margin + x - m_Reach);
            // Right between pixels of both kinds counts as inside.
            *out++ = EncodeDistance(sqrtf(squared), float(m_Reach), isInside || squared <= 2.0F * m_Own);
        }
    }
    return std::move(m_Field);
}

GrayPicture ComputeSampledDistanceField(const GrayPicture& shape, int32_t factor, int32_t spread)
{
    return SampledField(shape, factor, spread).Compute();
}

// --- Smooth shapes: Gustavson and Strand's transform. Each pixel learns from its neighbours which edge pixel is
// nearest, in one pass from the first row to the last and one back. ---

namespace
{
struct Cell
{
    float coverage;
    float distance; ///< from the centre to the edge; negative beyond it
    int32_t dx, dy; ///< to the pixel that the edge runs through
};

class DistanceTransform
{
public:
    DistanceTransform(const GrayPicture& shape, int32_t spread, bool isInverted);

    void Run();
    float GetDistance(size_t index) const { return m_Cells[index].distance; }

private:
    static float GetEdgeOffset(float gx, float gy, float coverage);
    float GetOffsetOfPixel(int32_t x, int32_t y, float coverage) const;
    float GetShapePixel(int32_t x, int32_t y) const;
    void Learn(Cell& cell, int32_t x, int32_t y, int32_t dx, int32_t dy) const;

    const GrayPicture& m_Shape;
    const int32_t m_Spread;
    const bool m_IsInverted;
    const int32_t m_Width;
    const int32_t m_Height;
    dynamic_array<Cell> m_Cells{kMemTempJobAlloc};
};
} // namespace

DistanceTransform::DistanceTransform(const GrayPicture& shape, int32_t spread, bool isInverted)
    : m_Shape(shape)
    , m_Spread(spread)
    , m_IsInverted(isInverted)
    , m_Width(shape.width + 2 * spread)
    , m_Height(shape.height + 2 * spread)
{
    m_Cells.resize_uninitialized(size_t(m_Width) * m_Height);
}

/// How far the edge lies from the centre of a pixel that it covers in part, when it runs across the given direction.
float DistanceTransform::GetEdgeOffset(float gx, float gy, float coverage)
{
    if (gx == 0.0F || gy == 0.0F)
        return 0.5F - coverage;
    const float length = sqrtf(gx * gx + gy * gy);
    const auto [less, more] = std::minmax({fabsf(gx) / length, fabsf(gy) / length});
    const float corner = 0.5F * less / more; // what the edge covers when it reaches a corner of the pixel
    if (coverage < corner)
        return 0.5F * (more + less) - sqrtf(2.0F * more * less * coverage);
    if (coverage < 1.0F - corner)
        return (0.5F - coverage) * more;
    return -0.5F * (more + less) + sqrtf(2.0F * more * less * (1.0F - coverage));
}

float DistanceTransform::GetShapePixel(int32_t x, int32_t y) const
{
    const bool isThere = x >= 0 && x < m_Shape.width && y >= 0 && y < m_Shape.height;
    return isThere ? float(m_Shape.pixels[size_t(y) * m_Shape.width + x]) : 0.0F;
}

float DistanceTransform::GetOffsetOfPixel(int32_t x, int32_t y, float coverage) const
{
    constexpr float kStraight = 1.4142135F;
    const auto get = [&](int32_t dx, int32_t dy) { return GetShapePixel(x + dx, y + dy); };
    const float diagonal1 = get(1, 1) - get(-1, -1), diagonal2 = get(1, -1) - get(-1, 1);
    return GetEdgeOffset(diagonal1 + diagonal2 + kStraight * (get(1, 0) - get(-1, 0)),
                         diagonal1 - diagonal2 + kStraight * (get(0, 1) - get(0, -1)), coverage);
}

/// Takes over what the neighbour knows, if that is nearer.
void DistanceTransform::Learn(Cell& cell, int32_t x, int32_t y, int32_t dx, int32_t dy) const
{
    if (x + dx < 0 || x + dx >= m_Width || y + dy < 0 || y + dy >= m_Height)
        return;
    const Cell& neighbor = m_Cells[size_t(y + dy) * m_Width + x + dx];
    if (neighbor.distance == kFar)
        return;
    const int32_t toX = neighbor.dx + dx, toY = neighbor.dy + dy;
    const float coverage = m_Cells[size_t(y + toY) * m_Width + x + toX].coverage;
    const float distance = sqrtf(float(toX * toX + toY * toY)) + GetEdgeOffset(float(toX), float(toY), coverage);
    if (distance < cell.distance)
        cell = {cell.coverage, distance, toX, toY};
}

void DistanceTransform::Run()
{
    for (int32_t y = 0; y < m_Height; ++y)
        for (int32_t x = 0; x < m_Width; ++x)
        {
            const int32_t shapeX = x - m_Spread, shapeY = y - m_Spread;
            const float covered = GetShapePixel(shapeX, shapeY) / 255.0F;
            Cell& cell = m_Cells[size_t(y) * m_Width + x];
            cell = {.coverage = m_IsInverted ? 1.0F - covered : covered};
            if (cell.coverage >= 1.0F)
                continue;
            if (cell.coverage > 0.0F)
            {
                cell.distance = GetOffsetOfPixel(shapeX, shapeY, cell.coverage);
                continue;
            }
            cell.distance = kFar;
            Learn(cell, x, y, 0, -1);
            Learn(cell, x, y, -1, 0);
            Learn(cell, x, y, -1, -1);
            Learn(cell, x, y, 1, -1);
        }
    for (int32_t y = m_Height - 1; y >= 0; --y)
        for (int32_t x = m_Width - 1; x >= 0; --x)
        {
            Cell& cell = m_Cells[size_t(y) * m_Width + x];
            if (cell.coverage > 0.0F)
                continue;
            Learn(cell, x, y, 0, 1);
            Learn(cell, x, y, 1, 0);
            Learn(cell, x, y, 1, 1);
            Learn(cell, x, y, -1, 1);
        }
}

GrayPicture ComputeAntiAliasedDistanceField(const GrayPicture& shape, int32_t spread)
{
    DistanceTransform transforms[] = {{shape, spread, false}, {shape, spread, true}};
    JobFence fence;
    ScheduleJobForEach(
        fence, [](void* userData, uint32_t index) { static_cast<DistanceTransform*>(userData)[index].Run(); },
        transforms, 2);
    SyncFence(fence, true); // no other glyph's field meanwhile, which would wait in turn

    GrayPicture field = MakeField(shape.width, shape.height, spread);
    for (size_t i = 0; i < field.pixels.size(); ++i)
    {
        const float toShape = transforms[0].GetDistance(i), toOutside = transforms[1].GetDistance(i);
        const bool isInside = toShape <= toOutside;
        field.pixels[i] = EncodeDistance(isInside ? toOutside : toShape, float(spread + 1), isInside);
    }
    return field;
}
