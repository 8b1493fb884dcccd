#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Modules/ParticleSystem/TextureSheet/UVModule.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderData.h"

#include <algorithm>
#include <cmath>

int32_t UVModule::GetFrameCount() const
{
    return mode == Mode::kSprites ? std::max(int32_t(spriteRenderInfo.size()), 1) : tilesX * tilesY;
}

int32_t UVModule::GetNextFrame(int32_t frame) const
{
    const int32_t length = HasRows() ? tilesX : GetFrameCount();
    return (frame + 1) % length == 0 ? frame + 1 - length : frame + 1;
}

namespace
{
/// Chooses the first frame of each particle's row.
class RowChooser
{
public:
    RowChooser(const UVModule& module, const ParticleMeshChoice& meshes)
        : m_Module(module), m_Meshes(meshes), m_RowCount(float(module.tilesY)), m_RowLength(float(module.tilesX))
    {
    }

    Float4 operator()(const ParticleBuffer& particles, size_t first) const
    {
        constexpr uint32_t kRowOffset = 0xAF502044;
        switch (m_Module.rowMode)
        {
        case UVModule::RowMode::kCustom:
            return Splat(float(std::clamp(m_Module.rowIndex, 0, m_Module.tilesY - 1)) * m_RowLength);
        case UVModule::RowMode::kRandom:
        {
            const Float4 random = GetParticleRandom(particles, first, kRowOffset);
            return Min(Floor(random * m_RowCount), Splat(m_RowCount - 1)) * m_RowLength;
        }
        default:
            return Floor(GetMeshes(particles, first) * m_RowCount / float(std::max(m_Meshes.count, 1))) * m_RowLength;
        }
    }

private:
    Float4 GetMeshes(const ParticleBuffer& particles, size_t first) const
    {
        Float4 meshes;
        for (int lane = 0; lane < 4; ++lane)
        {
            const size_t i = first + size_t(lane);
            const int32_t wanted = particles.hasMeshIndex ? int32_t(particles.meshIndex.data()[i]) : -1;
            meshes[lane] = float(m_Meshes(particles.randomSeed.data()[i], wanted));
        }
        return meshes;
    }

    const UVModule& m_Module;
    const ParticleMeshChoice& m_Meshes;
    const float m_RowCount;
    const float m_RowLength;
};

/// Rounding errors must not lead into the frame before the one that is meant, nor past the last one: they may be other
/// pictures.
Float4 GetFrameNumber(Float4 position, float count)
{
    constexpr float kRoundingError = 1.0F / 4096;
    const Float4 frame = position * count, nearest = Floor(frame + 0.5F);
    return Abs(frame - nearest) < kRoundingError ? Min(nearest, Splat(count - kRoundingError)) : frame;
}
} // namespace

void UVModule::UpdateFrames(const ParticleBuffer& particles, const ParticleMeshChoice& meshes, float* frames) const
{
    constexpr uint32_t kFrameOffset = 0x13740583, kStartOffset = 0x56B3DBB0;
    constexpr float kJustBelowOne = 0.999999F; // the fastest show the last frame, not the first one again
    const bool hasRows = HasRows();
    const int32_t frameCount = mode == Mode::kSprites ? int32_t(sprites.size()) : hasRows ? tilesX : tilesX * tilesY;
    const float framesPerSecond = fps / float(std::max(frameCount, 1));
    const RangeToScaleOffset speedMap(speedRange);
    const RowChooser rows(*this, meshes);
    MinMaxCurveEvaluator start(startFrame), overTime(frameOverTime);
    for (size_t i = 0; i < particles.GetCount(); i += 4)
    {
        const Float4 age = GetNormalizedAge(particles, i);
        Float4 position;
        switch (timeMode)
        {
        case TimeMode::kLifetime:
            position = age * cycles;
            position = overTime(position - Floor(position), GetParticleRandom(particles, i, kFrameOffset));
            break;
        case TimeMode::kSpeed:
            position = Min(Max(speedMap(Magnitude(GetTotalVelocity(particles, i))), Splat(0)), Splat(1)) *
                       (cycles * kJustBelowOne);
            break;
        default:
            // Particles that live for ever count as just born.
            position = Max(age / Load4(particles.invStartLifetime, i), Splat(0)) * framesPerSecond;
            break;
        }
        position += start(Splat(0), GetParticleRandom(particles, i, kStartOffset));
        position -= Floor(position);
        StoreFloat4(frames + i, hasRows ? rows(particles, i) + GetFrameNumber(position, float(tilesX))
                                        : GetFrameNumber(position, float(GetFrameCount())));
    }
}

Texture2D* UVModule::UpdateSpriteRenderInfo()
{
    if (!enabled || mode != Mode::kSprites)
        return nullptr;
    dynamic_array<ParticleSpriteInfo> infos(kMemParticles);
    const Sprite* firstSprite = nullptr;
    const Texture2D* firstTexture = nullptr;
    bool shareTexture = true;
    float unit = 0;
    for (const SpriteData& entry : sprites)
    {
        auto* const sprite = dynamic_object_cast<Sprite>(static_cast<Object*>(entry.sprite));
        if (!sprite)
            continue;
        if (!firstSprite)
            firstSprite = sprite;
        const SpriteRenderData& data = sprite->GetRenderData();
        const Texture2D* const texture = data.texture;
        if (!texture)
        {
            shareTexture = false;
            continue;
        }
        const float scale = data.downscaleMultiplier;
        const Rectf& rect = data.textureRect;
        if (infos.empty())
        {
            firstTexture = texture;
            unit = rect.width * scale;
        }
        shareTexture &= texture == firstTexture;
        const auto width = float(texture->GetDataWidth()), height = float(texture->GetDataHeight());
        // The pivot is that of what the build has left of the sprite: effects are placed by it.
        const Vector2f pivot = sprite->GetPivot();
        ParticleSpriteInfo& info = infos.emplace_back();
        info = {{rect.x * scale / width, rect.y * scale / height, (rect.x + rect.width) * scale / width,
                 (rect.y + rect.height) * scale / height},
                {0.5F - pivot.x, 0.5F - pivot.y},
                {rect.width * scale / unit, rect.height * scale / unit}};
        if (data.GetPackingRotation() & kSpriteFlippedHorizontally)
            std::swap(info.uvRect[0], info.uvRect[2]);
        if (data.GetPackingRotation() & kSpriteFlippedVertically)
            std::swap(info.uvRect[1], info.uvRect[3]);
    }
    if (infos.empty())
        infos.emplace_back();
    for (size_t i = 1; i < infos.size() && !shareTexture; ++i)
        infos[i] = infos[0];

    const auto areEqual = [](const ParticleSpriteInfo& a, const ParticleSpriteInfo& b)
    { return memcmp(&a, &b, sizeof(a)) == 0; };
    if (!std::equal(infos.begin(), infos.end(), spriteRenderInfo.begin(), spriteRenderInfo.end(), areEqual))
    {
        ParticleSystemManager::Get().WaitForPreviousRendering(); // other views' jobs may read them
        spriteRenderInfo = std::move(infos);
    }
    return firstSprite ? static_cast<Texture2D*>(firstSprite->GetRenderData().texture) : nullptr;
}
