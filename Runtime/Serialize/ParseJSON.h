#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Serialize/JSONDocument.h"

/// Reads text into a document, whose strings stay in `buffer`. "NaN", "Inf" and "Infinity" are numbers, too. The result
/// tells what is wrong with the text, and where.
rapidjson::ParseResult ParseJSON(core::string_ref text, core::string& buffer, JSONDocument& document);
