#pragma once

#include <cstddef>

/// Decodes standard Base64, several encodings behind one another too, and returns the number of bytes. White space is
/// skipped; any other foreign character gives 0, and so does an output that is too small.
///
/// Without an output it returns the size to expect: exactly, or for a null text of that length at most.
size_t Base64Decode(const char* text, size_t length, void* output, size_t capacity);
