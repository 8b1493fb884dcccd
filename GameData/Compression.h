#pragma once

#include <string>
#include <string_view>

namespace GameData
{

/// Compresses one LZ4 block.
std::string CompressLZ4(std::string_view data);

/// Five property bytes and the coded data, without an end mark. Every byte is coded on its own, so repetitions save
/// little; any decoder reads it.
std::string CompressLZMA(std::string_view data);

} // namespace GameData
