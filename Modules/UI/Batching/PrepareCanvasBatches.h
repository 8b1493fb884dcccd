#pragma once

#include "Modules/UI/Batching/CanvasDrawOrder.h"
#include "Modules/UI/Batching/CanvasGeometry.h"

/// Divides the parts into draws with the properties of each, and finds the place of their geometry.
void PrepareCanvasBatches(CanvasBatchOutput& output, const CanvasDrawOrder& order, bool isAlwaysGamma,
                          dynamic_array<CanvasGeometryJob::Part>& geometry);
