#pragma once

#include "Runtime/Export/ScriptingArrays.h"

#include <span>

/// A script's `float[,]` or `float[,,]`, all zeros. Its elements lie row after row, the last rank's side by side.
ScriptingArrayPtr CreateMultidimensionalArray(ScriptingClassPtr elementClass, std::span<const size_t> lengths);

/// T is a number:
///
///     const ScriptingArrayPtr heights = CreateMultidimensionalArray<float>(height, width);
template <class T, class... Length>
ScriptingArrayPtr CreateMultidimensionalArray(Length... lengths)
{
    const size_t all[] = {size_t(lengths)...};
    return CreateMultidimensionalArray(GetScriptingClassOf<T>(), all);
}
