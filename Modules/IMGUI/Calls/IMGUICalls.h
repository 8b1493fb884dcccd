#pragma once

#include <type_traits>

/// The type in which setters get a value from scripts: numbers as they are, structs by their address.
template <class T>
using ScriptArgument = std::conditional_t<std::is_class_v<T>, const T&, T>;

// These bind what scripts can call. See Runtime/Export/InternalCalls.h.

void BindGUIEventCalls();
void BindGUICalls();
void BindGUIClipCalls();
void BindGUIUtilityCalls();
void BindGUIStyleCalls();
