#include "Modules/ParticleSystem/OverLife/CustomDataModule.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"

void CustomDataModule::Reset()
{
    enabled = false;
    for (Stream& stream : streams)
    {
        stream.mode = Mode::kDisabled;
        stream.vectorComponentCount = kComponents;
        stream.color.Reset(MinMaxGradient::kColor);
        for (MinMaxCurve& component : stream.vector)
            component.Reset(MinMaxCurve::kConstant, 0);
    }
}

template <class TransferFunction>
void CustomDataModule::Transfer(TransferFunction& transfer)
{
    struct Names
    {
        const char* mode;
        const char* count;
        const char* color;
        const char* vector[kComponents];
    };
    static constexpr Names kNames[kStreams] = {
        {"mode0", "vectorComponentCount0", "color0", {"vector0_0", "vector0_1", "vector0_2", "vector0_3"}},
        {"mode1", "vectorComponentCount1", "color1", {"vector1_0", "vector1_1", "vector1_2", "vector1_3"}}};

    ParticleSystemModule::Transfer(transfer);
    for (int i = 0; i < kStreams; ++i)
    {
        Stream& stream = streams[i];
        const Names& names = kNames[i];
        TransferInRange(transfer, stream.mode, names.mode, Mode::kColor);
        TransferInRange(transfer, stream.vectorComponentCount, names.count, kComponentCountRange);
        transfer.Transfer(stream.color, names.color);
        for (int component = 0; component < kComponents; ++component)
            transfer.Transfer(stream.vector[component], names.vector[component]);
    }
}
IMPLEMENT_MODULE_TRANSFER(CustomDataModule)
