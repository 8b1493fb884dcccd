#pragma once

/// Where a projection's view volume ends: left to top on its near plane.
struct FrustumPlanes
{
    float left, right, bottom, top, zNear, zFar;
};
