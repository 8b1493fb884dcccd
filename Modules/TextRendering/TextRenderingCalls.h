#pragma once

// What scripts call. See Runtime/Export/InternalCalls.h.

void BindFontCalls();
void BindTextGeneratorCalls();
void BindTextMeshCalls();
