#include "Modules/ParticleSystem/TextureSheet/UVModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"

void UVModule::CheckConsistency()
{
    SettingRange<int32_t>{0, tilesY - 1}.Limit(rowIndex);
}

void UVModule::Reset()
{
    ResetAllBut(sprites);
    sprites.resize(1);
}

template <class TransferFunction>
void UVModule::ReadOldLayout(TransferFunction& transfer)
{
    rowMode = TransferOld<bool>(transfer, "randomRow", true) ? RowMode::kRandom : RowMode::kCustom;
}

using M = UVModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "TextureSheetAnimationModule",
    Switch<M>(),
    Setting<&M::mode, M::Mode::kSprites>{"mode"},
    Setting<&M::timeMode, M::TimeMode::kFPS>{"timeMode"},
    Animated<&M::fps, M::kRateRange>{"fps"},
    Animated<&M::frameOverTime, M::kFrameRange>{"frameOverTime"},
    Animated<&M::startFrame, M::kFrameRange>{"startFrame"},
    Animated<&M::speedRange, kNotNegative>{"speedRange"},
    Setting<&M::tilesX, M::kTileRange>{"tilesX", "numTilesX"},
    Setting<&M::tilesY, M::kTileRange>{"tilesY", "numTilesY"},
    Setting<&M::animationType, M::AnimationType::kSingleRow>{"animationType", "animation"},
    Setting<&M::rowIndex>{"rowIndex"},
    Stored<&M::cycles, M::kRateRange>{"cycles"},
    Setting<&M::uvChannelMask>{"uvChannelMask"},
    Setting<&M::rowMode, M::RowMode::kMeshIndex, M::RowMode::kRandom>{"rowMode"},
    Stored<&M::sprites>{"sprites"},
    Stored<&M::flipU>{"flipU"},
    Stored<&M::flipV>{"flipV"},
};
IMPLEMENT_PARTICLE_MODULE(UVModule)
