#pragma once

// What scripts call. See Runtime/Export/InternalCalls.h.

void BindGUIEventCalls();
void BindGUICalls();
void BindGUIClipCalls();
void BindGUIUtilityCalls();
void BindGUIStyleCalls();
