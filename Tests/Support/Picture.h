#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

/// The content of a PNG file.
struct Picture
{
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint8_t> rows; ///< from the top, 4 bytes a pixel

    /// Returns an empty picture when it can't be read.
    static Picture Load(const std::filesystem::path& file);
    void Save(const std::filesystem::path& file) const;

    /// Whether they look the same. Where triangles end, a few pixels may differ.
    bool LooksLike(const Picture& other) const;
    size_t CountDifferences(const Picture& other) const;
};
