#pragma once

#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

#include <span>

// How scripts name keywords: structs with the keyword's name and its number.

struct ScriptingGlobalKeyword
{
    ScriptingStringPtr name;
    uint32_t index; ///< in the GlobalKeywordSpace
};
static_assert(sizeof(ScriptingGlobalKeyword) == 16);

/// The keyword space of a shader or compute shader, which may be gone by now.
struct ScriptingKeywordSpace
{
    /// Returns null, with an error, when there is none.
    const LocalKeywordSpace* Get() const;

    const LocalKeywordSpace* space;
};

struct ScriptingLocalKeyword
{
    ScriptingKeywordSpace space;
    ScriptingStringPtr name;
    uint32_t index; ///< in the space; LocalKeywordSpace::kNoKeyword: it has no such keyword
};
static_assert(sizeof(ScriptingLocalKeyword) == 24);

/// The keyword's number, with an error when it belongs to another space, or there is none.
uint32_t GetLocalKeywordIndex(const ScriptingLocalKeyword& keyword, const LocalKeywordSpace* space);
/// An array of ScriptingLocalKeyword.
ScriptingArrayPtr LocalKeywordsToScripting(const ShaderKeywordSet& keywords, const LocalKeywordSpace& space);
/// Leaves out keywords that the space doesn't know.
ShaderKeywordSet ScriptingToLocalKeywords(std::span<const ScriptingLocalKeyword> keywords,
                                          const LocalKeywordSpace& space);
