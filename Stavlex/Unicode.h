#pragma once

#include <cstdint>
#include <string>

/// Converts a text that ends with a zero. A surrogate without its partner becomes U+FFFD; a high one takes the unit
/// that follows it along.
std::string Stavlex_Utf16ToUtf8(const uint16_t* text);
