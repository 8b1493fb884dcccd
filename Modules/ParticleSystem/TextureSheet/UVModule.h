#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"

class ParticleBuffer;
class Texture2D;
struct ParticleMeshChoice;

/// The part of the texture that a sprite shows, and its size.
struct ParticleSpriteInfo
{
    float uvRect[4] = {}; ///< of the lower left corner, and of the upper right one
    Vector2f pivotOffset = {0, 0};
    Vector2f sizeScale = {1, 1}; ///< as parts of the first sprite's width
};
static_assert(sizeof(ParticleSpriteInfo) == 32);

struct UVSettings
{
    enum class Mode : int32_t
    {
        kGrid,
        kSprites
    };
    enum class TimeMode : int32_t
    {
        kLifetime,
        kSpeed,
        kFPS
    };
    enum class AnimationType : int32_t
    {
        kWholeSheet,
        kSingleRow
    };
    enum class RowMode : int32_t
    {
        kCustom,
        kRandom,
        kMeshIndex
    };

    struct SpriteData
    {
        static const char* GetTypeString() { return "SpriteData"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.Transfer(sprite, "sprite");
        }

        PPtr<Object> sprite;
    };

    static constexpr SettingRange<float> kFrameRange = {0, 0.9999F};
    static constexpr SettingRange<float> kRateRange = {0.0001F, 100000}; ///< of frames a second, and of cycles
    static constexpr SettingRange<int32_t> kTileRange = {1, INT32_MAX};

    bool enabled = false;
    Mode mode = Mode::kGrid;
    TimeMode timeMode = TimeMode::kLifetime;
    float fps = 30;
    MinMaxCurve frameOverTime{MinMaxCurve::kCurve, kFrameRange.max}; ///< as a part of all frames, as is the next one
    MinMaxCurve startFrame{0};
    Vector2f speedRange = {0, 1}; ///< from the first frame to the last, by speed
    int32_t tilesX = 1;
    int32_t tilesY = 1;
    AnimationType animationType = AnimationType::kWholeSheet;
    int32_t rowIndex = 0;
    float cycles = 1;
    int32_t uvChannelMask = -1;
    RowMode rowMode = RowMode::kRandom;
    float flipU = 0; ///< from old files: the renderer takes them over
    float flipV = 0;
    dynamic_array<SpriteData> sprites{1, {}, kMemParticles};
};

/// Shows one picture after another on particles: the tiles of their texture, or a list of sprites. Scripts know it as
/// TextureSheetAnimationModule.
class UVModule final : public ParticleSystemModule<UVModule, UVSettings>
{
public:
    static const char* GetTypeString() { return "UVModule"; }
    static constexpr int16_t kVersion = 2;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
    static constexpr bool kIsDrawn = true;
    /// Texture coordinates stay off a frame's edges by this part of its size, which is less than anybody sees. If an
    /// edge lies in the middle of a pixel, rounding would otherwise show a line of the neighbouring frame.
    static constexpr float kInset = 1.0F / 4096;
    /// Says whether each particle shows only one row of the sheet.
    bool HasRows() const { return mode == Mode::kGrid && animationType == AnimationType::kSingleRow; }

    /// Resets all settings but the first sprite.
    void Reset();

    void CheckConsistency();

    /// Whether particles may show different pictures.
    bool IsAnimated() const { return enabled && (mode == Mode::kSprites || tilesX > 1 || tilesY > 1); }
    int32_t GetFrameCount() const;
    /// Returns the frame into which particles fade if frames are blended. The last frame of a sheet, or of a row that
    /// is animated by itself, fades into the first.
    int32_t GetNextFrame(int32_t frame) const;
    /// Computes the number of the frame that each particle shows, with a fraction on the way to the next one. There is
    /// room for a multiple of 4.
    void UpdateFrames(const ParticleBuffer& particles, const ParticleMeshChoice& meshes, float* frames) const;
    /// Gets the sprites for the frames that follow. Returns the texture that they share, or null.
    Texture2D* UpdateSpriteRenderInfo();

    /// The sprites that can be drawn, in their order. Geometry jobs read them.
    dynamic_array<ParticleSpriteInfo> spriteRenderInfo{kMemParticles};
};
