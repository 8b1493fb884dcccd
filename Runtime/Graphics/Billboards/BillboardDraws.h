#pragma once

#include "Runtime/Graphics/Billboards/BillboardRenderer.h"

struct RenderNode;

/// Makes the node draw the billboard. Returns false when there is no memory for that.
bool AttachBillboardDraw(RenderNode& node, const BillboardData& data, const BillboardPose& pose,
                         RenderNodeMemory& memory);
