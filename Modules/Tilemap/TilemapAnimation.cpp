#include "Modules/Tilemap/TilemapBatch.h"
#include "Runtime/Player/TimeManager.h"

#include <cmath>

static double GetNow()
{
    return GetTimeManager().GetCurTime();
}

void Tilemap::SetAnimation(const int3_storage& cell, const TileAnimationData& animation)
{
    SendTileMessage(kOnTilemapTilePreChange, cell, kTileFrameChanged);
    if (animation.sprites.empty())
    {
        m_AnimatedTiles.Erase(cell);
        return ReportObjectChanged(this);
    }
    TileAnimationData& stored = m_AnimatedTiles[cell];
    stored = animation;
    stored.time = animation.timeOffset;
    // Those that go on for ever keep step with each other, also with those that came with the map.
    stored.lastUpdateTime = animation.flags & kTileAnimationOnce ? GetNow() : m_AnimationStart;
    ReportObjectChanged(this);
    SendTileMessage(kOnTilemapTileChanged, cell, kTileFrameChanged);
}

// --- In each frame ---

void Tilemap::AnimateRegion(const TilemapRegion& region)
{
    if (IsAddedToManager())
        m_AnimatedRegions.push_back(region);
}

void Tilemap::Update()
{
    const double now = GetNow();
    const CellMap<TileAnimationData>& tiles = m_AnimatedTiles;
    for (const TilemapRegion& region : m_AnimatedRegions)
        for (auto tile = tiles.GetLowerBound({region.minX, region.minY, INT32_MIN}); tile != tiles.end();)
        {
            const int3_storage cell = tile->cell;
            if (cell.x < region.minX)
            {
                tile = tiles.GetLowerBound({region.minX, cell.y, INT32_MIN});
            }
            else if (cell.x <= region.maxX && cell.y <= region.maxY)
            {
                AdvanceAnimation(cell, const_cast<TileAnimationData&>(tile->value), now);
                ++tile;
            }
            else if (cell.y < region.maxY)
            {
                tile = tiles.GetLowerBound({region.minX, cell.y + 1, INT32_MIN});
            }
            else
            {
                break;
            }
        }
    m_AnimatedRegions.clear();
}

void Tilemap::AdvanceAnimation(const int3_storage& cell, TileAnimationData& animation, double now)
{
    constexpr double kShortestTime = 1e-6;
    const bool hasEnded =
        animation.flags & kTileAnimationOnce && animation.frame == int32_t(animation.sprites.size()) - 1;
    const double passed = now - animation.lastUpdateTime;
    if (hasEnded || animation.flags & kTileAnimationPaused || !(animation.speed > 0) ||
        !(m_Settings.animationFrameRate > 0) || std::abs(passed) <= kShortestTime)
        return;
    animation.time += animation.speed * passed;
    animation.lastUpdateTime = now;
    ShowFrameAtTime(cell, animation);
}

void Tilemap::ShowFrameAtTime(const int3_storage& cell, TileAnimationData& animation)
{
    const double rate = m_Settings.animationFrameRate, count = double(animation.sprites.size());
    if (!(rate > 0) || count == 0 || !std::isfinite(animation.time))
        return;
    const double frame = std::floor(rate * animation.time), rounds = std::floor(frame / count);
    if (!std::isfinite(frame))
        return;
    if (animation.flags & kTileAnimationOnce && frame >= count)
        return ShowFrame(cell, animation, int32_t(count) - 1);
    if (rounds != 0)
        animation.time -= rounds * count / rate;
    const double inRound = std::fmod(frame, count); // exact, however far the rounds have come
    ShowFrame(cell, animation, int32_t(inRound < 0 ? inRound + count : inRound));
}

void Tilemap::ShowFrame(const int3_storage& cell, TileAnimationData& animation, int32_t frame)
{
    Tile* tile = m_Tiles.tiles.Find(cell);
    if (!tile || animation.frame == frame)
        return;
    animation.frame = frame;
    const bool collides = animation.flags & kTileAnimationCollides;
    const TileEdit edit(*this, cell, collides ? kTileCollidingFrameChanged : kTileFrameChanged);
    m_Tiles.SetFrameSprite(*tile, animation.sprites[frame]);
    tile->flags = (tile->flags & ~Tile::kFrameCollides) | Tile::kShowsFrame | (collides ? Tile::kFrameCollides : 0);
}

// --- For scripts ---

void Tilemap::SetAnimationFlags(const int3_storage& cell, uint32_t flags)
{
    TileAnimationData* animation = m_AnimatedTiles.Find(cell);
    if (!animation || animation->flags == flags)
        return;
    if ((animation->flags ^ flags) & kTileAnimationPaused) // the time in between doesn't count
        animation->lastUpdateTime = GetNow();
    animation->flags = flags;
    ReportObjectChanged(this);
    SyncCell(cell);
}

void Tilemap::SetAnimationFrame(const int3_storage& cell, int32_t frame)
{
    TileAnimationData* animation = m_AnimatedTiles.Find(cell);
    const int64_t count = animation ? int64_t(animation->sprites.size()) : 0;
    if (count == 0)
        return;
    frame = int32_t((frame % count + count) % count);
    animation->lastUpdateTime = GetNow();
    const double rate = m_Settings.animationFrameRate;
    animation->time = rate > 0 ? frame / rate : 0;
    while (rate > 0 && animation->time * rate < frame) // rounded down, the time would belong to the frame before
        animation->time = std::nextafter(animation->time, __builtin_inf());
    ShowFrame(cell, *animation, frame);
}

void Tilemap::SetAnimationTime(const int3_storage& cell, float time)
{
    TileAnimationData* animation = m_AnimatedTiles.Find(cell);
    if (!animation)
        return;
    animation->lastUpdateTime = GetNow();
    animation->time = time;
    ShowFrameAtTime(cell, *animation);
}

float Tilemap::GetAnimationTime(const int3_storage& cell) const
{
    const TileAnimationData* animation = m_AnimatedTiles.Find(cell);
    if (!animation || animation->flags & kTileAnimationPaused ||
        (animation->flags & kTileAnimationOnce && animation->frame == int32_t(animation->sprites.size()) - 1))
        return 0;
    return float(animation->time + animation->speed * (GetNow() - animation->lastUpdateTime));
}
