/*
 * Fills the custom data streams of particles from curves or from a gradient, by normalized age.
 * The settings table lists each stream's parts under numbered names, reached through the accessors
 * kField and kVector. UpdateCustomData then goes through the streams, and the mode decides whether
 * one is written from its curves, from its colour or not at all.
 */
#include "Modules/ParticleSystem/OverLife/CustomDataModule.h"

#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSettings.h"

using M = CustomDataModule;
using Stream = M::Stream;
// A lambda stands in for a member pointer, which cannot name a part of an array element such as
// streams[1].
template <int kStream, auto kPart>
static constexpr auto kField = [](CustomDataSettings& settings) -> auto&
{
    return settings.streams[kStream].*kPart;
};
template <int kStream, int kComponent>
static constexpr auto kVector = [](CustomDataSettings& settings) -> MinMaxCurve&
{ return settings.streams[kStream].vector[kComponent]; };

template <>
constexpr auto kSettings<M> = ParticleSettings{
    "CustomDataModule",
    Switch<M>(),
    Stored<kField<0, &Stream::mode>, M::Mode::kColor>{"mode0"},
    Stored<kField<0, &Stream::vectorComponentCount>, M::kComponentCountRange>{"vectorComponentCount0"},
    Unscripted<kField<0, &Stream::color>>{"color0"},
    Unscripted<kVector<0, 0>>{"vector0_0"},
    Unscripted<kVector<0, 1>>{"vector0_1"},
    Unscripted<kVector<0, 2>>{"vector0_2"},
    Unscripted<kVector<0, 3>>{"vector0_3"},
    Stored<kField<1, &Stream::mode>, M::Mode::kColor>{"mode1"},
    Stored<kField<1, &Stream::vectorComponentCount>, M::kComponentCountRange>{"vectorComponentCount1"},
    Unscripted<kField<1, &Stream::color>>{"color1"},
    Unscripted<kVector<1, 0>>{"vector1_0"},
    Unscripted<kVector<1, 1>>{"vector1_1"},
    Unscripted<kVector<1, 2>>{"vector1_2"},
    Unscripted<kVector<1, 3>>{"vector1_3"},
};
IMPLEMENT_PARTICLE_MODULE(CustomDataModule)

void CustomDataModule::UpdateCustomData(ParticleBuffer& particles, size_t first, size_t end) const
{
    // Each curve and colour gets its own offset, so that their random numbers differ. Curves count
    // up from 0x73A7F7BB to 0x73A7F7C2 and colours count down from 0x73A7F7BA, so the two never
    // meet.
    constexpr uint32_t kVectorOffset = 0x73A7F7BB, kColorOffset = 0x73A7F7BA;
    for (int s = 0; s < kStreams; ++s)
    {
        const Stream& stream = streams[s];
        ParticleBuffer::CustomData& data = particles.customData[s];
        dynamic_array<float>* const components[] = {&data.x, &data.y, &data.z, &data.w};
        // Components from count on are not written: with a count of 2, z and w keep what they
        // held.
        const int count = stream.mode == Mode::kVector ? stream.vectorComponentCount : 0;
        for (int k = 0; k < count; ++k)
        {
            MinMaxCurveEvaluator evaluate(stream.vector[k]);
            for (size_t i = first; i < end; i += 4)
                Store4(*components[k], i,
                       evaluate(GetNormalizedAge(particles, i),
                                GetParticleRandom(particles, i, kVectorOffset + uint32_t(4 * s + k))));
        }
        // The mode is part of the condition, so other modes skip the loop. A colour fills all four
        // components, whatever vectorComponentCount says.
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
