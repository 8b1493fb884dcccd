#pragma once

void RegisterCanvasCalls();
void RegisterCanvasRendererCalls();
