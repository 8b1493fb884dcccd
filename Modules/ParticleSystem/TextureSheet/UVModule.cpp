#include "Modules/ParticleSystem/TextureSheet/UVModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void UVModule::Reset()
{
    enabled = false;
    mode = Mode::kGrid;
    timeMode = TimeMode::kLifetime;
    fps = 30;
    frameOverTime.Reset(MinMaxCurve::kCurve, kFrameRange.max);
    startFrame.Reset(MinMaxCurve::kConstant, 0);
    speedRange = {0, 1};
    tilesX = tilesY = 1;
    animationType = AnimationType::kWholeSheet;
    rowIndex = 0;
    cycles = 1;
    uvChannelMask = -1;
    rowMode = RowMode::kRandom;
    flip = {0, 0};
    sprites.resize(1);
}

void UVModule::CheckConsistency()
{
    SettingRange<int32_t>{0, tilesY - 1}.Limit(rowIndex);
}

template <class TransferFunction>
void UVModule::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    ParticleSystemModule::Transfer(transfer);
    TransferInRange(transfer, mode, "mode", Mode::kSprites);
    TransferInRange(transfer, timeMode, "timeMode", TimeMode::kFPS);
    TransferInRange(transfer, fps, "fps", kRateRange);
    TransferInRange(transfer, frameOverTime, "frameOverTime", kFrameRange);
    TransferInRange(transfer, startFrame, "startFrame", kFrameRange);
    TransferInRange(transfer, speedRange, "speedRange", kNotNegative);
    TransferInRange(transfer, tilesX, "tilesX", kTileRange);
    TransferInRange(transfer, tilesY, "tilesY", kTileRange);
    TransferInRange(transfer, animationType, "animationType", AnimationType::kSingleRow);
    transfer.Transfer(rowIndex, "rowIndex");
    TransferInRange(transfer, cycles, "cycles", kRateRange);
    transfer.Transfer(uvChannelMask, "uvChannelMask");
    TransferInRange(transfer, rowMode, "rowMode", RowMode::kMeshIndex);
    transfer.Transfer(sprites, "sprites");
    transfer.Transfer(flip.x, "flipU");
    transfer.Transfer(flip.y, "flipV");
    if (transfer.IsVersionSmallerOrEqual(1))
        rowMode = TransferOld<bool>(transfer, "randomRow", true) ? RowMode::kRandom : RowMode::kCustom;
}
IMPLEMENT_MODULE_TRANSFER(UVModule)
