#pragma once

#include "Modules/TextRendering/TextFormatter.h"

/// Finds the tags of a text. If they don't nest, all of it is plain text, and both lists are empty.
void ParseMarkup(const uint16_t* text, size_t length, dynamic_array<MarkupTag>& tags, dynamic_array<MarkupLink>& links);
