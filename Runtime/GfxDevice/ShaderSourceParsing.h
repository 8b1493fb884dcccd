#pragma once

#include "Runtime/Core/String.h"

// These are for devices that compile shaders from source: one text holds the programs of all stages, and the compiled
// program tells its uniforms by name.

/// Collects what stands between "#ifdef <name>" and its "#endif", everywhere in the source. What is left may be
/// searched for the next name. Stops where an "#endif" is missing.
void ExtractIfdefBlocks(core::string& out, core::string_ref name, core::string_ref source,
                        core::string* remainder = nullptr);

/// `endsInIndex` tells whether the name ends in "[0]".
bool IsArrayUniformName(core::string_ref name, int32_t size, bool* endsInIndex = nullptr);

/// Takes "lights[3].color" apart. Returns false when the uniform belongs to no struct. `error` tells what is wrong with
/// one that does.
bool ParseStructMemberName(const char* name, core::string& structName, core::string& memberName, int32_t& index,
                           core::string& error);
