#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Image.h"

// Each writes a file of one kind, and wants its image in a format of that file: see GetFormatForFile. They append to
// `out`, and may leave a part of the file there when they fail.

bool WritePNG(const ImageReference& image, dynamic_array<uint8_t>& out);
bool WriteJPG(const ImageReference& image, int quality, dynamic_array<uint8_t>& out);
bool WriteEXR(const ImageReference& image, uint32_t flags, dynamic_array<uint8_t>& out);
bool WriteTGA(const ImageReference& image, dynamic_array<uint8_t>& out);
