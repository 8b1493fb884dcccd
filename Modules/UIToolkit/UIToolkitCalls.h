#pragma once

// What scripts call. See Runtime/Export/InternalCalls.h.

void BindMeshBuilderCalls();
void BindUIPainter2DCalls();
