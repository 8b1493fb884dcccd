#include "Modules/ParticleSystem/OverLife/CustomDataModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleLanes.h"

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

void CustomDataModule::UpdateCustomData(ParticleBuffer& particles, size_t first, size_t end) const
{
    constexpr uint32_t kVectorOffset = 0x73A7F7BB, kColorOffset = 0x73A7F7BA;
    for (int s = 0; s < kStreams; ++s)
    {
        const Stream& stream = streams[s];
        ParticleBuffer::CustomData& data = particles.customData[s];
        dynamic_array<float>* const components[] = {&data.x, &data.y, &data.z, &data.w};
        const int count = stream.mode == Mode::kVector ? stream.vectorComponentCount : 0;
        for (int k = 0; k < count; ++k)
        {
            MinMaxCurveEvaluator evaluate(stream.vector[k]);
            for (size_t i = first; i < end; i += 4)
                Store4(*components[k], i,
                       evaluate(GetNormalizedAge(particles, i),
                                GetParticleRandom(particles, i, kVectorOffset + uint32_t(4 * s + k))));
        }
        for (size_t i = first; i < end && stream.mode == Mode::kColor; i += 4)
        {
            const ColorRGBAx4 colors = stream.color.EvaluateFloat4(
                GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kColorOffset - uint32_t(s)));
            Store4(data.x, i, colors.r);
            Store4(data.y, i, colors.g);
            Store4(data.z, i, colors.b);
            Store4(data.w, i, colors.a);
        }
    }
}
