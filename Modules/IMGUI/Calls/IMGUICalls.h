#pragma once

#include <type_traits>

/// How setters take a value: scripts pass numbers as they are, and the addresses of structs.
template <class T>
using ScriptArgument = std::conditional_t<std::is_class_v<T>, const T&, T>;

// What scripts call. See Runtime/Export/InternalCalls.h.

void BindGUIEventCalls();
void BindGUICalls();
void BindGUIClipCalls();
void BindGUIUtilityCalls();
void BindGUIStyleCalls();
