#include "Tests/Support/QuarterViews.h"

#include "Runtime/Camera/Camera.h"

#include <algorithm>
#include <cstdlib>

/// Counts the pixels of a quarter that differ and are no edges: the pixels all around them differ, too.
static size_t CountDifferences(const Picture& a, const Picture& b, uint32_t column, uint32_t row)
{
    constexpr int kUnseen = 2;
    const auto differs = [&](uint32_t x, uint32_t y)
    {
        const size_t place = (size_t(y) * a.width + x) * 4;
        return !std::equal(&a.rows[place], &a.rows[place] + 4, &b.rows[place],
                           [](int one, int other) { return std::abs(one - other) <= kUnseen; });
    };
    size_t count = 0;
    for (uint32_t y = row * a.height / 2 + 1; y + 1 < (row + 1) * a.height / 2; ++y)
        for (uint32_t x = column * a.width / 2 + 1; x + 1 < (column + 1) * a.width / 2; ++x)
            count += differs(x, y) && differs(x - 1, y) && differs(x + 1, y) && differs(x, y - 1) && differs(x, y + 1);
    return count;
}

std::string FindWhatVanishes(Camera& camera, const Picture& whole, const std::function<Picture()>& look)
{
    constexpr size_t kAtCorners = 20; // of triangles
    const Matrix4x4f projection = camera.GetProjectionMatrix();
    std::string fault;
    for (const uint32_t row : {0, 1})
        for (const uint32_t column : {0, 1})
        {
            Matrix4x4f quarter = Matrix4x4f::identity; // twice as large, and in the middle
            quarter.Get(0, 0) = quarter.Get(1, 1) = 2;
            quarter.Get(0, 3) = column == 0 ? 1 : -1;
            quarter.Get(1, 3) = row == 0 ? -1 : 1;
            camera.SetNormalizedViewportRect({float(column) / 2, row == 0 ? 0.5F : 0, 0.5F, 0.5F});
            camera.SetProjectionMatrix(quarter * projection);
            const size_t count = CountDifferences(whole, look(), column, row);
            if (count > kAtCorners && fault.empty())
                fault = std::to_string(count) + " pixels differ where only the " + (row == 0 ? "upper " : "lower ") +
                        (column == 0 ? "left" : "right") + " quarter is looked at";
        }
    camera.SetNormalizedViewportRect({0, 0, 1, 1});
    camera.ResetProjectionMatrix();
    return fault;
}
