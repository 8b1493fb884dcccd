#pragma once

// These bind what scripts can call. See Runtime/Export/InternalCalls.h.

void BindMeshBuilderCalls();
void BindUIPainter2DCalls();
void BindMeshJobCalls();
void BindRendererCalls();
void BindRuntimeCalls();
void BindImmediatePainterCalls();
void BindTextCalls();
void BindYogaCalls();

/// Makes the layout take its memory from the engine.
void InstallYogaAllocator();
