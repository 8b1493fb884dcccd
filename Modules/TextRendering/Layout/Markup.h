#pragma once

#include "Modules/TextRendering/TextFormatter.h"

/// Finds the tags of a text. Those that don't nest make all of it plain text: then both lists are empty.
void ParseMarkup(const uint16_t* text, size_t length, dynamic_array<MarkupTag>& tags, dynamic_array<MarkupLink>& links);
