#pragma once

#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteSlice.h"
#include "Runtime/Sprites/SpriteTilingProperty.h"

/// How a renderer draws its sprite in another size.
struct SlicedSpriteOptions
{
    Vector2f size = Vector2f::kOne;
    bool isTiled = false; ///< else it is stretched
    bool isAdaptive = false;
    float adaptiveThreshold = 0;
};

/// Makes the triangles of a sprite with its borders sliced or tiled, on a job thread. Nobody else may touch the mesh
/// until the fence is done.
void ScheduleSlicedSpriteMesh(JobFence& fence, const Sprite& sprite, const SlicedSpriteOptions& options,
                              SpriteRenderData& data);
