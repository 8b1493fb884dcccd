#include "Tests/Support/Picture.h"

#include <algorithm>
#include <cstdlib>
#include <png.h>

static constexpr int kChannels = 4;

Picture Picture::Load(const std::filesystem::path& file)
{
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&png, file.c_str()))
        return {};
    png.format = PNG_FORMAT_RGBA;
    Picture picture = {png.width, png.height, std::vector<uint8_t>(PNG_IMAGE_SIZE(png))};
    png_image_finish_read(&png, nullptr, picture.rows.data(), 0, nullptr);
    return picture;
}

void Picture::Save(const std::filesystem::path& file) const
{
    std::filesystem::create_directories(file.parent_path());
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    png.format = PNG_FORMAT_RGBA;
    png.width = width;
    png.height = height;
    png_image_write_to_file(&png, file.c_str(), 0, rows.data(), 0, nullptr);
}

size_t Picture::CountDifferences(const Picture& other) const
{
    constexpr int kUnseen = 2;
    size_t count = 0;
    for (size_t i = 0; i < rows.size(); i += kChannels)
        count += !std::equal(&rows[i], &rows[i] + kChannels, &other.rows[i],
                             [](int x, int y) { return std::abs(x - y) <= kUnseen; });
    return count;
}

bool Picture::LooksLike(const Picture& other) const
{
    constexpr size_t kPixelsForOneAtAnEdge = 500;
    return width == other.width && height == other.height &&
           CountDifferences(other) <= rows.size() / kChannels / kPixelsForOneAtAnEdge;
}
