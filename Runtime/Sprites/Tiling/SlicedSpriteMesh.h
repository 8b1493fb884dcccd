#pragma once

#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteSlice.h"

/// Makes the triangles of a sprite that is drawn in another size, on a job thread. Nobody else may touch the mesh until
/// the fence is done.
void ScheduleSlicedSpriteMesh(JobFence& fence, const Sprite& sprite, const Vector2f& size, const SpriteTilingRule& rule,
                              SpriteRenderData& data);
