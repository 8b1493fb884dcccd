#pragma once

// What scripts call. See Runtime/Export/InternalCalls.h.

void BindMeshBuilderCalls();
void BindUIPainter2DCalls();
void BindMeshJobCalls();
void BindRendererCalls();
void BindRuntimeCalls();
void BindImmediatePainterCalls();
void BindTextCalls();
void BindYogaCalls();

/// Layout takes its memory from the engine.
void InstallYogaAllocator();
